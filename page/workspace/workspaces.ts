// The user's workspaces: folders with case files. One of them is active: the page shows it, and the agent works in it.
import type { PublicWorkspace as Workspace, WorkspaceCreation } from '#shared/workspaceRecords.ts';
import { askWorkspace, hollarvineDesktop } from '../host.ts';
import { refuseWhileRemoving } from '../removals.ts';

export type { Workspace };

export interface Workspaces {
  readonly all: readonly Workspace[];
  readonly active: Workspace | null;
  /** Why no workspace is active, as a text for the user. Empty if one is active. */
  readonly problem: string;
}

export async function readWorkspaces(): Promise<Workspaces> {
  const state = await askWorkspace('getBootstrapState');
  if (state.state === 'unavailable') return { all: [], active: null, problem: '本地工作空间打不开' };
  const all = await askWorkspace('listWorkspaces');
  const active = all.find(({ id }) => id === state.activeWorkspaceId) ?? null;
  return { all, active, problem: active ? '' : '找不到工作空间的文件夹，请另选一个' };
}

/** Reads the workspace from the host. Undefined if the user has no such workspace. */
export async function readWorkspace(workspaceId: string): Promise<Workspace | undefined> {
  const { all } = await readWorkspaces();
  return all.find(({ id }) => id === workspaceId);
}

export const folderName = (path: string) => path.split(/[/\\]/).findLast(Boolean) ?? '';

/** Lets the user choose a folder. Returns an empty string if he cancels. */
export async function pickFolder(): Promise<string> {
  const { path } = await askWorkspace('pickWorkspaceFolder');
  return path ?? '';
}

/** Adds the folder as a workspace, named after the folder. If that name is taken, the folder above is named, too. */
export async function addWorkspace(rootPath: string): Promise<WorkspaceCreation> {
  const taken = (await askWorkspace('listWorkspaces')).map(({ name }) => name);
  const folders = rootPath.split(/[/\\]/).filter(Boolean);
  const names = folders.map((_, index) => folders.slice(index).join('/')).reverse();
  const name = names.find((free) => !taken.includes(free)) ?? folderName(rootPath);
  return askWorkspace('createWorkspaceAt', { name, rootPath });
}

export const renameWorkspace = (workspaceId: string, name: string) =>
  askWorkspace('renameWorkspace', { workspaceId, name });

export const showWorkspaceFolder = (workspaceId: string) =>
  askWorkspace('openWorkspaceFolder', { workspaceId });

export const detailsOf = (workspaceId: string) => askWorkspace('getManagementDetails', { workspaceId });

export interface LostWorkspace extends Workspace {
  /** Where its folder was. */
  readonly rootPath: string;
}

/** Returns the workspaces whose folders are missing. */
export async function findLostWorkspaces(workspaces: readonly Workspace[]): Promise<LostWorkspace[]> {
  const lost: LostWorkspace[] = [];
  for (const workspace of workspaces) {
    const { directoryAvailable, status, rootPath } = await detailsOf(workspace.id);
    // The host can't open a degraded workspace, even if its folder has come back since the start.
    if (!directoryAvailable || status === 'degraded') lost.push({ ...workspace, rootPath });
  }
  return lost;
}

export const isFolderLost = async (workspace: Workspace) =>
  (await findLostWorkspaces([workspace])).length > 0;

/** Gives the workspace the folder at `rootPath`. Without a path, uses the folder at its old place, or creates it. */
export const assignFolder = (workspaceId: string, rootPath?: string) =>
  askWorkspace('reinitializeWorkspaceDirectory', { workspaceId, rootPath });

export const removeWorkspace = (workspaceId: string) => askWorkspace('deleteWorkspace', { workspaceId });

/** The last successful activation of a workspace, and all later requests. Any of these workspaces may be active now. */
let activationRequests: readonly { readonly workspaceId: string; readonly answer: Promise<unknown> }[] = [];

/** False as long as the active workspace is still the one that the host chose at the start. */
export const hasChosenWorkspace = () => activationRequests.length > 0;

/** True if another workspace may be active in the host by now. False for an empty id, which means no workspace. */
export const hasLeftWorkspace = (workspaceId: string) =>
  workspaceId !== '' && activationRequests.some((choice) => choice.workspaceId !== workspaceId);

/** Makes this the active workspace. That can take long, so the user may choose another one before it is done. */
export async function activateWorkspace(workspaceId: string): Promise<void> {
  refuseWhileRemoving(workspaceId);
  const activation = { workspaceId, answer: askWorkspace('setActiveWorkspace', { workspaceId }) };
  activationRequests = [...activationRequests, activation];
  try {
    await activation.answer;
    // The host now ignores the earlier requests, so remove them.
    if (activationRequests.includes(activation))
      activationRequests = activationRequests.slice(activationRequests.indexOf(activation));
  } catch (error) {
    activationRequests = activationRequests.filter((other) => other !== activation);
    throw error;
  }
}

/** Activates the next workspace, unless the user has already switched to another one. */
export async function activateInsteadOf({ id }: Workspace, next: Workspace): Promise<void> {
  await Promise.allSettled(activationRequests.map(({ answer }) => answer));
  if (!hasLeftWorkspace(id)) await activateWorkspace(next.id);
}

/** Until the signal is aborted, calls `onChange` when an entry of the folder changes. Ignores changes in subfolders. */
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
 * Calls `onChange` when an entry of the main folder changes, when the agent writes a file, and when the user returns to
 * the window: he may have changed files in subfolders.
 */
export function watchWorkspace(workspaceId: string, onChange: () => void, signal: AbortSignal): void {
  watchFolder(workspaceId, '', onChange, signal);
  addEventListener('focus', onChange, { signal });
  // The agent's files are reported at once. The event of `watchFolder` comes only after a pause in the changes.
  const stopListening = hollarvineDesktop.onDshFileWritten((written) => {
    if (written.workspaceId === workspaceId) onChange();
  });
  signal.addEventListener('abort', stopListening);
}
