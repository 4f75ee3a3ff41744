// The one owner of everything that is stored locally for workspaces, and of the identity under which it is read and
// written. Which stores there are is settled once, at start-up; who is signed in follows the page's backend token.
import { isBlank, toText } from '../../../src/services/dsh/text.ts';
import type { WorkspacePushPayload } from '../../../src/services/dsh/workspaceRequests.ts';
import { type Clock, pause, withTimeLimit } from '../../common/clock.ts';
import { errorText } from '../../common/errorText.ts';
import type { MainWindowSource, Shell } from '../../common/platform.ts';
import type { ResourceCacheStore } from '../../resourceCacheStore.ts';
import type { LocalWorkspaceAccess } from '../access.ts';
import { notifyArtifactsWritten } from '../artifacts-written-notify.ts';
import type { FindWorkspace } from '../cloud-sync/sync-loop.ts';
import type { FileRelease } from '../device-agent.ts';
import type { LinkedWorkspaceStore } from '../linked-workspace-store.ts';
import { storeError } from '../store/errors.ts';
import { isMatch, WORKSPACE_ID_PATTERN } from '../store/input.ts';
import type { WorkspaceRequest } from '../store/records.ts';
import { createWorkspaceBootstrapService } from '../workspaceBootstrap.ts';
import { requireCustomerId } from './customerId.ts';
import { createDesktop } from './desktop.ts';
import { createFolderCheck } from './folderLooks.ts';
import { shareScans } from './sharedScans.ts';
import { localAgentDir, openResourceCache, openWorkspaceStore } from './stores.ts';
import { startSync, stopSync } from './sync.ts';
import type { SyncParts } from './syncParts.ts';

/** The process may end before the cloud has answered that this PC is signed off. */
const MAX_REVOCATION_WAIT_MS = 1500;
/** How long a question waits for the scan that finds changed files. */
const MAX_SCAN_WAIT_MS = 3000;
/** The window has just gone, and its page still hands over what was being written in it. */
const LAST_WRITES_WAIT_MS = 300;

export interface LocalWorkspaceDeps {
  readonly shell: Pick<Shell, 'app' | 'dialog' | 'ipcMain' | 'safeStorage' | 'shell'>;
  readonly clock: Clock;
  readonly runtimeHost: UserRuntime;
  readonly fileRelease: FileRelease;
  readonly syncParts?: Partial<SyncParts>;
}

/** What the agent's side holds for the signed-in user, and gives up when that changes. */
export interface UserRuntime {
  invalidateGrayscalePolicyCache(): void;
  invalidateDshPcEffectiveConfigForIdentityChange(nextCustomerId?: string): void;
  /** Resolves once the former user's session has ended. */
  endDshSession(nextToken?: string): Promise<unknown>;
}

export type LocalWorkspaceService = ReturnType<typeof createLocalWorkspaceService>;

