// Finds out which workspaces are shared with the user's cloud account, and changes this.
import { desk } from '../desk.ts';
import { askWorkspace } from '../host.ts';
import { startRequest } from '../wishes.ts';
import type { Workspace } from '../workspace/workspaces.ts';

/** Whether the user wants to share a workspace, by workspace id. The desk gets his choice a moment later. */
const choiceByWorkspace = new Map<string, boolean>();

/** Remembers the user's choice. The returned function returns false after he has changed his mind. */
export function chooseSharing(workspaceId: string, shared: boolean): () => boolean {
  choiceByWorkspace.set(workspaceId, shared);
  return startRequest(`sharing of ${workspaceId}`);
}

/** Returns the workspace if it is shared, otherwise undefined. */
export function findSharedWorkspace(workspaceId: string): Workspace | undefined {
  return desk.value.workspaces.all.find(({ id, shared }) => id === workspaceId && shared);
}

export const setShared = (workspaceId: string, shared: boolean) =>
  askWorkspace('setWorkspaceShared', { workspaceId, shared });

/** Makes the host register a shared workspace in the cloud again. After a failure, it may not do this by itself. */
export async function registerAgain(workspaceId: string): Promise<void> {
  if (choiceByWorkspace.get(workspaceId) !== false) await setShared(workspaceId, true);
}
