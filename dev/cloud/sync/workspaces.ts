// The cloud's side of shared workspaces: which PC hosts each, and copies of their files.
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
  /** Empty once the PC no longer hosts it. */
  deviceId: string;
  /** Until the PC's user ends its sharing. */
  isShared: boolean;
  isDeleted: boolean;
  files: CloudFile[];
}

export function workspacesOf(state: UserState): Record<string, CloudWorkspace> {
  return state.document('workspaces', (): Record<string, CloudWorkspace> => ({}));
}

/** The same as a page makes up for a workspace that it binds by itself: the digits of its own id. */
export function cloudIdOf(localWorkspaceId: string): string {
  const digits = localWorkspaceId.replace(/^lws_/, '');
  return [8, 12, 16, 20].reduceRight((id, place) => `${id.slice(0, place)}-${id.slice(place)}`, digits);
}

/** The workspace of this id, made with the first file where no PC has registered it yet. */
export function workspaceOf(state: UserState, id: string): CloudWorkspace {
  const all = workspacesOf(state);
  all[id] ??= {
    id,
    localId: '',
    name: '工作空间',
    status: 'available',
    deviceId: '',
    isShared: false,
    isDeleted: false,
    files: [],
  };
  return all[id];
}

/** Whether a PC takes instructions for it. */
export function isHosted({ deviceId, isShared }: CloudWorkspace): boolean {
  return deviceId !== '' && isShared;
}

/** Takes the place of a file of that name, and of the one that it replaces under another. */
export function putFile(
  state: UserState,
  workspace: CloudWorkspace,
  name: string,
  bytes: Uint8Array,
  replacedId = '',
): CloudFile {
  const namesake = workspace.files.find((file) => file.name === name);
  const former = workspace.files.find(({ id }) => id === replacedId) ?? namesake;
  if (namesake && namesake !== former) removeFile(state, workspace, namesake.id);
  const file: CloudFile = {
    id: former?.id ?? `wf_${randomUUID().replaceAll('-', '')}`,
    name,
    size: bytes.length,
    digest: createHash('sha256').update(bytes).digest('hex'),
    version: (former?.version ?? 0) + 1,
    updatedAt: new Date().toISOString(),
  };
  state.files.set(file.id, bytes);
  workspace.files = [...workspace.files.filter((one) => one !== former), file];
  return file;
}

export function removeFile(state: UserState, workspace: CloudWorkspace, fileId: string): void {
  state.files.delete(fileId);
  workspace.files = workspace.files.filter(({ id }) => id !== fileId);
}
