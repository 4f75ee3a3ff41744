// The candidates that wait for a decision, in the order in which they were presented. They are kept in memory only: no
// open question outlives the process or the engine that raised it.
import { existsSync, lstatSync } from 'node:fs';
import { isBelow } from '../../localWorkspace/store/paths.ts';
import type {
  ArtifactCandidateRegistryDeps,
  PendingArtifactCandidate,
  PresentedArtifacts,
} from './candidates.ts';
import { removeSandboxFile } from './sandboxFiles.ts';

const MAX_SWEEP_INTERVAL_MS = 60_000;

type EndStatus = 'rejected' | 'expired' | 'failed';

export class PendingCandidates {
  readonly #deps: ArtifactCandidateRegistryDeps;
  readonly #now: () => number;
  readonly #sweepIntervalMs: number;
  readonly #entries = new Map<string, PendingArtifactCandidate>();
  #sweepTimer: NodeJS.Timeout | null = null;

  constructor(deps: ArtifactCandidateRegistryDeps, now: () => number, ttlMs: number) {
    this.#deps = deps;
    this.#now = now;
    this.#sweepIntervalMs = Math.min(ttlMs, MAX_SWEEP_INTERVAL_MS);
  }

  add(candidate: PendingArtifactCandidate): void {
    this.#entries.set(candidate.candidateId, candidate);
    this.#updateSweepTimer();
  }

  get(ownerScope: string, candidateId: string): PendingArtifactCandidate | null {
    const found = this.#entries.get(candidateId);
    return found?.ownerScope === ownerScope ? found : null;
  }

  ofSession(ownerScope: string, sessionId: string): PendingArtifactCandidate[] {
    return [...this.#entries.values()].filter(
      (entry) => entry.ownerScope === ownerScope && entry.sessionId === sessionId,
    );
  }

  /** Leaves the ledger as it is. */
  drop(candidateId: string): void {
    this.#entries.delete(candidateId);
    this.#updateSweepTimer();
  }

  /** Ends a candidate that brings no file, unless the ledger knows another end of it by now. */
  end(ownerScope: string, candidateId: string, status: EndStatus, errorCode: string): void {
    try {
      this.#deps.ledger.markArtifactCandidateTerminal({ ownerScope, candidateId, status, errorCode });
    } catch {
      // What stays open in the ledger expires at the next start.
    }
    this.drop(candidateId);
  }

  /** Without an owner, those of all users. */
  expireOverdue(ownerScope?: string): void {
    const now = this.#now();
    for (const entry of [...this.#entries.values()]) {
      if (ownerScope !== undefined && entry.ownerScope !== ownerScope) continue;
      if (entry.state === 'committing' || entry.expiresAt > now) continue;
      this.end(entry.ownerScope, entry.candidateId, 'expired', 'TTL');
      this.#deps.onCandidatesChanged?.(entry.sessionId);
    }
  }

  /** Not for one that waits. What is saved has left the sandbox. */
  hasNewFileAt(folder: string, sandboxPath: string): boolean {
    // A name may be too long for the disk, and then can't be asked about.
    if (!isBelow(folder, sandboxPath) || !existsSync(sandboxPath)) return false;
    const { mtimeNs } = lstatSync(sandboxPath, { bigint: true });
    return !this.#entries
      .values()
      .some((entry) => entry.sandboxPath === sandboxPath && entry.writtenAt === mtimeNs);
  }

  /** The agent may correct a file that waits, and present it anew. The draft before has gone then, and counts no more. */
  expireCorrected(
    { ownerScope, sessionId, turnId }: PresentedArtifacts,
    sandboxPaths: readonly string[],
  ): void {
    const corrected = this.ofSession(ownerScope, sessionId)
      .filter((entry) => entry.turnId === turnId && entry.state === 'proposed')
      .filter(({ sandboxPath }) => sandboxPaths.includes(sandboxPath))
      .filter(({ folder, sandboxPath }) => this.hasNewFileAt(folder, sandboxPath));
    for (const { candidateId } of corrected) this.end(ownerScope, candidateId, 'expired', 'CONTENT_MUTATED');
  }

  /** The agent may present a file twice before it is saved. In a later turn, the user may have asked for it. */
  isRepeated({ turnId, presentedEventSeq, sandboxPath, writtenAt }: PendingArtifactCandidate): boolean {
    return this.#entries
      .values()
      .filter((entry) => entry.turnId === turnId && entry.presentedEventSeq !== presentedEventSeq)
      .some((entry) => entry.sandboxPath === sandboxPath && entry.writtenAt === writtenAt);
  }

  /** Removes the file that was presented, once it is decided. */
  removeOriginal({ candidateId, folder, sandboxPath, writtenAt }: PendingArtifactCandidate): void {
    const { logger } = this.#deps;
    // The agent may have presented it again since.
    const isStillPending = this.#entries
      .values()
      .some((other) => other.candidateId !== candidateId && other.sandboxPath === sandboxPath);
    if (isStillPending) return;
    try {
      // Or have written the next one of that name, which it is about to present.
      if (lstatSync(sandboxPath, { bigint: true, throwIfNoEntry: false })?.mtimeNs !== writtenAt) return;
      if (removeSandboxFile(folder, sandboxPath))
        logger?.info(`artifact sandbox original removed: candidate=${candidateId}`);
    } catch {
      logger?.warn(`artifact sandbox original removal failed: candidate=${candidateId}`);
    }
  }

  clear(): void {
    this.#entries.clear();
    this.#updateSweepTimer();
  }

  /** Runs while anything waits, and never keeps the process alive. */
  #updateSweepTimer(): void {
    if (this.#entries.size === 0) {
      if (this.#sweepTimer !== null) clearTimeout(this.#sweepTimer);
      this.#sweepTimer = null;
      return;
    }
    if (this.#sweepTimer !== null) return;
    this.#sweepTimer = setTimeout(() => {
      this.#sweepTimer = null;
      this.expireOverdue();
      this.#updateSweepTimer();
    }, this.#sweepIntervalMs);
    this.#sweepTimer.unref();
  }
}
