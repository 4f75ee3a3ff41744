import { desk } from '../desk.ts';
import type { Workspace } from '../workspace/workspaces.ts';

/** Undefined for a workspace that the user keeps to this computer, by now. */
export function findShared(workspaceId: string): Workspace | undefined {
  return desk.value.workspaces.all.find(({ id, shared }) => id === workspaceId && shared);
}
