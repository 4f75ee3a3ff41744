// The workspaces whose folders aren't where they were: deleted, moved, on a disk that isn't connected, or brought back
// from a backup, which makes another folder of them. Their conversations can be reached once there is a folder again.
import { useEffect, useState } from 'preact/hooks';
import { desk, openWorkspace } from '../desk.ts';
import { closeDocument } from '../files/openDocument.ts';
import { Action } from '../frame/action.tsx';
import { activateWorkspace, detailsOf, makeFolderAnew, type Workspace } from './workspaces.ts';

const GO_ON_THERE = '对话都还在。那里没有文件夹时，新建一个空的。改了名的文件夹，请用上面的＋选它';

interface LostWorkspace extends Workspace {
  /** Where its folder was. */
  readonly rootPath: string;
}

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
      <ul>
        {lost.map((workspace) => (
          <li key={workspace.id}>
            “{workspace.name}”原来在 {workspace.rootPath}
            <Action title={GO_ON_THERE} run={() => goOnThere(workspace)}>
              在那里继续
            </Action>
          </li>
        ))}
      </ul>
    </details>
  );
}

async function findLost(workspaces: readonly Workspace[]): Promise<LostWorkspace[]> {
  const lost: LostWorkspace[] = [];
  for (const workspace of workspaces) {
    const { directoryAvailable, status, rootPath } = await detailsOf(workspace.id);
    // What the host has given up at its start it opens after the next one only, even where the folder is back.
    if (!directoryAvailable || status === 'degraded') lost.push({ ...workspace, rootPath });
  }
  return lost;
}

/** With the folder that lies there now, or an empty one. */
async function goOnThere(workspace: Workspace): Promise<void> {
  const { id } = workspace;
  const isStillLost = (await findLost([workspace])).length > 0;
  if (isStillLost) await makeFolderAnew(id);
  // What was being written when its folder went is saved there.
  if (!(await closeDocument())) return;
  await activateWorkspace(id);
  await openWorkspace();
}
