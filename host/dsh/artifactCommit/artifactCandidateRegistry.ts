// Manages the files that the agent hands over. Each file is a candidate until it is saved in a workspace, rejected or
// expired. The ledger, a table in the workspace store, records what becomes of each candidate. Undecided candidates
// expire when the application is started again.
import type { ArtifactCandidateView, ArtifactDecisionOutcome } from '#shared/protocol/agentRequests.ts';
import type { ArtifactRef } from '#shared/protocol/index.ts';
import { errorText } from '../../common/errorText.ts';
import {
  ARTIFACT_APPROVAL_TTL_MS,
  ARTIFACT_EXPIRED_RETENTION_MS,
  ARTIFACT_MAX_CANDIDATES_PER_TURN,
  type ArtifactCandidateRegistryDeps,
  type ArtifactDecisionContext,
  type ArtifactDecisionRequest,
  type ArtifactRecord,
  artifactUri,
  type CreatedArtifactView,
  type PendingArtifactCandidate,
  type PresentedArtifacts,
} from './candidates.ts';
import { decideCandidate } from './decision.ts';
import { PendingCandidates } from './pendingCandidates.ts';
import { registerPresented } from './registration.ts';
import type { RegistryState } from './registryState.ts';
import { realArtifactSafeIo, sandboxPathOf } from './safeRead.ts';

export class ArtifactCandidateRegistry {
  readonly #state: RegistryState;
  readonly #inFlight = new Map<string, Promise<ArtifactDecisionOutcome>>();
  readonly #cleanedUpScopes = new Set<string>();

  constructor(deps: ArtifactCandidateRegistryDeps) {
    const {
      io = realArtifactSafeIo,
      clock: now = Date.now,
      approvalTtlMs: ttlMs = ARTIFACT_APPROVAL_TTL_MS,
    } = deps;
    const { maxCandidatesPerTurn: perTurnCap = ARTIFACT_MAX_CANDIDATES_PER_TURN } = deps;
    const pending = new PendingCandidates(deps, now, ttlMs);
    this.#state = { deps, io, now, ttlMs, perTurnCap, pending };
  }

