// Takes a workspace off the list. The user's folder stays as it is.
import { endSharing } from '../cloud/sharing.ts';
import { forgetConversations } from '../conversation/conversations.ts';
import { desk, openWorkspace, refreshWorkspaces } from '../desk.ts';
import { closeDocument } from '../files/openDocument.ts';
import { askFirst } from '../notices.ts';
import { activateWorkspace, removeWorkspace, type Workspace } from './workspaces.ts';

export async function offerRemoval(workspace: Workspace): Promise<void> {
  const text = `移出“${workspace.name}”？文件夹里的文件都留着，它的对话、附件和早先的版本会移除。`;
  askFirst(workspace.shared ? `${text}网页端的副本不受影响。` : text, '移出', () => remove(workspace));
}

async function remove(workspace: Workspace): Promise<void> {
  if (!(await closeDocument())) return;
  await endSharing(workspace);
  const next = desk.value.workspaces.all.find((other) => other.is_default);
  await activateWorkspace(next!.id);
  // What is being written there is put away first, and goes with the workspace.
  await openWorkspace();
  await removeWorkspace(workspace.id).finally(refreshWorkspaces);
  await forgetConversations(workspace);
}
