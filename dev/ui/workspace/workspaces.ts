// The user's workspaces: folders of case files, of which one is active. The agent works in that one, too.
import { askWorkspace, hollarvineDesktop } from '../host.ts';

/** What the page reads of the host's record. */
export interface Workspace {
  readonly id: string;
  readonly name: string;
  readonly status: 'available' | 'degraded';
  /** With the user's cloud account. */
  readonly shared: boolean;
  readonly conversation_workspace_id?: string;
}

export interface Workspaces {
  readonly all: readonly Workspace[];
  readonly active: Workspace | null;
  /** Why there are none, in words for the user. */
  readonly problem: string;
}

export async function readWorkspaces(): Promise<Workspaces> {
  const state = await askWorkspace<{ state: string; activeWorkspaceId: string | null }>('getBootstrapState');
  if (state.state === 'unavailable') return { all: [], active: null, problem: '本地工作空间打不开' };
  const all = await askWorkspace<Workspace[]>('listWorkspaces');
  const active = all.find(({ id }) => id === state.activeWorkspaceId) ?? null;
  return { all, active, problem: active ? '' : '找不到工作空间的文件夹，请另选一个' };
}

/** Lets the user choose a folder and makes it the active workspace. False when the user has chosen none. */
export async function addWorkspace(): Promise<boolean> {
  const { path } = await askWorkspace<{ path: string | null }>('pickWorkspaceFolder');
  if (!path) return false;
  const name = path.split(/[/\\]/).findLast(Boolean);
  const { workspace } = await askWorkspace<{ workspace: Workspace }>('createWorkspaceAt', {
    name,
    rootPath: path,
  });
  await activateWorkspace(workspace.id);
  return true;
}

export const activateWorkspace = (workspaceId: string) => askWorkspace('setActiveWorkspace', { workspaceId });

/** Calls back when something in the workspace's folder has changed, until the signal ends it. */
export function watchWorkspace(workspaceId: string, onChange: () => void, signal: AbortSignal): void {
  const place = { workspaceId, relativePath: '' };
  askWorkspace('treeWatch', place).catch(() => {});
  const noteChange = (changed: unknown) => {
    if ((changed as typeof place).workspaceId === workspaceId) onChange();
  };
  const listeners = [
    hollarvineDesktop.onLocalWorkspaceTreeChanged(noteChange),
    // The folder's own news wait until it is quiet.
    hollarvineDesktop.onDshFileWritten(noteChange),
  ];
  signal.addEventListener('abort', () => {
    for (const stopListening of listeners) stopListening();
    askWorkspace('treeUnwatch', place).catch(() => {});
  });
}
