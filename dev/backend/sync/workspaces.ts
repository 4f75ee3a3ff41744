// Shared workspaces as the cloud knows them: which PC shares each workspace, and copies of the files.
import { createHash, randomUUID } from 'node:crypto';
import type { UserState } from '../userStates.ts';

export interface CloudFile {
  readonly id: string;
  readonly name: string;
  readonly size: number;
  readonly digest: string;
  readonly version: number;
  readonly updatedAt: string;
}

export interface CloudWorkspace {
  readonly id: string;
  readonly localId: string;
  name: string;
  status: string;
  /** The PC that shares the workspace. Empty after the workspace has been removed from this PC's list. */
  deviceId: string;
  /** False after the user has stopped the sharing on his PC. */
  isShared: boolean;
  /** True if the user has deleted the workspace on the web, and the PC doesn't know this yet. */
  isDeleted: boolean;
  files: CloudFile[];
}

export function workspacesOf(state: UserState): Record<string, CloudWorkspace> {
  return state.document('workspaces', (): Record<string, CloudWorkspace> => ({}));
}

export function findWorkspace(state: UserState, id: string): CloudWorkspace | undefined {
  const workspace = workspacesOf(state)[id];
  return workspace?.isDeleted ? undefined : workspace;
}

/**
 * Registers a workspace that a PC shares. Null if the user has deleted the workspace on the web, so that the PC learns
 * of the deletion. The next registration creates a new workspace.
 */
export function registerWorkspace(
  state: UserState,
  registration: Pick<CloudWorkspace, 'localId' | 'name' | 'status' | 'deviceId'>,
): CloudWorkspace | null {
  const all = workspacesOf(state);
  const known = Object.values(all).find(({ localId }) => localId === registration.localId);
  if (known?.isDeleted) {
    delete all[known.id];
    return null;
  }
  const { id, files } = known ?? { id: randomUUID(), files: [] };
  all[id] = { ...registration, id, files, isShared: true, isDeleted: false };
  return all[id];
}

export function deleteWorkspace(state: UserState, workspace: CloudWorkspace): void {
  for (const { id } of workspace.files) removeFile(state, workspace, id);
  workspace.isDeleted = true;
}

/** True if a PC accepts tasks for this workspace. */
export function canReceiveTasks({ deviceId, isShared }: CloudWorkspace): boolean {
  return deviceId !== '' && isShared;
}

/**
 * Saves a file. Replaces the file with this name, and the file with the id `replacedId`, which may have another name.
 */
export function putFile(
  state: UserState,
  workspace: CloudWorkspace,
  name: string,
  bytes: Uint8Array,
  replacedId = '',
): CloudFile {
  const sameNameFile = workspace.files.find((file) => file.name === name);
  const replacedFile = workspace.files.find(({ id }) => id === replacedId) ?? sameNameFile;
  if (sameNameFile && sameNameFile !== replacedFile) removeFile(state, workspace, sameNameFile.id);
  const file: CloudFile = {
    id: replacedFile?.id ?? `wf_${randomUUID().replaceAll('-', '')}`,
    name,
    size: bytes.length,
    digest: createHash('sha256').update(bytes).digest('hex'),
    version: (replacedFile?.version ?? 0) + 1,
    updatedAt: new Date().toISOString(),
  };
  state.files.set(file.id, bytes);
  workspace.files = [...workspace.files.filter((one) => one !== replacedFile), file];
  return file;
}

export function removeFile(state: UserState, workspace: CloudWorkspace, fileId: string): void {
  state.files.delete(fileId);
  workspace.files = workspace.files.filter(({ id }) => id !== fileId);
}
