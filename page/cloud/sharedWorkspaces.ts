// Reads and changes which workspaces are shared with the user's cloud account.
import { desk } from '../activeWorkspace.ts';
import { markLatestRequest } from '../common/latestRequest.ts';
import { askWorkspace } from '../host.ts';
import type { Workspace } from '../workspace/workspaces.ts';

/** The user's latest choice, by workspace id: true means shared. The list of workspaces is updated a moment later. */
const choiceByWorkspace = new Map<string, boolean>();

/** Remembers the user's choice. The returned function returns false after he has changed his mind. */
export function recordSharingChoice(workspaceId: string, shared: boolean): () => boolean {
  choiceByWorkspace.set(workspaceId, shared);
  return markLatestRequest(`sharing of ${workspaceId}`);
}

export function findSharedWorkspace(workspaceId: string): Workspace | undefined {
  return desk.value.workspaces.all.find(({ id, shared }) => id === workspaceId && shared);
}

export const setShared = (workspaceId: string, shared: boolean) =>
  askWorkspace('setWorkspaceShared', { workspaceId, shared });

/** Makes the host register the workspace in the cloud again: after a failure, the host may not retry by itself. */
export async function registerAgain(workspaceId: string): Promise<void> {
  if (choiceByWorkspace.get(workspaceId) !== false) await setShared(workspaceId, true);
}
