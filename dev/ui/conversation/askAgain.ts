// Asks a question once more whose answer has failed. What the cloud has done for it would be paid for twice, and others may
// have written in its files since.
import { chosenWorkId } from '../../../src/services/dsh/cloudTaskStages.ts';
import { isCausedBy } from '../failures.ts';
import { isInCloud, waitingFilesOf } from '../files/agentFiles.ts';
import { ownVersions, takeAsItIs } from '../files/ownVersions.ts';
import { isPromptOnWay, workUnderWay } from '../host.ts';
import { askFirst } from '../notices.ts';
import { pause } from '../pause.ts';
import type { AttachedFile } from './question.ts';
import type { TurnProps } from './turn.tsx';

const LOOK_AGAIN_MS = 100;

export async function askAgain({ turn, conversation }: TurnProps): Promise<void> {
  const change = await ownVersions(turn.files, '').then(
    () => '',
    ({ message }: Error) => message,
  );
  const isDone = hasCloudResult({ turn, conversation });
  const ask = (files: readonly AttachedFile[]) =>
    conversation.ask({ ...turn, files }, isDone ? undefined : refuseWhatGoesOn({ turn, conversation }));
  if (!isDone && !change) return ask(turn.files);
  const doubts = [
    isDone && '云端已为这个问题生成文件，就在回答下面。重新生成会再做一次，并再次扣除积分。',
    change && `${change}。重新生成会使用现在的内容。`,
  ];
  askFirst(doubts.filter(Boolean).join(''), '仍要重新生成', async () => ask(await presentFiles(turn.files)));
}

/** Without those that are gone. */
async function presentFiles(files: readonly AttachedFile[]): Promise<readonly AttachedFile[]> {
  const taken = files.map((file) =>
    takeAsItIs(file).catch((error) => {
      if (!isCausedBy(error, 'FILE_NOT_FOUND')) throw error;
      return [];
    }),
  );
  return (await Promise.all(taken)).flat();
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
