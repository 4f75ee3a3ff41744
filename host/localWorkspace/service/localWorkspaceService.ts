// Opens the stores of the local workspaces when the application starts, and starts their synchronisation. Keeps track
// of which user is signed in.
import { isBlank, toText } from '#shared/simpleValues.ts';
import type { WorkspacePushPayload } from '#shared/workspaceRequests.ts';
import { type Clock, pause, withTimeLimit } from '../../common/clock.ts';
import { errorText } from '../../common/errorText.ts';
import type { MainWindowSource, Shell } from '../../common/platform.ts';
import type { ResourceCacheStore } from '../../resourceCacheStore.ts';
import type { LocalWorkspaceAccess } from '../access.ts';
import { notifyArtifactsWritten } from '../artifacts-written-notify.ts';
import type { FindWorkspace } from '../cloudSync/syncLoop.ts';
import type { FileRelease } from '../device-agent.ts';
import type { LinkedWorkspaceStore } from '../linked-workspace-store.ts';
import { storeError } from '../store/errors.ts';
import { isMatch, WORKSPACE_ID_PATTERN } from '../store/inputChecks.ts';
import type { WorkspaceRequest } from '../store/records.ts';
import { createWorkspaceBootstrapService } from '../workspaceBootstrap.ts';
import { requireCustomerId } from './customerId.ts';
import { createDesktop } from './desktop.ts';
import { createFolderCheck } from './folderCheck.ts';
import { shareScans } from './sharedScans.ts';
import { localAgentDir, openResourceCache, openWorkspaceStore } from './stores.ts';
import { SYNC_PARTS, type SyncParts, startSync, stopSync } from './sync.ts';

/** When the application quits, it waits at most this long for the cloud to end this PC's device session. */
const MAX_REVOCATION_WAIT_MS = 1500;
/** How long a question waits for the scan that finds changed files. */
const MAX_SCAN_WAIT_MS = 3000;
/** When the application quits, it waits this long for the page, which may still be saving what the user was writing. */
const LAST_WRITES_WAIT_MS = 300;
/** After that, it waits at most this long for large files that are being saved. Unfinished writes are then undone. */
const MAX_WRITE_WAIT_MS = 5000;

export interface LocalWorkspaceDeps {
  readonly shell: Pick<Shell, 'app' | 'dialog' | 'ipcMain' | 'safeStorage' | 'shell'>;
  readonly clock: Clock;
  readonly runtimeHost: ResettableRuntime;
  readonly fileRelease: FileRelease;
  readonly syncParts?: SyncParts;
}

/** Makes the agent forget a user's data when the user changes. */
export interface ResettableRuntime {
  invalidateGrayscalePolicyCache(): void;
  invalidateDshPcEffectiveConfigForIdentityChange(nextCustomerId?: string): void;
  /** Resolves when the previous user's session has ended. */
  endDshSession(nextToken?: string): Promise<unknown>;
}

export type LocalWorkspaceService = ReturnType<typeof createLocalWorkspaceService>;

