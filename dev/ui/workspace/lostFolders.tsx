// The workspaces whose folders aren't where they were: deleted, moved, on a disk that isn't connected, or brought back
// from a backup, which makes another folder of them. Their conversations can be reached once there is a folder again.
import { useEffect, useState } from 'preact/hooks';
import { isNamedAfter } from '../../../src/services/dsh/nameSpellings.ts';
import { openConversations } from '../conversation/conversations.ts';
import { hasText } from '../conversation/draft.ts';
import { desk, goToWorkspace } from '../desk.ts';
import { putDocumentAway } from '../files/openDocument.ts';
import { Action } from '../frame/action.tsx';
import { askFirst, notify } from '../notices.ts';
import { newWish } from '../wishes.ts';
import { takeOffList } from './removal.ts';
import {
  detailsOf,
  findLost,
  folderName,
  giveFolder,
  isLost,
  type LostWorkspace,
  type Workspace,
} from './workspaces.ts';

export function LostFolders() {
  const { all, active } = desk.value.workspaces;
  const [lost, setLost] = useState<readonly LostWorkspace[]>([]);
  useEffect(() => {
    const left = new AbortController();
    const look = () =>
      findLost(all).then(
        (found) => left.signal.aborted || setLost(found),
        () => {},
      );
    look();
    // A disk may have been connected meanwhile.
    addEventListener('focus', look, { signal: left.signal });
    return () => left.abort();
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
            <Action run={() => offerGoingOn(workspace)}>在那里继续</Action>
          </li>
        ))}
      </ul>
    </details>
  );
}

/** With the folder that lies there now, or an empty one: then a renamed one isn't known again, so the user is asked. */
async function offerGoingOn(workspace: LostWorkspace): Promise<void> {
  const { id, rootPath } = workspace;
  const isWanted = newWish('workspace');
  if (!(await isLost(workspace))) return goOn(id, isWanted);
  const text = `在 ${rootPath} 继续？对话都还在。那里没有文件夹时，会新建一个空的。`;
  askFirst(text, '继续', async () => {
    const isWanted = newWish('workspace');
    await giveFolder(id);
    await goOn(id, isWanted);
  });
}

async function goOn(workspaceId: string, isWanted: () => boolean): Promise<void> {
  // What was being written when its folder went is saved there.
  if (await putDocumentAway()) await goToWorkspace(workspaceId, isWanted);
}

/** To whoever has just linked a folder that may be a lost one, brought back from a backup or moved to another disk. */
export async function offerFormer(added: Workspace): Promise<void> {
  const { rootPath } = await detailsOf(added.id);
  const lost = await findLost(desk.value.workspaces.all.filter(({ is_default }) => !is_default));
  const nameOf = (workspace: LostWorkspace) => folderName(workspace.rootPath);
  const former =
    lost.find((workspace) => workspace.rootPath === rootPath) ??
    lost
      .filter((workspace) => isNamedAfter(folderName(rootPath), nameOf(workspace)))
      // Of 张三 and 张三-二审 the longer name is closer to 张三-二审-backup.
      .sort((one, other) => nameOf(other).length - nameOf(one).length)[0];
  if (!former || desk.value.workspaces.active?.id !== added.id) return;
  const text = `这是“${former.name}”的文件夹吗？它原来在 ${former.rootPath}，对话都还在。`;
  askFirst(former.shared ? `${text}里面的文件会同步到云端。` : text, '是，接着用', async () => {
    const isWanted = newWish('workspace');
    await giveFolder(former.id, rootPath);
    await goOn(former.id, isWanted);
    const conversations = await openConversations(added);
    const isUsed = conversations.entries.value.length > 0 || (await hasText(conversations));
    if (desk.value.workspaces.active?.id === added.id) return;
    if (isUsed) notify(`您刚才写的问题留在另一个工作空间“${added.name}”里`);
    else await takeOffList(added);
  });
}
