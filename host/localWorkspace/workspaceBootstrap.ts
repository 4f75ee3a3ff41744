// Chooses the active workspace when a user signs in: the last active one or, if that can't be used, the user's default
// workspace, which is created if there is none.
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { isBlank } from '#shared/simpleValues.ts';
import type { BootstrapState, PublicWorkspace } from '#shared/workspaceRecords.ts';
import { errorText } from '../common/errorText.ts';
import type { LinkedWorkspaceStore } from './linked-workspace-store.ts';
import { createLocalId } from './local-agent-crypto.ts';
import { sanitizeErrorCode, storeError } from './store/errors.ts';
import { isMatch, WORKSPACE_ID_PATTERN } from './store/inputChecks.ts';
import type { OwnerRequest, WorkspaceRequest } from './store/records.ts';
import type { ActiveWorkspaceScope } from './store/workspaceRegistry.ts';

export const DEFAULT_WORKSPACE_NAME = '默认工作空间';

export interface WorkspaceBootstrapDeps {
  /** Null if the store isn't open. */
  getStore(): LinkedWorkspaceStore | null;
  getUserDataPath(): string;
  getDeviceId(): string;
  getEnvironment(): 'production' | 'development';
  /**
   * Checks whether a folder exists, without blocking the host. The store's own check blocks the host, for a long time
   * if a file server is down.
   */
  isFolderThere?(folder: string): Promise<boolean>;
  /** Returns the number of the last sign-in. */
  getSignInNumber?(): number;
}

export function emptyBootstrapState(state: 'pending' | 'unavailable', ownerScope: string): BootstrapState {
  return {
    state,
    ownerScope,
    activeWorkspaceId: null,
    activeWorkspaceIsDefault: false,
    degradedWorkspaceIds: [],
  };
}

