// What the user would pay for twice if he asked the same question again.
import { workIdOfTurn } from '../../../../src/services/dsh/cloudTaskStages.ts';
import { getSharedCloudAgentToolService } from '../../tools/toolServices.ts';
import type { Bridge } from '../bridge.ts';
import { listUnfetchedFiles } from './cloudFiles.ts';

/** The engine may still hand on what it works on, and a page may have lost sight of that, or not know of a file yet. */
export function listRunningWork(bridge: Bridge): readonly string[] {
  const runningTurnIds = [...bridge.turnsBySession.values()].flatMap(
    ({ runningTurnId }) => runningTurnId ?? [],
  );
  const cloudWorkIds = getSharedCloudAgentToolService()?.listRunningWork() ?? [];
  // They may wait for ever: one that nobody can name mustn't stand in the way of another question.
  const unfetchedWorkIds = listUnfetchedFiles(bridge).flatMap(({ workId }) => workId ?? []);
  return [...runningTurnIds.map(workIdOfTurn), ...cloudWorkIds, ...unfetchedWorkIds];
}
