// Which workspaces the user shares with his cloud account. Nothing of the others leaves this computer.
import { openConversations } from '../conversation/conversations.ts';
import { desk } from '../desk.ts';
import { askWorkspace } from '../host.ts';
import { readWorkspaces, type Workspace } from '../workspace/workspaces.ts';
import { copyFiles } from './copiedFiles.ts';
import { followCopy } from './webMessages.ts';

export function isShared(workspaceId: string): boolean {
  return desk.value.workspaces.all.some(({ id, shared }) => id === workspaceId && shared);
}

export async function setShared(workspace: Workspace, shared: boolean): Promise<void> {
  await askWorkspace('setWorkspaceShared', { workspaceId: workspace.id, shared });
  desk.value = { ...desk.value, workspaces: await readWorkspaces() };
  const conversations = await openConversations(workspace);
  for (const { id } of conversations.entries.value) await followCopy(conversations, id);
  void copyFiles();
}

/** For a workspace that is taken off the list. What is in the cloud stays there. */
export async function endSharing(workspace: Workspace): Promise<void> {
  const { id: localWorkspaceId, shared, conversation_workspace_id: conversationWorkspaceId } = workspace;
  if (shared) await setShared(workspace, false);
  await askWorkspace('mirrorOutboxCancelPending', { localWorkspaceId });
  await askWorkspace('mirrorInboxUntrackBatch', { localWorkspaceId });
  if (!conversationWorkspaceId) return;
  const request = { conversationWorkspaceId };
  const { ok, reason } = await askWorkspace<{ ok: boolean; reason?: string }>(
    'unlinkWorkspaceDevice',
    request,
  );
  // In a conflict another computer has taken the workspace over.
  if (!ok && shared && reason !== 'conflict') throw new Error('连不上云端，还没有移除；请联网后再试');
}
