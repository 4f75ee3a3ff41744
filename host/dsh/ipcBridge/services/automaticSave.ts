// Saves files from the agent without asking the user. When three files of a turn have been saved, the others wait for
// the user. If a file's name is taken, the file gets another name.
import type { ArtifactDecisionOutcome } from '#shared/protocol/agentRequests.ts';
import { WORKFLOW_BATCH_FILE_THRESHOLD } from '#shared/workflowRisk.ts';
import { errorText } from '../../../common/errorText.ts';
import { notifyLocalWorkspaceArtifactsWritten } from '../../../localWorkspace/access.ts';
import { type ArtifactDecisionRequest, filesForTurnLimit } from '../../artifactCommit/index.ts';
import type { Bridge } from '../bridge.ts';
import { sanitizeCode } from '../results.ts';
import { type ArtifactService, currentArtifactOwnerScope } from './artifactService.ts';

const AUTO_COMMIT_RENAME_RETRIES = 3;

/** `deferred`: the file waits for the user. */
export type SaveOutcome = 'created' | 'deferred' | 'failed';

const WAITING_OUTCOMES: readonly string[] = ['busy', 'workspace-unavailable', 'turn-limit-exceeded'];

/** The user whose files are saved, and a default workspace for them. */
export interface SaveTarget {
  readonly ownerScope: string;
  /** Used for files whose own workspace isn't known. If this is null, no file is saved automatically. */
  readonly workspaceId: string | null;
}

/** Saves the files one after the other, because each save first counts the files already saved. */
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
  const leaveToUser = (reason: string): SaveOutcome => {
    logger.info(`artifact auto-save deferred: ${reason} (candidate=${candidateId})`);
    return 'deferred';
  };
  if (!workspaceId) return leaveToUser('workspace unavailable');
  if (turnAutoSavedCount(bridge, service, ownerScope, candidateId) >= WORKFLOW_BATCH_FILE_THRESHOLD)
    return leaveToUser('turn batch over threshold');
  // Another user may have signed in while the previous file was being saved.
  if (currentArtifactOwnerScope(service.context) !== ownerScope) return leaveToUser('owner changed');
  let outcome = await trySave();
  for (let retry = 0; retry < AUTO_COMMIT_RENAME_RETRIES && outcome?.outcome === 'name-conflict'; retry += 1)
    outcome = await trySave({ displayName: outcome.suggestedName });
  if (outcome === null) return 'deferred';
  if (outcome.outcome === 'created') {
    notifyWorkspaceIfCreated(outcome);
    return 'created';
  }
  logger.info(`artifact auto-save settled: outcome=${sanitizeCode(outcome.outcome)}`);
  return WAITING_OUTCOMES.includes(outcome.outcome) ? 'deferred' : 'failed';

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

/**
 * Returns how many files of the candidate's turn have been saved, automatically or by the user. Returns 0 for files of
 * cloud tasks, because the limit doesn't apply to them.
 */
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
    return filesForTurnLimit(ledger, { ownerScope, sessionId, turnId }).length;
  } catch {
    logger.warn(`artifact batch guard skipped (ledger unavailable): candidate=${sanitizeCode(candidateId)}`);
    return 0;
  }
}

export function notifyWorkspaceIfCreated(outcome: ArtifactDecisionOutcome): void {
  if (outcome.outcome !== 'created') return;
  const { workspaceId, artifact } = outcome;
  void notifyLocalWorkspaceArtifactsWritten({ workspaceId, fileName: artifact.displayName ?? '' });
}
