// Takes a workspace off the list. The user's folder stays as it is.
import { unlinkFromCloud } from '../cloud/sharing.ts';
import { forgetConversations, openConversations } from '../conversation/conversations.ts';
import { deleteConversation, desk, openActiveWorkspace, refreshWorkspaces } from '../desk.ts';
import { closeAndFinishChecks } from '../files/openDocument.ts';
import { removeOnce } from '../goingAway.ts';
import { askToConfirm } from '../notices.ts';
import { activateInsteadOf, isFolderLost, removeWorkspace, type Workspace } from './workspaces.ts';

export async function confirmRemoval(workspace: Workspace): Promise<void> {
  const text = `移出“${workspace.name}”？文件夹里的文件都留着，它的对话、附件和早先的版本会移除。`;
  askToConfirm(workspace.shared ? `${text}网页端的副本不受影响。` : text, '移出', () =>
    removeOnce(workspace.id, () => closeAndRemove(workspace)),
  );
}

async function closeAndRemove(workspace: Workspace): Promise<void> {
  if (!(await closeAndFinishChecks())) return;
  // The host keeps it then, and its conversations must not go alone.
  if (await isFolderLost(workspace)) throw new Error(`找不到“${workspace.name}”的文件夹，还没有移出`);
  const next = await findOtherWorkspace(workspace);
  await unlinkFromCloud(workspace);
  await activateInsteadOf(workspace, next);
  // What is being written there is put away first, and goes with the workspace.
  await openActiveWorkspace();
  await removeFromList(workspace);
}

/** One that can be opened in its place, the default one before others. */
async function findOtherWorkspace({ id }: Workspace): Promise<Workspace> {
  const others = desk.value.workspaces.all.filter((other) => other.id !== id);
  for (const other of others.toSorted((one, two) => Number(two.is_default) - Number(one.is_default)))
    if (!(await isFolderLost(other))) return other;
  throw new Error('没有别的工作空间可以打开，还没有移出');
}

/** One that isn't open. */
export async function removeFromList(workspace: Workspace): Promise<void> {
  // Before the workspace, without which nobody would find them again.
  const conversations = await openConversations(workspace);
  for (const { id } of conversations.entries.value) await deleteConversation(id, conversations);
  await forgetConversations(workspace);
  await removeWorkspace(workspace.id).finally(refreshWorkspaces);
}