  /**
   * Registers the presented files. Returns the ids of the new candidates that wait for a decision, in the order of the
   * files.
   */
  notePresented(presented: PresentedArtifacts): string[] {
    this.#cleanUpOnce(presented.ownerScope);
    return registerPresented(this.#state, presented);
  }

  /**
   * Returns the session's undecided candidates. Candidates that are too old, or from an earlier run of the engine,
   * expire first.
   */
  listCandidates(ownerScope: string, sessionId: string): ArtifactCandidateView[] {
    this.#cleanUpOnce(ownerScope);
    const { deps, pending } = this.#state;
    pending.expireOverdue(ownerScope);
    const instanceId = deps.currentInstanceId();
    return pending.ofSession(ownerScope, sessionId).flatMap((entry) => {
      const { candidateId } = entry;
      const row = deps.ledger.getArtifactCandidateRecord({ ownerScope, candidateId });
      if (row?.status !== 'proposed') {
        pending.drop(candidateId);
        return [];
      }
      const isStale = instanceId !== null && instanceId !== row.source_instance_id;
      if (isStale && entry.state !== 'committing') {
        pending.end(ownerScope, candidateId, 'expired', 'INSTANCE_STALE');
        return [];
      }
      return [viewOf(entry)];
    });
  }

  /** Returns the session's files that were saved in a workspace. */
  listCreatedArtifacts(ownerScope: string, sessionId: string): CreatedArtifactView[] {
    this.#cleanUpOnce(ownerScope);
    return this.#state.deps.ledger
      .listArtifactCandidateRecords({ ownerScope, sessionId, statuses: ['created'] })
      .flatMap((row) => {
        const artifact = artifactOf(row);
        return artifact ? [{ artifact, ledgerRowId: row.ledger_row_id }] : [];
      });
  }

  /** True if there is a file at this path that is neither saved nor waiting for a decision. */
  hasNewFileAt(folder: string, presentedPath: string): boolean {
    const { io, pending } = this.#state;
    return pending.hasNewFileAt(folder, sandboxPathOf(io, folder, presentedPath));
  }

  /**
   * Saves or rejects a candidate. Returns `busy` if an earlier decision about the same candidate is still being carried
   * out.
   */
  async decide(
    request: ArtifactDecisionRequest,
    context: ArtifactDecisionContext,
  ): Promise<ArtifactDecisionOutcome> {
    const { candidateId } = request;
    if (this.#inFlight.has(candidateId)) return { outcome: 'busy' };
    this.#cleanUpOnce(context.ownerScope);
    const decision = decideCandidate(this.#state, request, context);
    this.#inFlight.set(candidateId, decision);
    try {
      return await decision;
    } finally {
      this.#inFlight.delete(candidateId);
    }
  }

  dispose(): void {
    this.#state.pending.clear();
    this.#inFlight.clear();
  }

  /**
   * Cleans up after the last run of the application, once for each user: finishes or gives up interrupted saves,
   * expires undecided candidates, and deletes files from the sandbox that are no longer needed.
   */
  #cleanUpOnce(ownerScope: string): void {
    if (this.#cleanedUpScopes.has(ownerScope)) return;
    this.#cleanedUpScopes.add(ownerScope);
    const { ledger, logger, sandboxRoot: getSandboxRoot } = this.#state.deps;
    const tryStep = (run: () => void, describeFailure: (error: unknown) => string) => {
      try {
        run();
      } catch (error) {
        logger?.warn(describeFailure(error));
      }
    };
    tryStep(
      () => {
        const items = ledger.reconcileArtifactCommitStaging({ ownerScope });
        for (const { candidateId, outcome } of items)
          logger?.info(`artifact reconcile: candidate=${candidateId} outcome=${outcome}`);
        if (items.length > 0) logger?.info(`artifact reconcile total=${items.length}`);
      },
      (error) => `artifact reconcile failed: ${errorText(error) || 'unknown'}`,
    );
    tryStep(
      () => {
        const count = ledger.expirePendingArtifactCandidates({ ownerScope });
        if (count > 0) logger?.info(`artifact pending expired at startup: ${count}`);
      },
      () => 'artifact pending expire failed at startup',
    );
    tryStep(
      () => {
        const sandboxRoot = getSandboxRoot();
        if (sandboxRoot === null) return;
        const { cleaned, failed } = ledger.cleanupArtifactSandboxOriginals({
          ownerScope,
          sandboxRoot,
          now: this.#state.now(),
          expiredRetentionMs: ARTIFACT_EXPIRED_RETENTION_MS,
        });
        if (cleaned + failed > 0)
          logger?.info(`artifact sandbox cleanup: cleaned=${cleaned} failed=${failed}`);
      },
      () => 'artifact sandbox cleanup failed (will retry on next startup)',
    );
  }
}

function viewOf(entry: PendingArtifactCandidate): ArtifactCandidateView {
  const { candidateId, sessionId, turnId, description, presentedAt, expiresAt } = entry;
  const { displayName, mediaType, sizeBytes } = entry.validated;
  return {
    candidateId,
    sessionId,
    turnId,
    displayName,
    description,
    mediaType,
    sizeBytes,
    presentedAt,
    expiresAt,
  };
}

function artifactOf(row: ArtifactRecord): ArtifactRef | null {
  const { artifact_id, file_id, workspace_id, display_name, media_type, content_version } = row;
  if (!artifact_id || !file_id || !workspace_id) return null;
  return {
    artifactId: artifact_id,
    uri: artifactUri(workspace_id, file_id),
    ...(display_name && { displayName: display_name }),
    ...(media_type && { mimeType: media_type }),
    ...(content_version && { version: content_version }),
  };
}