export function createLocalWorkspaceService(deps: LocalWorkspaceDeps, mainWindow: MainWindowSource) {
  const { shell, clock, runtimeHost } = deps;
  const userDataDir = shell.app.getPath('userData');
  const keyProtector = shell.safeStorage;
  const desktop = createDesktop(shell, mainWindow);
  /** Empty while nobody is signed in. */
  let currentOwnerScope = '';
  let signInCount = 0;
  /** Settles once it is known which workspace is active for whoever is signed in. */
  let workspaceChosen: Promise<unknown> | undefined;
  const isFolderThere = createFolderCheck();

  const storeContext = { userDataDir, keyProtector, clock };
  const { store, failure: storeInitFailure } = openWorkspaceStore(storeContext);
  const resourceCache = openResourceCache(storeContext);
  const sync = startSync(deps.syncParts ?? {}, {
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
      getSignIn: () => signInCount,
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

  /** The page looks anew at every return to it. The store itself would hold up the host until it misses the folder. */
  async function assertFolderAvailable(request: WorkspaceRequest): Promise<void> {
    const isThere = await isFolderThere(requireStore().resolveWorkspaceRecordedRoot(request));
    if (!isThere) throw storeError('WORKSPACE_UNAVAILABLE');
  }

  /** Scans all files of a workspace. The scan ends when its user signs out, but not when he opens another workspace. */
  const scan = shareScans(async ({ ownerScope, workspaceId }, interruption) => {
    const request = { ownerScope, workspaceId, limit: Number.POSITIVE_INFINITY };
    const assertSignedIn = () => {
      if (requireOwnerScope() !== ownerScope) throw new Error('USER_CHANGED');
    };
    await assertFolderAvailable(request);
    assertSignedIn();
    return requireStore().scanWorkspaceInSlices(request, assertSignedIn, interruption);
  });

  function broadcastArtifactsWritten(payload: WorkspacePushPayload<'onArtifactsWritten'>): void {
    desktop.announce('onArtifactsWritten', payload, '[local-workspace] artifacts-written');
  }

  /** The sync loops drop the work that they keep for a workspace when they read null. */
  function findWorkspace(request: Parameters<FindWorkspace>[0]): ReturnType<FindWorkspace> {
    const workspaceStore = requireStore();
    return isMatch(request.workspaceId, WORKSPACE_ID_PATTERN)
      ? workspaceStore.findWorkspaceById(request)
      : null;
  }

  /**
   * Signs in with a backend token of the page, or out with an empty one. A refused token changes nothing. The page reads
   * next which workspace is active, so it hears only when that is known.
   */
  async function setCurrentIdentity(token: unknown): Promise<true> {
    const tokenText = toText(token);
    if (isBlank(tokenText)) signOut();
    else signIn(tokenText);
    await workspaceChosen;
    return true;
  }

  function signOut(): void {
    resetRuntime();
    sync.deviceAgent?.stop();
    sync.outboxSender?.clearIdentity();
    sync.inboxPuller?.clearIdentity();
    if (currentOwnerScope !== '') {
      try {
        resourceCache?.clearScope({ ownerScope: currentOwnerScope });
      } catch {}
    }
    currentOwnerScope = '';
    workspaceChosen = undefined;
  }

  function signIn(token: string): void {
    const customerId = requireCustomerId(token);
    const ownerScope = `vokt-customer:${customerId}`;
    const isCaseStillOpen = ownerScope === currentOwnerScope && hasOpenCase();
    if (ownerScope !== currentOwnerScope) {
      signInCount += 1;
      resetRuntime({ token, customerId });
    }
    currentOwnerScope = ownerScope;
    for (const component of [sync.deviceAgent, sync.outboxSender, sync.inboxPuller]) {
      component?.setIdentity({ token, ownerScope });
    }
    // The folder of an open case may be away for a moment, and the agent must not go on in another case.
    if (!isCaseStillOpen) workspaceChosen = bootstrap?.ensureBootstrapped({ ownerScope });
  }

  /** One that was taken off the list is no longer open. */
  function hasOpenCase(): boolean {
    const workspaceId = activeWorkspaceId();
    return workspaceId !== null && findWorkspace({ ownerScope: currentOwnerScope, workspaceId }) !== null;
  }

  /** Nothing that the agent's runtime got for one user may serve the next one. */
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
    /** Another number for each sign-in; null after a sign-out. What is begun before the first one belongs to it. */
    currentSignIn: () => (currentOwnerScope === '' && signInCount > 0 ? null : Math.max(signInCount, 1)),
    requireOwnerScope,
    requireStore,
    requireResourceCache,
    setCurrentIdentity,

    /** Reads the identity at each use, so it can be kept over a sign-out. Null while the store is missing. */
    access: (): LocalWorkspaceAccess | null =>
      store && { store, ownerScope: requireOwnerScope, activeWorkspaceId },

    /** Scans the workspace, and waits at most `maxWaitMs` for the end. Never fails. */
    async findChanges(workspaceId: string, maxWaitMs = MAX_SCAN_WAIT_MS): Promise<void> {
      const scanning = scan({ ownerScope: currentOwnerScope, workspaceId });
      const timeout = () => new Error('scan goes on');
      await withTimeLimit(scanning, maxWaitMs, timeout, clock).catch(() => {});
    },

    /** Never fails. */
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

    /** Ends the synchronisation. Always resolves, before the process is made to end. */
    async shutdown(): Promise<void> {
      sync.deviceAgent?.stop();
      const revocation = sync.deviceAgent?.pendingRevoke;
      stopSync(sync);
      const lastWrites = pause(LAST_WRITES_WAIT_MS, clock);
      const timeout = () => new Error('the device session is still being revoked');
      if (revocation) await withTimeLimit(revocation, MAX_REVOCATION_WAIT_MS, timeout, clock).catch(() => {});
      await lastWrites;
    },
  };
}
