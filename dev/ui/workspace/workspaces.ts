// The user's workspaces: folders of case files, of which one is active. The agent works in that one, too.
import type {
  PublicWorkspace as Workspace,
  WorkspaceCreation,
} from '../../../src/services/dsh/workspaceRecords.ts';
import { refuseWhileRemoving } from '../goingAway.ts';
import { askWorkspace, hollarvineDesktop } from '../host.ts';

export type { Workspace };

export interface Workspaces {
  readonly all: readonly Workspace[];
  readonly active: Workspace | null;
  /** Why there are none, in words for the user. */
  readonly problem: string;
}

export async function readWorkspaces(): Promise<Workspaces> {
  const state = await askWorkspace('getBootstrapState');
  if (state.state === 'unavailable') return { all: [], active: null, problem: '本地工作空间打不开' };
  const all = await askWorkspace('listWorkspaces');
  const active = all.find(({ id }) => id === state.activeWorkspaceId) ?? null;
  return { all, active, problem: active ? '' : '找不到工作空间的文件夹，请另选一个' };
}

/** As the host has it now. Undefined where the user has no such workspace. */
export async function readWorkspace(workspaceId: string): Promise<Workspace | undefined> {
  const { all } = await readWorkspaces();
  return all.find(({ id }) => id === workspaceId);
}

export const folderName = (path: string) => path.split(/[/\\]/).findLast(Boolean) ?? '';

/** Empty when the user has chosen none. */
export async function pickFolder(): Promise<string> {
  const { path } = await askWorkspace('pickWorkspaceFolder');
  return path ?? '';
}

export const addWorkspace = (rootPath: string): Promise<WorkspaceCreation> =>
  askWorkspace('createWorkspaceAt', { name: folderName(rootPath), rootPath });

export const renameWorkspace = (workspaceId: string, name: string) =>
  askWorkspace('renameWorkspace', { workspaceId, name });

export const showWorkspaceFolder = (workspaceId: string) =>
  askWorkspace('openWorkspaceFolder', { workspaceId });

export const detailsOf = (workspaceId: string) => askWorkspace('getManagementDetails', { workspaceId });

export interface LostWorkspace extends Workspace {
  /** Where its folder was. */
  readonly rootPath: string;
}

/** Those whose folders aren't where they were. */
export async function findLostWorkspaces(workspaces: readonly Workspace[]): Promise<LostWorkspace[]> {
  const lost: LostWorkspace[] = [];
  for (const workspace of workspaces) {
    const { directoryAvailable, status, rootPath } = await detailsOf(workspace.id);
    // What the host has given up at its start it opens after the next one only, even where the folder is back.
    if (!directoryAvailable || status === 'degraded') lost.push({ ...workspace, rootPath });
  }
  return lost;
}

export const isFolderLost = async (workspace: Workspace) =>
  (await findLostWorkspaces([workspace])).length > 0;

/** For a workspace whose folder is lost: the one at that path, or else in its old place. Where none is, an empty one. */
export const assignFolder = (workspaceId: string, rootPath?: string) =>
  askWorkspace('reinitializeWorkspaceDirectory', { workspaceId, rootPath });

export const removeWorkspace = (workspaceId: string) => askWorkspace('deleteWorkspace', { workspaceId });

/** The last one that the host has opened, and those that it was told since: any of them may be open there. */
let activations: readonly { readonly workspaceId: string; readonly answer: Promise<unknown> }[] = [];

/** False as long as the host's own choice holds, which is that of a start. */
export const hasUserChosen = () => activations.length > 0;

/** Until the host is surely back in it. Never true for a place without a workspace, which has an empty id. */
export const hasLeftWorkspace = (workspaceId: string) =>
  workspaceId !== '' && activations.some((choice) => choice.workspaceId !== workspaceId);

/** The host may look long for a lost folder, and the user have chosen another one by then. */
export async function activateWorkspace(workspaceId: string): Promise<void> {
  refuseWhileRemoving(workspaceId);
  const activation = { workspaceId, answer: askWorkspace('setActiveWorkspace', { workspaceId }) };
  activations = [...activations, activation];
  try {
    await activation.answer;
    // It opens none of the earlier ones any more, however late it finds them.
    if (activations.includes(activation)) activations = activations.slice(activations.indexOf(activation));
  } catch (error) {
    activations = activations.filter((other) => other !== activation);
    throw error;
  }
}

/** Whoever has gone elsewhere stays there, unless the host refuses that. */
export async function activateInsteadOf({ id }: Workspace, next: Workspace): Promise<void> {
  await Promise.allSettled(activations.map(({ answer }) => answer));
  if (!hasLeftWorkspace(id)) await activateWorkspace(next.id);
}

/** Calls back when something in the folder has changed, until the signal ends it. Folders in it are watched apart. */
export function watchFolder(
  workspaceId: string,
  relativePath: string,
  onChange: () => void,
  signal: AbortSignal,
): void {
  const folder = { workspaceId, relativePath };
  askWorkspace('treeWatch', folder).catch(() => {});
  const stopListening = hollarvineDesktop.onLocalWorkspaceTreeChanged((news) => {
    if (news.workspaceId === workspaceId && news.relativePath === relativePath) onChange();
  });
  signal.addEventListener('abort', () => {
    stopListening();
    askWorkspace('treeUnwatch', folder).catch(() => {});
  });
}

/**
 * Also hears of what the agent writes, wherever in the workspace, and calls back for whoever returns from another
 * program: it may have saved in a folder below, or the disk was away meanwhile.
 */
export function watchWorkspace(workspaceId: string, onChange: () => void, signal: AbortSignal): void {
  watchFolder(workspaceId, '', onChange, signal);
  addEventListener('focus', onChange, { signal });
  // The folder's own news wait until it is quiet.
  const stopListening = hollarvineDesktop.onDshFileWritten((written) => {
    if (written.workspaceId === workspaceId) onChange();
  });
  signal.addEventListener('abort', stopListening);
}
