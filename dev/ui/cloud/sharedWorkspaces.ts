// Which workspaces are shared with the user's cloud account, for everything that goes there.
import { desk } from '../desk.ts';
import { askWorkspace } from '../host.ts';
import { startRequest } from '../wishes.ts';
import type { Workspace } from '../workspace/workspaces.ts';

/** What the user has chosen last, of which the desk hears a moment later. */
const choiceByWorkspace = new Map<string, boolean>();

export function chooseSharing(workspaceId: string, shared: boolean): () => boolean {
  choiceByWorkspace.set(workspaceId, shared);
  return startRequest(`sharing of ${workspaceId}`);
}

/** Undefined for a workspace that the user keeps to this computer, by now. */
export function findSharedWorkspace(workspaceId: string): Workspace | undefined {
  return desk.value.workspaces.all.find(({ id, shared }) => id === workspaceId && shared);
}

export const setShared = (workspaceId: string, shared: boolean) =>
  askWorkspace('setWorkspaceShared', { workspaceId, shared });

/** Has the host tell the cloud once more of a shared workspace. Where that has failed, it doesn't try again by itself. */
export async function registerAgain(workspaceId: string): Promise<void> {
  if (choiceByWorkspace.get(workspaceId) !== false) await setShared(workspaceId, true);
}