export function createWorkspaceBootstrapService(deps: WorkspaceBootstrapDeps) {
  const runsByOwner = new Map<string, Promise<BootstrapState>>();
  const statesByOwner = new Map<string, BootstrapState>();
  /**
   * Each time the user chooses a workspace, the choice gets a number. Checking a choice may take long. If a later
   * choice is in effect by then, the earlier choice is ignored.
   */
  let lastChoiceNumber = 0;
  let appliedChoiceNumber = 0;

  const getBootstrapState = ({ ownerScope }: OwnerRequest): BootstrapState =>
    statesByOwner.get(ownerScope) ?? emptyBootstrapState('pending', ownerScope);

  const scopeOf = (ownerScope: string): ActiveWorkspaceScope => ({
    ownerScope,
    deviceId: deps.getDeviceId(),
    environment: deps.getEnvironment(),
  });

  async function decideActiveWorkspace(ownerScope: string): Promise<BootstrapState> {
    const store = deps.getStore();
    if (store === null) return emptyBootstrapState('unavailable', ownerScope);
    await followMovedUserData(store, ownerScope);
    const scope = scopeOf(ownerScope);
    const workspaceId = store.getLastActiveWorkspaceId(scope);
    const missingWorkspaceId = (await isFolderMissing(store, { ownerScope, workspaceId }))
      ? workspaceId
      : null;
    const { workspace, degradedIds } = chooseWorkspace(store, scope, missingWorkspaceId);
    const isAvailable = workspace?.status === 'available';
    if (isAvailable && store.isWorkspaceRootAvailable({ ownerScope, workspaceId: workspace.id })) {
      saveActiveWorkspace(store, scope, workspace.id);
    }
    return {
      state: 'ready',
      ownerScope,
      activeWorkspaceId: isAvailable ? workspace.id : null,
      activeWorkspaceIsDefault: workspace?.is_default ?? false,
      degradedWorkspaceIds: degradedIds,
    };
  }

  /**
   * If the user data folder was moved or renamed, the default workspace has moved with it: records its new path. If the
   * new folder is empty although files are indexed, keeps the old path, because the next scan would clear the index.
   */
  async function followMovedUserData(store: LinkedWorkspaceStore, ownerScope: string): Promise<void> {
    try {
      const workspace = store.findDefaultWorkspace({ ownerScope });
      if (workspace === null) return;
      const request = { ownerScope, workspaceId: workspace.id };
      const rootPath = defaultWorkspacePath(workspace.id);
      // Don't read this folder synchronously: it may be a link to a file server that is down.
      const isEmpty = (await readdir(rootPath)).length === 0;
      if (isEmpty && store.countWorkspaceFiles(request) > 0) return;
      if ((await isFolderMissing(store, request)) || !store.isWorkspaceRootAvailable(request))
        store.restoreManagedWorkspaceRoot({ ...request, rootPath });
    } catch {
      // For example, the folder is missing or the disk is full. The user can still work if another workspace is the
      // active one.
    }
  }

  const defaultWorkspacePath = (workspaceId: string) =>
    path.join(deps.getUserDataPath(), 'workspaces', workspaceId);

  /**
   * Remembers the workspace for the next start. Doesn't throw: even on a full disk, the user can still read his files.
   */
  function saveActiveWorkspace(
    store: LinkedWorkspaceStore,
    scope: ActiveWorkspaceScope,
    workspaceId: string,
  ): void {
    try {
      store.setLastActiveWorkspaceId({ ...scope, workspaceId });
    } catch (error) {
      console.warn(`[workspace-bootstrap] active workspace not remembered: ${errorText(error)}`);
    }
  }

  async function isFolderMissing(store: LinkedWorkspaceStore, request: WorkspaceRequest): Promise<boolean> {
    if (!isMatch(request.workspaceId, WORKSPACE_ID_PATTERN) || !store.findWorkspaceById(request))
      return false;
    const isThere = await deps.isFolderThere?.(store.resolveWorkspaceRecordedRoot(request));
    return isThere === false;
  }

  /**
   * Returns the last active workspace or, if that can't be used, the default workspace. Reads the id of the last active
   * workspace again, because the user may have chosen another workspace during the folder check.
   */
  function chooseWorkspace(
    store: LinkedWorkspaceStore,
    scope: ActiveWorkspaceScope,
    missingWorkspaceId: string | null,
  ): { readonly workspace: PublicWorkspace | null; readonly degradedIds: string[] } {
    const { ownerScope } = scope;
    const lastActiveWorkspaceId = store.getLastActiveWorkspaceId(scope);
    const lastActive =
      lastActiveWorkspaceId === missingWorkspaceId
        ? null
        : resolveLastActiveCandidate(store, { ownerScope, lastActiveWorkspaceId });
    if (lastActive) return { workspace: lastActive, degradedIds: [] };
    const defaultWorkspace =
      store.findDefaultWorkspace({ ownerScope }) ?? createDefaultWorkspace(store, ownerScope);
    const { workspace, degraded } = resolveDefaultWorkspaceHealth(store, { ownerScope, defaultWorkspace });
    return { workspace, degradedIds: degraded ? [defaultWorkspace.id] : [] };
  }

  function createDefaultWorkspace(store: LinkedWorkspaceStore, ownerScope: string): PublicWorkspace {
    const workspaceId = createLocalId('lws');
    return store.createLocalWorkspace({
      ownerScope,
      workspaceId,
      name: DEFAULT_WORKSPACE_NAME,
      rootPath: defaultWorkspacePath(workspaceId),
      type: 'managed-local',
      source: 'system',
      isDefault: true,
    }).workspace;
  }

  /** If this fails, `getBootstrapState` still returns the result of the previous run. */
  async function runBootstrap(ownerScope: string): Promise<BootstrapState> {
    try {
      const state = await decideActiveWorkspace(ownerScope);
      statesByOwner.set(ownerScope, state);
      return state;
    } catch (error) {
      console.error(`[workspace-bootstrap] failed: ${sanitizeErrorCode(error, 'BOOTSTRAP_FAILED')}`);
      return emptyBootstrapState('unavailable', ownerScope);
    }
  }

  return {
    /** Chooses the active workspace. Never fails. Simultaneous calls for the same user share one run. */
    async ensureBootstrapped({ ownerScope }: OwnerRequest): Promise<BootstrapState> {
      if (ownerScope === '') return emptyBootstrapState('unavailable', '');
      const pending = runsByOwner.get(ownerScope);
      if (pending) return pending;
      const started = runBootstrap(ownerScope);
      runsByOwner.set(ownerScope, started);
      const state = await started;
      runsByOwner.delete(ownerScope);
      return state;
    },

    /** Returns the state that `ensureBootstrapped` or `setActiveWorkspace` has stored last. */
    getBootstrapState,

    async setActiveWorkspace({
      ownerScope,
      workspaceId,
    }: OwnerRequest & { readonly workspaceId: string }): Promise<true> {
      if (isBlank(ownerScope)) throw new Error('desktop customer identity unavailable');
      const store = deps.getStore();
      if (store === null) throw new Error('local workspace store unavailable');
      lastChoiceNumber += 1;
      const choiceNumber = lastChoiceNumber;
      const signIn = deps.getSignInNumber?.();
      const wasFolderMissing = await isFolderMissing(store, { ownerScope, workspaceId });
      // The choice no longer counts after a new sign-in, which chooses the active workspace itself.
      if (deps.getSignInNumber?.() !== signIn) throw new Error('desktop customer identity unavailable');
      if (wasFolderMissing) throw storeError('WORKSPACE_NOT_ACTIVE_CANDIDATE');
      if (choiceNumber < appliedChoiceNumber) return true;
      const workspace = resolveLastActiveCandidate(store, { ownerScope, lastActiveWorkspaceId: workspaceId });
      if (workspace === null) throw storeError('WORKSPACE_NOT_ACTIVE_CANDIDATE');
      store.setLastActiveWorkspaceId({ ...scopeOf(ownerScope), workspaceId });
      appliedChoiceNumber = choiceNumber;
      statesByOwner.set(ownerScope, {
        ...getBootstrapState({ ownerScope }),
        state: 'ready',
        activeWorkspaceId: workspace.id,
        activeWorkspaceIsDefault: workspace.is_default,
      });
      return true;
    },
  };
}

