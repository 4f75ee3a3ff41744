// Lists the workspaces whose folders are missing. A folder may have been deleted, moved or replaced by a backup, or its
// disk isn't connected. With a new folder, the user can open the old conversations again.
import { useEffect, useState } from 'preact/hooks';
import { isNamedAfter } from '#shared/nameSpellings.ts';
import { desk, switchWorkspace } from '../activeWorkspace.ts';
import { Action } from '../common/action.tsx';
import { markLatestRequest } from '../common/latestRequest.ts';
import { askToConfirm, notify } from '../common/notices.ts';
import { openConversations } from '../conversation/conversations.ts';
import { hasText } from '../conversation/draft.ts';
import { closeForWorkspaceChange } from '../files/openDocument.ts';
import { removeWithConversations } from './removal.ts';
import {
  assignFolder,
  detailsOf,
  findLostWorkspaces,
  folderName,
  isFolderLost,
  type LostWorkspace,
  type Workspace,
} from './workspaces.ts';

export function LostFolders() {
  const { all, active } = desk.value.workspaces;
  const [lost, setLost] = useState<readonly LostWorkspace[]>([]);
  useEffect(() => {
    const listening = new AbortController();
    const checkFolders = () =>
      findLostWorkspaces(all).then(
        (found) => listening.signal.aborted || setLost(found),
        () => {},
      );
    checkFolders();
    // When the user returns to the window, check again: he may have connected a disk.
    addEventListener('focus', checkFolders, { signal: listening.signal });
    return () => listening.abort();
  }, [all]);
  if (lost.length === 0) return null;
  return (
    <details class="lost" open={active === null}>
      <summary>{lost.length} 个工作空间找不到文件夹</summary>
      <p>改了名或移到别处的，请用上面的＋选它</p>
      <ul>
        {lost.map((workspace) => (
          <li key={workspace.id}>
            “{workspace.name}”原来在 {workspace.rootPath}
            <Action run={() => reopenAtOldPath(workspace)}>在那里继续</Action>
          </li>
        ))}
      </ul>
    </details>
  );
}

/**
 * Opens the workspace with the folder at its old path. If there is no folder, creates an empty one. Asks the user
 * first: if he has only renamed his folder, the workspace won't recognise that folder afterwards.
 */
async function reopenAtOldPath(workspace: LostWorkspace): Promise<void> {
  const { id, rootPath } = workspace;
  const isWanted = markLatestRequest('workspace');
  if (!(await isFolderLost(workspace))) return openLostWorkspace(id, isWanted);
  const text = `在 ${rootPath} 继续？对话都还在。那里没有文件夹时，会新建一个空的。`;
  askToConfirm(text, '继续', async () => {
    const isWanted = markLatestRequest('workspace');
    await assignFolder(id);
    await openLostWorkspace(id, isWanted);
  });
}

async function openLostWorkspace(workspaceId: string, isWanted: () => boolean): Promise<void> {
  // First close the open document. If the user was writing when the folder disappeared, his text can be saved now.
  if (await closeForWorkspaceChange()) await switchWorkspace(workspaceId, isWanted);
}

/** Asks the user whether the folder that he has added belongs to a workspace whose folder is missing. */
export async function offerFormerWorkspace(added: Workspace): Promise<void> {
  const { rootPath } = await detailsOf(added.id);
  const lostWorkspaces = await findLostWorkspaces(
    desk.value.workspaces.all.filter(({ is_default }) => !is_default),
  );
  const folderNameOf = (workspace: LostWorkspace) => folderName(workspace.rootPath);
  const former =
    lostWorkspaces.find((workspace) => workspace.rootPath === rootPath) ??
    lostWorkspaces
      .filter((workspace) => isNamedAfter(folderName(rootPath), folderNameOf(workspace)))
      // Choose the longest name: 张三-二审-backup belongs to 张三-二审, not to 张三.
      .sort((one, other) => folderNameOf(other).length - folderNameOf(one).length)[0];
  if (!former) return;
  // Another client's folder may have the same name and place. The user recognises his conversation.
  const [lastConversation] = (await openConversations(former)).entries.value;
  if (desk.value.workspaces.active?.id !== added.id) return;
  const example = lastConversation ? `，例如“${lastConversation.title}”` : '';
  const text = `这是“${former.name}”的文件夹吗？它原来在 ${former.rootPath}，对话都还在${example}。`;
  askToConfirm(former.shared ? `${text}里面的文件会同步到云端。` : text, '是，接着用', async () => {
    const isWanted = markLatestRequest('workspace');
    await assignFolder(former.id, rootPath);
    await openLostWorkspace(former.id, isWanted);
    const conversations = await openConversations(added);
    const isUsed = conversations.entries.value.length > 0 || (await hasText(conversations));
    if (desk.value.workspaces.active?.id === added.id) return;
    if (isUsed) notify(`您刚才写的问题留在另一个工作空间“${added.name}”里`);
    else await removeWithConversations(added);
  });
}
