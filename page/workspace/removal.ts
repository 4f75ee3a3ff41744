// Removes a workspace from the list. The user's own files stay in their folder.
import { deleteConversation, desk, openActiveWorkspace, refreshWorkspaces } from '../activeWorkspace.ts';
import { unlinkFromCloud } from '../cloud/sharing.ts';
import { askToConfirm } from '../common/notices.ts';
import { deleteAllConversations, openConversations } from '../conversation/conversations.ts';
import { closeAndFinishChecks } from '../files/openDocument.ts';
import { removeOnce } from '../removals.ts';
import { activateInsteadOf, isFolderLost, removeWorkspace, type Workspace } from './workspaces.ts';

export async function confirmRemoval(workspace: Workspace): Promise<void> {
  const text = `移出“${workspace.name}”？文件夹里的文件都留着，它的对话、附件和早先的版本会移除。`;
  askToConfirm(workspace.shared ? `${text}网页端的副本不受影响。` : text, '移出', () =>
    removeOnce(workspace.id, () => closeAndRemove(workspace)),
  );
}

async function closeAndRemove(workspace: Workspace): Promise<void> {
  if (!(await closeAndFinishChecks())) return;
  // The host can't remove a workspace whose folder is missing. So don't delete its conversations either.
  if (await isFolderLost(workspace)) throw new Error(`找不到“${workspace.name}”的文件夹，还没有移出`);
  const next = await findOtherWorkspace(workspace);
  await unlinkFromCloud(workspace);
  await activateInsteadOf(workspace, next);
  // Leave the workspace first: this saves the question that the user was writing, so that it can be deleted, too.
  await openActiveWorkspace();
  await removeWithConversations(workspace);
}

/** Returns another workspace whose folder exists, if possible the default one. */
async function findOtherWorkspace({ id }: Workspace): Promise<Workspace> {
  const others = desk.value.workspaces.all.filter((other) => other.id !== id);
  for (const other of others.toSorted((one, two) => Number(two.is_default) - Number(one.is_default)))
    if (!(await isFolderLost(other))) return other;
  throw new Error('没有别的工作空间可以打开，还没有移出');
}

/** Deletes the workspace and its conversations. Another workspace must be open. */
export async function removeWithConversations(workspace: Workspace): Promise<void> {
  // Delete the conversations first: without the workspace, they can't be found any more.
  const conversations = await openConversations(workspace);
  for (const { id } of conversations.entries.value) await deleteConversation(id, conversations);
  await deleteAllConversations(workspace);
  await removeWorkspace(workspace.id).finally(refreshWorkspaces);
}
