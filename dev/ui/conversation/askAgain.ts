// Asks a question once more whose answer has failed. What the cloud has done for it would be paid for twice.
import { chosenWorkId } from '../../../src/services/dsh/cloudTaskStages.ts';
import { isInCloud, waitingFilesOf } from '../files/agentFiles.ts';
import { isPromptOnWay, workUnderWay } from '../host.ts';
import { askFirst } from '../notices.ts';
import { pause } from '../pause.ts';
import type { TurnProps } from './turn.tsx';

const LOOK_AGAIN_MS = 100;

export async function askAgain({ turn, conversation }: TurnProps): Promise<void> {
  if (hasCloudResult({ turn, conversation }))
    askFirst(
      '云端已为这个问题生成文件，就在回答下面。重新生成会再做一次，并再次扣除积分。',
      '仍要重新生成',
      () => conversation.ask(turn),
    );
  else await conversation.ask(turn, refuseWhatGoesOn({ turn, conversation }));
}

/** The host knows it before the page is told. What nobody can name belongs to the newest turn, as wherever it is shown. */
async function refuseWhatGoesOn({ turn: { turnId }, conversation }: TurnProps): Promise<void> {
  // Until the engine runs again and has told its turns, the host may not know what they have left to the cloud.
  const sessionId = await conversation.session();
  while (await isPromptOnWay(sessionId)) await pause(LOOK_AGAIN_MS);
  const works = await workUnderWay();
  const isNewest = turnId === (conversation.newestTurnId ?? null);
  if (works.includes(chosenWorkId(turnId ?? '')) || (isNewest && works.includes(sessionId)))
    throw new Error('这个问题已经在处理，所以没有再问一次。结果会出现在原来的回答下面');
}

/** Once it is saved, the file doesn't tell any more where it was made. */
function hasCloudResult({ turn, conversation }: TurnProps): boolean {
  const { agentFiles = [], cloudTasks = [] } = turn;
  const hasFiles = agentFiles.length + waitingFilesOf({ turn, conversation }).length > 0;
  return agentFiles.some(isInCloud) || (cloudTasks.length > 0 && hasFiles);
}