/** Returns the workspace, or null if it can't be the active one, for example because its folder is missing. */
export function resolveLastActiveCandidate(
  store: LinkedWorkspaceStore,
  { ownerScope, lastActiveWorkspaceId }: OwnerRequest & { readonly lastActiveWorkspaceId: string },
): PublicWorkspace | null {
  if (!isMatch(lastActiveWorkspaceId, WORKSPACE_ID_PATTERN)) return null;
  const request = { ownerScope, workspaceId: lastActiveWorkspaceId };
  const workspace = store.findWorkspaceById(request);
  return workspace?.status === 'available' && store.isWorkspaceRootAvailable(request) ? workspace : null;
}

/**
 * Makes sure that the default workspace can be used. If its folder is missing, creates a new one, but only if no files
 * were indexed. Otherwise, `degraded` is true and the user decides, because he may be able to bring the folder back.
 */
export function resolveDefaultWorkspaceHealth(
  store: LinkedWorkspaceStore,
  { ownerScope, defaultWorkspace }: OwnerRequest & { readonly defaultWorkspace: PublicWorkspace },
): { readonly workspace: PublicWorkspace | null; readonly degraded: boolean } {
  const createHealthyResult = (workspace: PublicWorkspace) => ({ workspace, degraded: false });
  if (defaultWorkspace.type !== 'managed-local' || !defaultWorkspace.is_default)
    return createHealthyResult(defaultWorkspace);
  const request = { ownerScope, workspaceId: defaultWorkspace.id };
  if (store.isWorkspaceRootAvailable(request)) {
    if (defaultWorkspace.status === 'degraded') store.markWorkspaceAvailable(request);
    return createHealthyResult({ ...defaultWorkspace, status: 'available' });
  }
  if (store.countWorkspaceFiles(request) === 0)
    return createHealthyResult(store.restoreManagedWorkspaceRoot(request));
  store.markWorkspaceDegraded(request);
  return { workspace: null, degraded: true };
}
