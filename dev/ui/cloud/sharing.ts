// Lets the user share a workspace with his cloud account, and end that. Nothing of the others leaves this computer.
import { type Conversations, openConversations } from '../conversation/conversations.ts';
import { desk, refreshWorkspaces, turnsOf } from '../desk.ts';
import type { CaseFile } from '../files/caseFiles.ts';
import { askWorkspace } from '../host.ts';
import { askToConfirm, notify } from '../notices.ts';
import { pause } from '../pause.ts';
import { readWorkspace, type Workspace } from '../workspace/workspaces.ts';
import { forgetCopiesOfWorkspace, isBeingSent, isDeletedOnWeb, listCopies } from './copiedFiles.ts';
import { chooseSharing, findSharedWorkspace, setShared } from './sharedWorkspaces.ts';
import { trackCopy } from './webMessages.ts';

const DROPPING_LIMIT_MS = 10_000;
const POLL_MS = 500;

/** For the open workspace: all the files in its list are sent at once. */
export async function confirmSharing(workspace: Workspace): Promise<void> {
  const { files } = desk.value;
  // Of a large case, this takes seconds.
  notify('正在清点文件…');
  await files?.rescan();
  const count = files?.listed.value.length ?? 0;
  const text = `把“${workspace.name}”里列出的 ${count} 份文件传到云端？以后的改动和问答也会传过去。`;
  askToConfirm(text, '同步', async () => {
    const isWanted = chooseSharing(workspace.id, true);
    await share(workspace, isWanted);
    if (isWanted()) notify(`“${workspace.name}”现在与云端同步`);
  });
}

async function share(workspace: Workspace, isWanted: () => boolean): Promise<void> {
  await excludeEarlierTurns(await openConversations(workspace));
  const { conversation_workspace_id: cloudWorkspaceId } = await currentStateOf(workspace);
  // Whatever copies there were, the user has deleted them on the web with their workspace.
  if (!cloudWorkspaceId) await forgetCopiesOfWorkspace(workspace.id);
  if (!isWanted()) return;
  await applySharing(workspace, true);
  if (cloudWorkspaceId && (await isDroppedByCloud(workspace, cloudWorkspaceId)) && isWanted())
    await share(workspace, isWanted);
}

/**
 * Where the user has deleted the workspace on the web, the host may hear so only now, as it tells the cloud of it. With
 * the workspace there it also ends the sharing, which the user has just begun anew.
 */
async function isDroppedByCloud({ id }: Workspace, conversationWorkspaceId: string): Promise<boolean> {
  for (let waited = 0; waited < DROPPING_LIMIT_MS; waited += POLL_MS) {
    const copies = await listCopies(conversationWorkspaceId).catch(() => null);
    if (copies) return false;
    const current = await readWorkspace(id);
    if (current && !current.conversation_workspace_id) return true;
    await pause(POLL_MS);
  }
  return false;
}

/** The host may have learned from the cloud of changes that the page hasn't heard of. */
async function currentStateOf(workspace: Workspace): Promise<Workspace> {
  await refreshWorkspaces();
  return desk.value.workspaces.all.find(({ id }) => id === workspace.id) ?? workspace;
}

export async function stopSharing(workspace: Workspace): Promise<void> {
  const isWanted = chooseSharing(workspace.id, false);
  await applySharing(workspace, false);
  // It would go once the workspace is shared anew, although it belongs to what was before.
  await askWorkspace('mirrorOutboxCancelPending', { localWorkspaceId: workspace.id });
  if (isWanted()) notify(`“${workspace.name}”不再同步。已经传到网页端的文件和问答还留在那里。`);
}

async function applySharing(workspace: Workspace, shared: boolean): Promise<void> {
  const conversations = await openConversations(workspace);
  await setShared(workspace.id, shared);
  await refreshWorkspaces();
  for (const { id } of conversations.entries.value) await trackCopy(conversations, id);
}

/** What was answered before stays here, also where the conversation has a copy already. */
async function excludeEarlierTurns(conversations: Conversations): Promise<void> {
  for (const { id, cloudId, isFromWeb } of conversations.entries.value) {
    if (!cloudId && !isFromWeb) continue;
    const { length: keptTurns } = await turnsOf(conversations, id);
    await conversations.changeEntry(id, { keptTurns });
  }
}

/** Whoever deletes the file leaves that there, also one that is still on its way. */
export async function hasCopyOnWeb(file: CaseFile): Promise<boolean> {
  if (isBeingSent(file)) return true;
  const workspace = findSharedWorkspace(file.workspace_id);
  if (!workspace || isDeletedOnWeb(file)) return false;
  const { mappings } = await askWorkspace('workspaceFileMirrorList', { localWorkspaceId: workspace.id });
  return mappings.some(
    (copy) =>
      copy.localFileId === file.id && copy.conversationWorkspaceId === workspace.conversation_workspace_id,
  );
}

/** For a workspace that is taken off the list. What is in the cloud stays there. */
export async function unlinkFromCloud(workspace: Workspace): Promise<void> {
  chooseSharing(workspace.id, false);
  const current = await currentStateOf(workspace);
  const { id: localWorkspaceId, shared, conversation_workspace_id: conversationWorkspaceId } = current;
  // First, so that nothing is sent after the cloud has let go of it.
  if (shared) await applySharing(workspace, false);
  const unlinked = conversationWorkspaceId ? unlink(conversationWorkspaceId) : Promise.resolve(true);
  // One that wasn't shared is mostly unknown in the cloud, and then nobody has to wait for the network.
  if (shared && !(await unlinked)) {
    chooseSharing(workspace.id, true);
    await applySharing(workspace, true);
    throw new Error('连不上云端，还没有移除；请联网后再试');
  }
  await askWorkspace('mirrorOutboxCancelPending', { localWorkspaceId });
  await askWorkspace('mirrorInboxUntrackBatch', { localWorkspaceId });
  await forgetCopiesOfWorkspace(localWorkspaceId);
}

/** False where the cloud wasn't reached. */
async function unlink(conversationWorkspaceId: string): Promise<boolean> {
  const request = { conversationWorkspaceId };
  const answer = askWorkspace('unlinkWorkspaceDevice', request);
  const { ok, reason } = await answer.catch(() => ({ ok: false, reason: '' }));
  // In a conflict another computer has taken the workspace over.
  return ok || reason === 'conflict';
}
