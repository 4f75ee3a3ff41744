// Lists the questions that are still being worked on, so that the user doesn't ask, and pay for, the same thing twice.
import { workIdOfTurn } from '#shared/cloudTaskStages.ts';
import { getSharedCloudAgentToolService } from '../../tools/toolServices.ts';
import type { Bridge } from '../bridge.ts';
import { listUnfetchedFiles } from './cloudFiles.ts';

/**
 * Returns the ids of the questions whose turn or cloud task is still running, or whose files haven't been fetched from
 * the cloud yet. If the question of a cloud task is unknown, the list contains the session's id instead.
 */
export function listRunningWork(bridge: Bridge): readonly string[] {
  const runningTurnIds = [...bridge.turnsBySession.values()].flatMap(
    ({ runningTurnId }) => runningTurnId ?? [],
  );
  const cloudWorkIds = getSharedCloudAgentToolService()?.listRunningWork() ?? [];
  // Leave out files whose question is unknown. They may never be fetched, and would block other questions forever.
  const unfetchedWorkIds = listUnfetchedFiles(bridge).flatMap(({ workId }) => workId ?? []);
  return [...runningTurnIds.map(workIdOfTurn), ...cloudWorkIds, ...unfetchedWorkIds];
}
