// Asks a question once more whose answer has failed. What the cloud has done for it would be paid for twice.
import { isInCloud, waitingFilesOf } from '../files/agentFiles.ts';
import { askFirst } from '../notices.ts';
import { pause } from '../pause.ts';
import { endingOf, isInterrupted } from './ending.ts';
import type { TurnProps } from './turn.tsx';

const TOLD_WITHIN_MS = 1000;

export async function askAgain({ turn, conversation }: TurnProps): Promise<void> {
  const ask = () => conversation.ask(turn);
  if (hasCloudResult({ turn, conversation }))
    askFirst(
      '云端已为这个问题生成文件，就在回答下面。重新生成会再做一次，并再次扣除积分。',
      '仍要重新生成',
      ask,
    );
  else if (turn.choices?.capabilityId || turn.cloudTasks?.length || isInterrupted(turn))
    await conversation.ask(turn, refuseWhatGoesOn({ turn, conversation }));
  else await ask();
}

/**
 * Where the engine is lost, the host passes chosen work on to the cloud while no page follows the session, and may not have
 * told yet what the model has just handed on. A page that is loaded anew doesn't know of any. Only once the session has been
 * followed for a second, the page knows what still goes on.
 */
async function refuseWhatGoesOn({ turn, conversation }: TurnProps): Promise<void> {
  let followed: Promise<string>;
  do {
    followed = conversation.session();
    await followed;
    await pause(TOLD_WITHIN_MS);
  } while (followed !== conversation.session());
  const now = conversation.turns.find(({ turnId }) => turnId === turn.turnId) ?? turn;
  if (!endingOf(now) || conversation.isAtWorkFor(now) || hasCloudResult({ turn: now, conversation }))
    throw new Error('这个问题已经在处理，所以没有再问一次。结果会出现在原来的回答下面');
}

/** Once it is saved, the file doesn't tell any more where it was made. */
function hasCloudResult({ turn, conversation }: TurnProps): boolean {
  const { agentFiles = [], cloudTasks = [] } = turn;
  const hasFiles = agentFiles.length + waitingFilesOf({ turn, conversation }).length > 0;
  return agentFiles.some(isInCloud) || (cloudTasks.length > 0 && hasFiles);
}
