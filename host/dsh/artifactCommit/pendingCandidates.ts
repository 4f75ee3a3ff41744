// The candidates that wait for a decision, in the order in which they were presented. They are stored only in memory,
// because they expire when the application or the engine restarts.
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
    this.#armSweep();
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

  /** Removes a candidate from this list. Doesn't change its record in the ledger. */
  drop(candidateId: string): void {
    this.#entries.delete(candidateId);
    this.#armSweep();
  }

  /**
   * Records that a candidate won't be saved, and why. Removes the candidate from this list. If the ledger has another
   * outcome already, that outcome stays.
   */
  end(ownerScope: string, candidateId: string, status: EndStatus, errorCode: string): void {
    try {
      this.#deps.ledger.markArtifactCandidateTerminal({ ownerScope, candidateId, status, errorCode });
    } catch {
      // A candidate that is still undecided in the ledger expires at the next start of the application.
    }
    this.drop(candidateId);
  }

  /**
   * Marks the candidates whose time is up as expired. Without `ownerScope`, this includes the candidates of all users.
   */
  expireOverdue(ownerScope?: string): void {
    const now = this.#now();
    for (const entry of [...this.#entries.values()]) {
      if (ownerScope !== undefined && entry.ownerScope !== ownerScope) continue;
      if (entry.state === 'committing' || entry.expiresAt > now) continue;
      this.end(entry.ownerScope, entry.candidateId, 'expired', 'TTL');
      this.#deps.onCandidatesChanged?.(entry.sessionId);
    }
  }

  /**
   * True if there is a file at this path whose current version isn't a waiting candidate. Saved files don't count,
   * because they are deleted from the sandbox.
   */
  hasNewFileAt(folder: string, sandboxPath: string): boolean {
    // If the name is too long for the disk, `existsSync` returns false. `lstatSync` would throw.
    if (!isBelow(folder, sandboxPath) || !existsSync(sandboxPath)) return false;
    const { mtimeNs } = lstatSync(sandboxPath, { bigint: true });
    return !this.#entries
      .values()
      .some((entry) => entry.sandboxPath === sandboxPath && entry.writtenAt === mtimeNs);
  }

  /**
   * Marks waiting candidates as expired if the agent has overwritten their files and presents them again in the same
   * turn. The old versions no longer exist, and they mustn't count towards the turn's limit.
   */
  expireCorrected(
    { ownerScope, sessionId, turnId }: PresentedArtifacts,
    sandboxPaths: readonly string[],
  ): void {
    const correctedCandidates = this.ofSession(ownerScope, sessionId)
      .filter((entry) => entry.turnId === turnId && entry.state === 'proposed')
      .filter(({ sandboxPath }) => sandboxPaths.includes(sandboxPath))
      .filter(({ folder, sandboxPath }) => this.hasNewFileAt(folder, sandboxPath));
    for (const { candidateId } of correctedCandidates)
      this.end(ownerScope, candidateId, 'expired', 'CONTENT_MUTATED');
  }

  /**
   * True if the same unchanged file is waiting already, presented earlier in the same turn. A file that is presented
   * again in a later turn isn't a repetition, because the user may have asked for it again.
   */
  isRepeated({ turnId, presentedEventSeq, sandboxPath, writtenAt }: PendingArtifactCandidate): boolean {
    return this.#entries
      .values()
      .filter((entry) => entry.turnId === turnId && entry.presentedEventSeq !== presentedEventSeq)
      .some((entry) => entry.sandboxPath === sandboxPath && entry.writtenAt === writtenAt);
  }

  /** Deletes the candidate's file from the sandbox after the decision. */
  removeOriginal({ candidateId, folder, sandboxPath, writtenAt }: PendingArtifactCandidate): void {
    const { logger } = this.#deps;
    // Keep the file if another candidate needs it: the agent may have presented the same file twice.
    const isStillPending = this.#entries
      .values()
      .some((other) => other.candidateId !== candidateId && other.sandboxPath === sandboxPath);
    if (isStillPending) return;
    try {
      // If the time of change differs, the agent has written a new file with this name and will probably present it.
      if (lstatSync(sandboxPath, { bigint: true, throwIfNoEntry: false })?.mtimeNs !== writtenAt) return;
      if (removeSandboxFile(folder, sandboxPath))
        logger?.info(`artifact sandbox original removed: candidate=${candidateId}`);
    } catch {
      logger?.warn(`artifact sandbox original removal failed: candidate=${candidateId}`);
    }
  }

  clear(): void {
    this.#entries.clear();
    this.#armSweep();
  }

  /**
   * Starts or stops the timer that looks for expired candidates. The timer runs while candidates wait, but doesn't keep
   * the process alive.
   */
  #armSweep(): void {
    if (this.#entries.size === 0) {
      if (this.#sweepTimer !== null) clearTimeout(this.#sweepTimer);
      this.#sweepTimer = null;
      return;
    }
    if (this.#sweepTimer !== null) return;
    this.#sweepTimer = setTimeout(() => {
      this.#sweepTimer = null;
      this.expireOverdue();
      this.#armSweep();
    }, this.#sweepIntervalMs);
    this.#sweepTimer.unref();
  }
}