export function createLocalWorkspaceService(deps: LocalWorkspaceDeps, mainWindow: MainWindowSource) {
  const { shell, clock, runtimeHost, syncParts = SYNC_PARTS } = deps;
  const userDataDir = shell.app.getPath('userData');
  const keyProtector = shell.safeStorage;
  const desktop = createDesktop(shell, mainWindow);
  /** Empty while nobody is signed in. */
  let currentOwnerScope = '';
  let signInCount = 0;
  /** Settles when the signed-in user's active workspace has been chosen. */
  let workspaceChoice: Promise<unknown> | undefined;
  const isFolderThere = createFolderCheck();

  const storeContext = { userDataDir, keyProtector, clock };
  const { store, failure: storeInitFailure } = openWorkspaceStore(storeContext);
  const resourceCache = openResourceCache(storeContext);
  const sync = startSync(syncParts, {
    storeOptions: { baseDir: localAgentDir(userDataDir), keyProtector },
    workspaceStore: store,
    findWorkspace,
    desktop,
    fileRelease: deps.fileRelease,
    isFolderThere,
    broadcastArtifactsWritten,
    now: clock.now,
  });
  const bootstrap =
    store &&
    createWorkspaceBootstrapService({
      getStore: () => store,
      getUserDataPath: () => userDataDir,
      getDeviceId: () => sync.deviceAgent?.ensureDeviceId() || 'desktop-unassigned',
      getEnvironment: () => (shell.app.isPackaged ? 'production' : 'development'),
      isFolderThere,
      getSignInNumber: () => signInCount,
    });

  function requireStore(): LinkedWorkspaceStore {
    if (!store) throw new Error('local workspace store unavailable');
    return store;
  }

  function requireResourceCache(): ResourceCacheStore {
    if (!resourceCache) throw new Error('resource cache unavailable');
    return resourceCache;
  }

  function requireOwnerScope(): string {
    if (currentOwnerScope === '') throw new Error('desktop customer identity unavailable');
    return currentOwnerScope;
  }

  /** Throws if the workspace's folder can't be reached. Unlike the store's own check, this doesn't block the host. */
  async function assertFolderAvailable(request: WorkspaceRequest): Promise<void> {
    const isThere = await isFolderThere(requireStore().resolveWorkspaceRecordedRoot(request));
    if (!isThere) throw storeError('WORKSPACE_UNAVAILABLE');
  }

  /** Scans all files of a workspace. The scan ends when its user signs out, but not when he opens another workspace. */
  const scan = shareScans(async ({ ownerScope, workspaceId }, interruption) => {
    const request = { ownerScope, workspaceId, limit: Number.POSITIVE_INFINITY };
    const assertSameUser = () => {
      if (requireOwnerScope() !== ownerScope) throw new Error('USER_CHANGED');
    };
    await assertFolderAvailable(request);
    assertSameUser();
    return requireStore().scanWorkspaceInSlices(request, assertSameUser, interruption);
  });

  function broadcastArtifactsWritten(payload: WorkspacePushPayload<'onArtifactsWritten'>): void {
    desktop.announce('onArtifactsWritten', payload, '[local-workspace] artifacts-written');
  }

  /**
   * Returns null only if the user has no workspace with this id: the outbox then gives up the turns of this workspace.
   */
  function findWorkspace(request: Parameters<FindWorkspace>[0]): ReturnType<FindWorkspace> {
    const workspaceStore = requireStore();
    return isMatch(request.workspaceId, WORKSPACE_ID_PATTERN)
      ? workspaceStore.findWorkspaceById(request)
      : null;
  }

  /**
   * Signs in with the page's backend token, or signs out if the token is empty. If the token is invalid, throws and
   * changes nothing. Resolves when the active workspace is known, because the page asks for it next.
   */
  async function setCurrentIdentity(token: unknown): Promise<true> {
    const tokenText = toText(token);
    if (isBlank(tokenText)) signOut();
    else signIn(tokenText);
    await workspaceChoice;
    return true;
  }

  function signOut(): void {
    resetRuntime();
    store?.stopWrites();
    sync.deviceAgent?.stop();
    sync.outboxSender?.clearIdentity();
    sync.inboxPuller?.clearIdentity();
    if (currentOwnerScope !== '') {
      try {
        resourceCache?.clearScope({ ownerScope: currentOwnerScope });
      } catch {}
    }
    currentOwnerScope = '';
    workspaceChoice = undefined;
  }

  function signIn(token: string): void {
    const customerId = requireCustomerId(token);
    const ownerScope = `vokt-customer:${customerId}`;
    const isCaseStillOpen = ownerScope === currentOwnerScope && hasOpenCase();
    if (ownerScope !== currentOwnerScope) {
      signInCount += 1;
      store?.stopWrites();
      resetRuntime({ token, customerId });
    }
    currentOwnerScope = ownerScope;
    for (const component of [sync.deviceAgent, sync.outboxSender, sync.inboxPuller]) {
      component?.setIdentity({ token, ownerScope });
    }
    // If the user only gets a new token, his open case stays open, even if its folder is missing for a moment. The
    // agent must not continue in another case.
    if (!isCaseStillOpen) workspaceChoice = bootstrap?.ensureBootstrapped({ ownerScope });
  }

  /** A case that the user has removed from the list no longer counts as open. */
  function hasOpenCase(): boolean {
    const workspaceId = activeWorkspaceId();
    return workspaceId !== null && findWorkspace({ ownerScope: currentOwnerScope, workspaceId }) !== null;
  }

  /** Makes the agent forget the previous user, so that the next user gets none of his data. */
  function resetRuntime(nextUser?: { readonly token: string; readonly customerId: string }): void {
    runtimeHost.invalidateGrayscalePolicyCache();
    runtimeHost.invalidateDshPcEffectiveConfigForIdentityChange(nextUser?.customerId);
    runtimeHost.endDshSession(nextUser?.token).catch((error) => {
      console.warn(`[local-workspace] the agent's session did not end cleanly: ${errorText(error)}`);
    });
  }

  function activeWorkspaceId(): string | null {
    if (currentOwnerScope === '') return null;
    return bootstrap?.getBootstrapState({ ownerScope: currentOwnerScope }).activeWorkspaceId ?? null;
  }

  return {
    clock,
    desktop,
    sync,
    bootstrap,
    storeInitFailure,
    isStoreReady: store !== null,
    tempDir: () => shell.app.getPath('temp'),
    isFolderThere,
    assertFolderAvailable,
    scan,
    /** Empty while nobody is signed in. */
    currentOwnerScope: () => currentOwnerScope,
    /**
     * The number of the current sign-in, or null after a sign-out. Work that starts before the first sign-in already
     * gets that sign-in's number.
     */
    currentSignIn: () => (currentOwnerScope === '' && signInCount > 0 ? null : Math.max(signInCount, 1)),
    requireOwnerScope,
    requireStore,
    requireResourceCache,
    setCurrentIdentity,

    /**
     * The returned object always refers to the user who is signed in now, so callers may keep it. Null if the store
     * couldn't be opened.
     */
    access: (): LocalWorkspaceAccess | null =>
      store && { store, ownerScope: requireOwnerScope, activeWorkspaceId },

    /** Scans the workspace, and waits at most `maxWaitMs` for the end. Never fails. */
    async findChanges(workspaceId: string, maxWaitMs = MAX_SCAN_WAIT_MS): Promise<void> {
      const scanning = scan({ ownerScope: currentOwnerScope, workspaceId });
      const createTimeoutError = () => new Error('scan goes on');
      await withTimeLimit(scanning, maxWaitMs, createTimeoutError, clock).catch(() => {});
    },

    /** Tells the page which files the agent has written, if the workspace is shared. Never throws. */
    notifyArtifactsWritten({ workspaceId, names }: { workspaceId: string; names: readonly string[] }): void {
      if (!store || currentOwnerScope === '') return;
      const wasSent = notifyArtifactsWritten({
        findWorkspaceById: store.findWorkspaceById,
        ownerScope: currentOwnerScope,
        workspaceId,
        names,
        broadcast: broadcastArtifactsWritten,
      });
      if (!wasSent) {
        console.info(
          '[local-workspace] dsh artifacts-written skipped (store unavailable, not found, or not shared)',
        );
      }
    },

    /** Stops the synchronisation when the application quits, and waits for files that are being saved. */
    async shutdown(): Promise<void> {
      sync.deviceAgent?.stop();
      const revocation = sync.deviceAgent?.pendingRevoke;
      stopSync(sync);
      const lastWrites = pause(LAST_WRITES_WAIT_MS, clock);
      const createTimeoutError = () => new Error('the device session is still being revoked');
      if (revocation)
        await withTimeLimit(revocation, MAX_REVOCATION_WAIT_MS, createTimeoutError, clock).catch(() => {});
      await lastWrites;
      await store?.finishWrites(MAX_WRITE_WAIT_MS, clock);
    },
  };
}
