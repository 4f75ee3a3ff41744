// Asks a question once more whose answer has failed. What the cloud has done for it would be paid for twice, and others may
// have written in its files since.
import { workIdOfTurn } from '../../../src/services/dsh/cloudTaskStages.ts';
import { ATTACH_AGAIN_ADVICE } from '../../../src/services/dsh/workspaceResourceRef.ts';
import { followedConversation, openInBackground, textForWorkspace } from '../desk.ts';
import { isCausedBy } from '../failures.ts';
import { isInCloud, waitingFilesOf } from '../files/agentFiles.ts';
import { adoptCurrentVersion } from '../files/ownVersions.ts';
import { isPromptOnWay, listRunningWork } from '../host.ts';
import { askToConfirm } from '../notices.ts';
import { pause } from '../pause.ts';
import type { Draft } from './joinedDrafts.ts';
import type { TurnProps } from './turn.tsx';

const POLL_MS = 100;

export async function askAgain({ turn, conversation }: TurnProps): Promise<void> {
  if (hasCloudResult({ turn, conversation }))
    askToConfirm(
      '云端已为这个问题生成文件，就在回答下面。重新生成会再做一次，并再次扣除积分。',
      '仍要重新生成',
      () => askWithFiles({ turn, conversation }),
    );
  else await askWithFiles({ turn, conversation }, refuseIfUnderWay);
}

/** There is nothing here that could be attached anew, so the user is asked whether the present files will do. */
async function askWithFiles(
  { turn, conversation }: TurnProps,
  refuseIfNotAllowed: typeof refuseIfUnderWay = async () => {},
  readFiles: typeof readCurrentFiles = async () => ({}),
): Promise<void> {
  // Until it is sent, it stands there with the files of before.
  const question = { ...turn };
  const filesRead = readFiles(turn).then((present) => Object.assign(question, present));
  const allowedAndRead = Promise.all([refuseIfNotAllowed({ turn, conversation }), filesRead]);
  await conversation.ask(question, allowedAndRead).catch((error: Error) => {
    if (!error.message.endsWith(ATTACH_AGAIN_ADVICE)) throw error;
    const change = error.message.slice(0, -ATTACH_AGAIN_ADVICE.length);
    const explanation = '重新生成会使用现在的内容。';
    const warning = textForWorkspace(
      conversation.conversations.workspaceId,
      `${change}。${explanation}`,
      `另一个工作空间里，要重新生成的问题附有已变化的文件。${explanation}`,
    );
    askToConfirm(warning, '仍要重新生成', async () => {
      // He may have left it since. Whoever comes back to it finds the question there, however late the engine is.
      const { isDeleted, id, conversations } = conversation;
      const opening = isDeleted ? null : openInBackground(id, conversations);
      const followed = followedConversation(id) ?? conversation;
      await Promise.all([
        opening,
        askWithFiles({ turn, conversation: followed }, refuseIfNotAllowed, readCurrentFiles),
      ]);
    });
  });
}

async function readCurrentFiles({ files }: Draft): Promise<Partial<Draft>> {
  const goneFiles: string[] = [];
  const readings = files.map((file) =>
    adoptCurrentVersion(file).catch((error) => {
      if (!isCausedBy(error, 'FILE_NOT_FOUND')) throw error;
      goneFiles.push(file.name);
      return [];
    }),
  );
  const currentFiles = (await Promise.all(readings)).flat();
  // The cloud would be paid for an opinion on nothing.
  if (currentFiles.length === 0) throw new Error('附上的文件都已不在原处，请重新附上再问');
  return { files: currentFiles, goneFiles };
}

/** The host knows it before the page is told. What nobody can name belongs to the newest turn, as wherever it is shown. */
async function refuseIfUnderWay({ turn: { turnId }, conversation }: TurnProps): Promise<void> {
  // Until the engine runs again and has told its turns, the host may not know what they have left to the cloud.
  const sessionId = await conversation.ensureSession();
  while (await isPromptOnWay(sessionId)) await pause(POLL_MS);
  const runningWork = await listRunningWork();
  const isNewest = turnId === (conversation.newestTurnId ?? null);
  if (runningWork.includes(workIdOfTurn(turnId ?? '')) || (isNewest && runningWork.includes(sessionId)))
    throw new Error('这个问题已经在处理，所以没有再问一次。结果会出现在原来的回答下面');
}

/** Once it is saved, the file doesn't tell any more where it was made. */
function hasCloudResult({ turn, conversation }: TurnProps): boolean {
  const { agentFiles = [], cloudTasks = [] } = turn;
  const hasFiles = agentFiles.length + waitingFilesOf({ turn, conversation }).length > 0;
  return agentFiles.some(isInCloud) || (cloudTasks.length > 0 && hasFiles);
}
