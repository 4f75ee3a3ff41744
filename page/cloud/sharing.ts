// Starts and stops sharing. Files and conversations of a shared workspace are copied to the user's cloud account.
import { desk, refreshWorkspaces, turnsOf } from '../activeWorkspace.ts';
import { askToConfirm, notify } from '../common/notices.ts';
import { pause } from '../common/pause.ts';
import { type Conversations, openConversations } from '../conversation/conversations.ts';
import type { CaseFile } from '../files/caseFiles.ts';
import { askWorkspace } from '../host.ts';
import { readWorkspace, type Workspace } from '../workspace/workspaces.ts';
import { forgetCopiesOfWorkspace, isBeingUploaded, isDeletedOnWeb, listCopies } from './copiedFiles.ts';
import { findSharedWorkspace, recordSharingChoice, setShared } from './sharedWorkspaces.ts';
import { trackWebMessages } from './webMessages.ts';

const DELETION_CHECK_LIMIT_MS = 10_000;
const POLL_MS = 500;

/** Asks the user to confirm, then shares the open workspace. All files in its list will be uploaded. */
export async function confirmSharing(workspace: Workspace): Promise<void> {
  const { files } = desk.value;
  // Counting the files of a large workspace takes seconds, so tell the user what he is waiting for.
  notify('正在清点文件…');
  await files?.rescan();
  const count = files?.listed.value.length ?? 0;
  const text = `把“${workspace.name}”里列出的 ${count} 份文件传到云端？以后的改动和问答也会传过去。`;
  askToConfirm(text, '同步', async () => {
    const isWanted = recordSharingChoice(workspace.id, true);
    await share(workspace, isWanted);
    if (isWanted()) notify(`“${workspace.name}”现在与云端同步`);
  });
}

async function share(workspace: Workspace, isWanted: () => boolean): Promise<void> {
  await excludeEarlierTurns(await openConversations(workspace));
  const { conversation_workspace_id: cloudWorkspaceId } = await reloadWorkspace(workspace);
  // If the workspace isn't in the cloud, it has no copies there. So clear the ledger, which may still list some.
  if (!cloudWorkspaceId) await forgetCopiesOfWorkspace(workspace.id);
  if (!isWanted()) return;
  await applySharing(workspace, true);
  if (cloudWorkspaceId && (await isWorkspaceDeletedOnWeb(workspace, cloudWorkspaceId)) && isWanted())
    await share(workspace, isWanted);
}

/**
 * True if the user had deleted the workspace on the web. The host learns of this when it registers the workspace again,
 * and then ends the new sharing. So the caller has to share the workspace once more.
 */
async function isWorkspaceDeletedOnWeb({ id }: Workspace, conversationWorkspaceId: string): Promise<boolean> {
  for (let waited = 0; waited < DELETION_CHECK_LIMIT_MS; waited += POLL_MS) {
    const response = await listCopies(conversationWorkspaceId).catch(() => null);
    if (response) return false;
    const current = await readWorkspace(id);
    if (current && !current.conversation_workspace_id) return true;
    await pause(POLL_MS);
  }
  return false;
}

/**
 * Reloads the list of workspaces and returns this workspace from it. The host doesn't tell the page when the cloud has
 * changed a workspace.
 */
async function reloadWorkspace(workspace: Workspace): Promise<Workspace> {
  await refreshWorkspaces();
  return desk.value.workspaces.all.find(({ id }) => id === workspace.id) ?? workspace;
}

export async function stopSharing(workspace: Workspace): Promise<void> {
  const isWanted = recordSharingChoice(workspace.id, false);
  await applySharing(workspace, false);
  // Cancel turns that are still waiting. Otherwise they could be sent when the workspace is shared again.
  await askWorkspace('mirrorOutboxCancelPending', { localWorkspaceId: workspace.id });
  if (isWanted()) notify(`“${workspace.name}”不再同步。已经传到网页端的文件和问答还留在那里。`);
}

async function applySharing(workspace: Workspace, shared: boolean): Promise<void> {
  const conversations = await openConversations(workspace);
  await setShared(workspace.id, shared);
  await refreshWorkspaces();
  for (const { id } of conversations.entries.value) await trackWebMessages(conversations, id);
}

/** Makes sure that turns from before the sharing aren't copied, even if their conversation already has a copy. */
async function excludeEarlierTurns(conversations: Conversations): Promise<void> {
  for (const { id, cloudId, isFromWeb } of conversations.entries.value) {
    if (!cloudId && !isFromWeb) continue;
    const { length: keptTurns } = await turnsOf(conversations, id);
    await conversations.changeEntry(id, { keptTurns });
  }
}

/** True if a copy stays on the web when the file is deleted here. Also true while the file is being uploaded. */
export async function hasCopyOnWeb(file: CaseFile): Promise<boolean> {
  if (isBeingUploaded(file)) return true;
  const workspace = findSharedWorkspace(file.workspace_id);
  if (!workspace || isDeletedOnWeb(file)) return false;
  const { mappings } = await askWorkspace('workspaceFileMirrorList', { localWorkspaceId: workspace.id });
  return mappings.some(
    (copy) =>
      copy.localFileId === file.id && copy.conversationWorkspaceId === workspace.conversation_workspace_id,
  );
}

/** Separates a workspace from the cloud before it is removed from the list. Its copies in the cloud stay. */
export async function unlinkFromCloud(workspace: Workspace): Promise<void> {
  recordSharingChoice(workspace.id, false);
  const current = await reloadWorkspace(workspace);
  const { id: localWorkspaceId, shared, conversation_workspace_id: conversationWorkspaceId } = current;
  // Stop the sharing first, so that nothing is sent after the workspace has been separated from the cloud.
  if (shared) await applySharing(workspace, false);
  const unlinked = conversationWorkspaceId ? unlink(conversationWorkspaceId) : Promise.resolve(true);
  // Wait for the cloud only if the workspace was shared. Other workspaces can be removed without a network.
  if (shared && !(await unlinked)) {
    recordSharingChoice(workspace.id, true);
    await applySharing(workspace, true);
    throw new Error('连不上云端，还没有移除；请联网后再试');
  }
  await askWorkspace('mirrorOutboxCancelPending', { localWorkspaceId });
  await askWorkspace('mirrorInboxUntrackBatch', { localWorkspaceId });
  await forgetCopiesOfWorkspace(localWorkspaceId);
}

/** Ends the connection between this computer and a workspace in the cloud. Returns false if the request failed. */
async function unlink(conversationWorkspaceId: string): Promise<boolean> {
  const request = { conversationWorkspaceId };
  const response = askWorkspace('unlinkWorkspaceDevice', request);
  const { ok, reason } = await response.catch(() => ({ ok: false, reason: '' }));
  // A conflict means that another computer has taken over the workspace. Then there is nothing left to do.
  return ok || reason === 'conflict';
}
