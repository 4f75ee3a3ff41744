// What the user would pay for twice if he asked the same question again.
import { chosenWorkId } from '../../../../src/services/dsh/cloudTaskStages.ts';
import { getSharedCloudAgentToolService } from '../../tools/toolServices.ts';
import type { Bridge } from '../bridge.ts';
import { filesWaiting } from './cloudFiles.ts';

/** The engine may still hand on what it works on, and a page may have lost sight of that, or not know of a file yet. */
export function workUnderWay(bridge: Bridge): readonly string[] {
  const running = [...bridge.turnsBySession.values()].flatMap(({ runningTurnId }) => runningTurnId ?? []);
  const inCloud = getSharedCloudAgentToolService()?.workUnderWay() ?? [];
  // They may wait for ever: one that nobody can name mustn't stand in the way of another question.
  const made = filesWaiting(bridge).flatMap(({ workId }) => workId ?? []);
  return [...running.map(chosenWorkId), ...inCloud, ...made];
}
