// Asks a question once more whose answer has failed. What the cloud has done for it would be paid for twice.
import { isInCloud, waitingFilesOf } from '../files/agentFiles.ts';
import { askFirst } from '../notices.ts';
import type { TurnProps } from './turn.tsx';

export async function askAgain({ turn, conversation }: TurnProps): Promise<void> {
  const ask = () => conversation.ask(turn);
  if (hasCloudResult({ turn, conversation }))
    askFirst(
      '云端已为这个问题生成文件，就在回答下面。重新生成会再做一次，并再次扣除积分。',
      '仍要重新生成',
      ask,
    );
  else await ask();
}

/** Once it is saved, the file doesn't tell any more where it was made. */
function hasCloudResult({ turn, conversation }: TurnProps): boolean {
  const { agentFiles = [], cloudTasks = [] } = turn;
  const hasFiles = agentFiles.length + waitingFilesOf({ turn, conversation }).length > 0;
  return agentFiles.some(isInCloud) || (cloudTasks.length > 0 && hasFiles);
}
