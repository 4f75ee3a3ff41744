// Lets the rest of the host use the local workspace, which registers its functions here when the application starts.
// Until then, the functions below return null or do nothing.
import { createSlot } from '../common/sharedSlot.ts';
import type { LinkedWorkspaceStore } from './linked-workspace-store.ts';

export interface LocalWorkspaceAccess {
  readonly store: LinkedWorkspaceStore;
  /** Identifies the signed-in user. Throws while nobody is signed in. */
  ownerScope(): string;
  activeWorkspaceId(): string | null;
}

export interface LocalWorkspaceEntryPoints {
  /** Null if the workspace store isn't open. */
  getDshLocalWorkspaceAccess(): LocalWorkspaceAccess | null;
  findChanges?(workspaceId: string): Promise<void>;
  notifyDshArtifactsWritten?(written: {
    readonly workspaceId: string;
    readonly names: readonly string[];
  }): void;
}

export type ApprovalGrantStore = Pick<
  LinkedWorkspaceStore,
  'hasWorkspaceApprovalGrant' | 'upsertWorkspaceApprovalGrant'
>;
export type ApprovalWorkspaceContext = Pick<LocalWorkspaceAccess, 'ownerScope' | 'activeWorkspaceId'>;

const entryPoints = createSlot<LocalWorkspaceEntryPoints>('last');
export const registerLocalWorkspaceEntryPoints = entryPoints.register;

const fileTextDeletion = createSlot<() => void>('last');
/** Registers what deletes the texts of files that are stored outside the workspace. */
export const registerFileTextDeletion = fileTextDeletion.register;
/** Call this before a file is deleted for good. Throws if the texts can't be deleted. */
export const deleteFileTexts = (): void => fileTextDeletion.get()?.();

/** Returns null if the workspace store isn't open. */
export function getLocalWorkspaceAccess(): LocalWorkspaceAccess | null {
  return entryPoints.get()?.getDshLocalWorkspaceAccess() ?? null;
}

/** Like `workspace.ownerScope()`, but returns null instead of throwing while nobody is signed in. */
export function ownerScopeOf(workspace: { ownerScope(): string | null } | null): string | null {
  try {
    return workspace?.ownerScope() || null;
  } catch {
    return null;
  }
}

/** Identifies the signed-in user. Null if nobody is signed in or the workspace store isn't open. */
export function currentOwnerScope(): string | null {
  return ownerScopeOf(getLocalWorkspaceAccess());
}

export async function createDefaultApprovalGrantStore(): Promise<ApprovalGrantStore | null> {
  const workspace = entryPoints.get();
  if (workspace === null) return null;
  const requireStore = () => {
    const access = workspace.getDshLocalWorkspaceAccess();
    if (access === null) throw new Error('workspace grant store unavailable');
    return access.store;
  };
  return {
    hasWorkspaceApprovalGrant: (input) => requireStore().hasWorkspaceApprovalGrant(input),
    upsertWorkspaceApprovalGrant: (input) => requireStore().upsertWorkspaceApprovalGrant(input),
  };
}

export async function createDefaultApprovalWorkspaceContext(): Promise<ApprovalWorkspaceContext | null> {
  const workspace = entryPoints.get();
  if (workspace === null) return null;
  return {
    ownerScope() {
      const access = workspace.getDshLocalWorkspaceAccess();
      if (access === null) throw new Error('workspace context unavailable');
      return access.ownerScope();
    },
    activeWorkspaceId: () => workspace.getDshLocalWorkspaceAccess()?.activeWorkspaceId() ?? null,
  };
}

/**
 * Updates the index after other programs have changed files in the workspace's folder. Never fails. If the scan takes
 * more than a few seconds, it continues in the background.
 */
export async function findChanges(workspaceId: string | null): Promise<void> {
  if (workspaceId !== null) await entryPoints.get()?.findChanges?.(workspaceId);
}

/** Tells the local workspace that the agent wrote a file. Never fails. */
export async function notifyLocalWorkspaceArtifactsWritten(written: {
  readonly workspaceId: string;
  readonly fileName: string;
}): Promise<void> {
  try {
    const { workspaceId, fileName } = written;
    entryPoints.get()?.notifyDshArtifactsWritten?.({ workspaceId, names: [fileName] });
  } catch {
    // The file has already been saved, so the caller must not get an error.
  }
}
