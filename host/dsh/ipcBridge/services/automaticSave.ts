// Saves the files that the agent hands over without asking: up to three of a turn, under names that are free.
import type { ArtifactDecisionOutcome } from '../../../../src/services/dsh/protocol/agentRequests.ts';
import { WORKFLOW_BATCH_FILE_THRESHOLD } from '../../../../src/services/dsh/workflowRisk.ts';
import { errorText } from '../../../common/errorText.ts';
import { notifyLocalWorkspaceArtifactsWritten } from '../../../localWorkspace/access.ts';
import { type ArtifactDecisionRequest, countedFilesOf } from '../../artifactCommit/index.ts';
import type { Bridge } from '../bridge.ts';
import { sanitizeCode } from '../results.ts';
import { type ArtifactService, currentArtifactOwnerScope } from './artifactService.ts';

const AUTO_COMMIT_RENAME_RETRIES = 3;

/** `deferred`: the file waits for the user. */
export type SaveOutcome = 'created' | 'deferred' | 'failed';

const DEFERRED_OUTCOMES: readonly string[] = ['busy', 'workspace-unavailable', 'turn-limit-exceeded'];

/** Whose files they are. */
export interface SaveTarget {
  readonly ownerScope: string;
  /** Only for a file of which nobody knows where it was asked for. Without one, all wait. */
  readonly workspaceId: string | null;
}

/** One after the other, so that each counts those before it. */
export async function autoCommitPresentedArtifacts(
  bridge: Bridge,
  service: ArtifactService,
  target: SaveTarget,
  candidateIds: readonly string[],
): Promise<Map<string, SaveOutcome>> {
  const outcomes = new Map<string, SaveOutcome>();
  for (const candidateId of candidateIds)
    outcomes.set(candidateId, await autoCommitOneCandidate(bridge, service, target, candidateId));
  return outcomes;
}

export async function autoCommitOneCandidate(
  bridge: Bridge,
  service: ArtifactService,
  { ownerScope, workspaceId }: SaveTarget,
  candidateId: string,
): Promise<SaveOutcome> {
  const { logger, clock } = bridge;
  const defer = (reason: string): SaveOutcome => {
    logger.info(`artifact auto-save deferred: ${reason} (candidate=${candidateId})`);
    return 'deferred';
  };
  if (!workspaceId) return defer('workspace unavailable');
  if (turnAutoSavedCount(bridge, service, ownerScope, candidateId) >= WORKFLOW_BATCH_FILE_THRESHOLD)
    return defer('turn batch over threshold');
  // Somebody else may have signed in while the file before was saved.
  if (currentArtifactOwnerScope(service.context) !== ownerScope) return defer('owner changed');
  let outcome = await trySave();
  for (let retry = 0; retry < AUTO_COMMIT_RENAME_RETRIES && outcome?.outcome === 'name-conflict'; retry += 1)
    outcome = await trySave({ displayName: outcome.suggestedName });
  if (outcome === null) return 'deferred';
  if (outcome.outcome === 'created') {
    notifyWorkspaceIfCreated(outcome);
    return 'created';
  }
  logger.info(`artifact auto-save settled: outcome=${sanitizeCode(outcome.outcome)}`);
  return DEFERRED_OUTCOMES.includes(outcome.outcome) ? 'deferred' : 'failed';

  async function trySave(name: Pick<ArtifactDecisionRequest, 'displayName'> = {}) {
    const requestId = `dsh-art-auto-${candidateId}-${clock.now()}`;
    try {
      return await service.registry.decide(
        { requestId, candidateId, decision: 'create', ...name },
        { ownerScope, activeWorkspaceId: workspaceId },
      );
    } catch (error) {
      logger.warn(`artifact auto-save failed: ${errorText(error)}`);
      return null;
    }
  }
}

/** How many files of the candidate's turn are saved, by whatever way. None where no limit holds. */
function turnAutoSavedCount(
  { logger }: Bridge,
  { ledger }: ArtifactService,
  ownerScope: string,
  candidateId: string,
): number {
  try {
    const record = ledger.getArtifactCandidateRecord({ ownerScope, candidateId });
    if (!record?.turn_id) return 0;
    const { session_id: sessionId, turn_id: turnId } = record;
    return countedFilesOf(ledger, { ownerScope, sessionId, turnId }).length;
  } catch {
    logger.warn(`artifact batch guard skipped (ledger unavailable): candidate=${sanitizeCode(candidateId)}`);
    return 0;
  }
}

/** Not waited for: the file is saved all the same. */
export function notifyWorkspaceIfCreated(outcome: ArtifactDecisionOutcome): void {
  if (outcome.outcome !== 'created') return;
  const { workspaceId, artifact } = outcome;
  void notifyLocalWorkspaceArtifactsWritten({ workspaceId, fileName: artifact.displayName ?? '' });
}
