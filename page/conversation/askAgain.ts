// Asks a question again if its answer has failed or was interrupted. The user must confirm this if he would pay for
// cloud work a second time, or if an attached file has changed.
import { workIdOfTurn } from '#shared/cloudTaskStages.ts';
import { ATTACH_AGAIN_ADVICE } from '#shared/workspaceResourceRef.ts';
import { followedConversation, openInBackground, textIfWorkspaceOpen } from '../activeWorkspace.ts';
import { isCausedBy } from '../common/errorTexts.ts';
import { askToConfirm } from '../common/notices.ts';
import { pause } from '../common/pause.ts';
import { isInCloud, waitingFilesOf } from '../files/agentFiles.ts';
import { adoptCurrentVersion } from '../files/userVersions.ts';
import { isPromptOnWay, listRunningWork } from '../host.ts';
import type { Draft } from './joinedDrafts.ts';
import type { TurnProps } from './turn.tsx';

const POLL_MS = 100;

export async function askAgain({ turn, conversation }: TurnProps): Promise<void> {
  if (hasFileFromCloud({ turn, conversation }))
    askToConfirm(
      '云端已为这个问题生成文件，就在回答下面。重新生成会再做一次，并再次扣除积分。',
      '仍要重新生成',
      () => askWithFiles({ turn, conversation }),
    );
  else await askWithFiles({ turn, conversation }, refuseIfUnderWay);
}

/** Sends the question with its files. If a file has changed, asks the user whether to send its current version. */
async function askWithFiles(
  { turn, conversation }: TurnProps,
  refuseIfNotAllowed: typeof refuseIfUnderWay = async () => {},
  readFiles: typeof readCurrentFiles = async () => ({}),
): Promise<void> {
  // `ask` shows this question at once. `readFiles` replaces its files before it is sent.
  const question = { ...turn };
  const filesReady = readFiles(turn).then((present) => Object.assign(question, present));
  const allowedAndReady = Promise.all([refuseIfNotAllowed({ turn, conversation }), filesReady]);
  await conversation.ask(question, allowedAndReady).catch((error: Error) => {
    if (!error.message.endsWith(ATTACH_AGAIN_ADVICE)) throw error;
    const change = error.message.slice(0, -ATTACH_AGAIN_ADVICE.length);
    const explanation = '重新生成会使用现在的内容。';
    const warning = textIfWorkspaceOpen(
      conversation.conversations.workspaceId,
      `${change}。${explanation}`,
      `另一个工作空间里，要重新生成的问题附有已变化的文件。${explanation}`,
    );
    askToConfirm(warning, '仍要重新生成', async () => {
      // The user may have left the conversation. Open it again, so that the question is there when he returns.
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
  // Without its files, the question would get a useless answer, for which the user may have to pay.
  if (currentFiles.length === 0) throw new Error('附上的文件都已不在原处，请重新附上再问');
  return { files: currentFiles, goneFiles };
}

/**
 * Throws if the question is still being worked on. Asks the host, because the page may not know this yet. Work counts
 * for the newest turn if the host doesn't know to which question it belongs.
 */
async function refuseIfUnderWay({ turn: { turnId }, conversation }: TurnProps): Promise<void> {
  // The host may not know of work in the cloud until the engine has started and sent its old turns.
  const sessionId = await conversation.ensureSession();
  while (await isPromptOnWay(sessionId)) await pause(POLL_MS);
  const runningWork = await listRunningWork();
  const isNewest = turnId === (conversation.newestTurnId ?? null);
  if (runningWork.includes(workIdOfTurn(turnId ?? '')) || (isNewest && runningWork.includes(sessionId)))
    throw new Error('这个问题已经在处理，所以没有再问一次。结果会出现在原来的回答下面');
}

/**
 * True if the cloud has made a file for the question. A saved file doesn't show where it was made, so any file counts
 * if the question had a cloud task.
 */
function hasFileFromCloud({ turn, conversation }: TurnProps): boolean {
  const { agentFiles = [], cloudTasks = [] } = turn;
  const hasFiles = agentFiles.length + waitingFilesOf({ turn, conversation }).length > 0;
  return agentFiles.some(isInCloud) || (cloudTasks.length > 0 && hasFiles);
}
