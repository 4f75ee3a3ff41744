// Answers the page's requests about whole workspaces: creating, scanning and sharing them, choosing the active one and
// showing its details.
import type { OpenDialogOptions } from 'electron';
import { toText } from '#shared/simpleValues.ts';
import type { WorkspaceCreation } from '#shared/workspaceRecords.ts';
import type { LocalWorkspaceService } from '../service/localWorkspaceService.ts';
import { storeError } from '../store/errors.ts';
import { emptyBootstrapState } from '../workspaceBootstrap.ts';
import { assertWorkspaceId, type Channels, toTrimmedText } from './channel.ts';

/**
 * How long the page waits for the first scan of a new workspace. After opening the workspace, the page starts another
 * scan.
 */
const MAX_FIRST_SCAN_WAIT_MS = 1000;
/**
 * Without `multiSelections` the dialog returns at most one folder, so the callers read only the
 * first path.
 */
const FOLDER_DIALOG_PROPERTIES: OpenDialogOptions['properties'] = ['openDirectory', 'createDirectory'];

/**
 * Builds the handlers around one service. Arguments from the page are typed `unknown` where they
 * matter, so the handlers convert or check them before use. Owner scope and store are requested
 * during each call instead of being kept here, because `setIdentityToken` can change the identity
 * between calls. `bootstrap`, in contrast, is read once, when the channels are created.
 */
export function createWorkspaceChannels(service: LocalWorkspaceService) {
  const { bootstrap, desktop, requireOwnerScope, requireStore, sync } = service;

  // Shows the dialog and creates the workspace in one request. Unlike `createAt`, it doesn't wait
  // for a first scan.
  async function chooseAndCreate(name: unknown): Promise<WorkspaceCreation | null> {
    const ownerScope = requireOwnerScope();
    const [rootPath] = await desktop.showOpenDialog({
      title: '选择或新建本地工作空间文件夹',
      properties: FOLDER_DIALOG_PROPERTIES,
    });
    const store = requireStore();
    // A cancelled dialog gives no path. That is a normal outcome, so it is noted under the scope
    // from before the dialog and answered with null instead of an error.
    if (!rootPath) {
      store.noteUserCancelled('workspace_create', { ownerScope });
      return null;
    }
    // The scope is requested again because the dialog can stay open for long, and another user may
    // have signed in since.
    return store.createLocalWorkspace({
      ownerScope: requireOwnerScope(),
      name: toText(name),
      rootPath,
      type: 'user-local',
      source: 'user',
    });
  }

  // Only returns the chosen path and creates nothing; null means that no folder was chosen.
  async function pickFolder(): Promise<{ path: string | null }> {
    requireOwnerScope();
    const [path] = await desktop.showOpenDialog({
      title: '选择工作空间文件夹',
      properties: FOLDER_DIALOG_PROPERTIES,
    });
    return { path: path || null };
  }

  async function createAt(name: unknown, givenPath: unknown): Promise<WorkspaceCreation> {
    const ownerScope = requireOwnerScope();
    const rootPath = toTrimmedText(givenPath);
    // Checked before the store is requested, so an empty path leaves no workspace behind.
    if (rootPath === '') throw new Error('WORKSPACE_ROOT_PATH_REQUIRED');
    const store = requireStore();
    const creation = store.createOrRestoreWorkspace({ ownerScope, name: toText(name), rootPath });
    // The workspace is already stored at this point, so the wait only gives its files time to
    // appear. If the scan takes longer than 1000 ms, the creation is returned anyway. A restored
    // workspace is returned without this wait.
    if (!creation.restored) await service.findChanges(creation.workspace.id, MAX_FIRST_SCAN_WAIT_MS);
    return creation;
  }

  // Without `bootstrap` this returns a state with the failure message instead of throwing, so the
  // page can still show what went wrong. That branch needs no owner scope.
  function readBootstrapState() {
    if (!bootstrap) {
      return {
        ...emptyBootstrapState('unavailable', ''),
        initFailed: true,
        initErrorMessage: service.storeInitFailure,
      };
    }
    const state = bootstrap.getBootstrapState({ ownerScope: requireOwnerScope() });
    return { ...state, initFailed: false, initErrorMessage: '' };
  }

  // Checks the folder first and reads the store afterwards, because the check may take long on a
  // slow file server.
  async function readManagementDetails(workspaceId: unknown) {
    const createRequest = () => ({
      ownerScope: requireOwnerScope(),
      workspaceId: assertWorkspaceId(workspaceId),
    });
    const firstRequest = createRequest();
    const isThere = await service.isFolderThere(requireStore().resolveWorkspaceRecordedRoot(firstRequest));
    // Built anew after the wait: the signed-in user may have changed, and the details must belong
    // to the current one. For the same reason the workspace is looked up only now, and it may be
    // gone.
    const request = createRequest();
    const store = requireStore();
    const workspace = store.findWorkspaceById(request);
    if (!workspace) throw storeError('WORKSPACE_NOT_FOUND');
    // If the folder check failed, `&&` skips the store's own check, which runs without an `await`.
    // The other details are still returned.
    const directoryAvailable = isThere && store.isWorkspaceRootAvailable(request);
    const { name, type, source, is_default: isDefault, status } = workspace;
    return {
      workspaceId: workspace.id,
      name,
      type,
      source,
      isDefault,
      status,
      directoryAvailable,
      // Don't use `resolveWorkspaceRootForSystemOpen` here: it writes to the audit log, and the page asks for these
      // details often.
      rootPath: store.resolveWorkspaceRecordedRoot(request),
    };
  }

  function setShared(workspaceId: unknown, shared: unknown) {
    // Values such as `'true'` or 1 are refused, not converted, so an unclear value can't switch
    // sharing on.
    if (typeof shared !== 'boolean') throw storeError('WORKSPACE_SHARED_INVALID');
    const workspace = requireStore().setWorkspaceShared({
      ownerScope: requireOwnerScope(),
      workspaceId: assertWorkspaceId(workspaceId),
      shared,
    });
    // Runs after the store has taken the new setting, both when sharing is switched on and when it
    // is switched off. Either helper may be absent, and the setting is stored even then.
    sync.deviceAgent?.triggerWorkspaceRegistration();
    sync.inboxPuller?.wake();
    return workspace;
  }

  return {
    isAvailable: () => service.isStoreReady,
    setIdentityToken: ({ token }) => service.setCurrentIdentity(token),
    chooseAndCreateWorkspace: ({ name }) => chooseAndCreate(name),
    pickWorkspaceFolder: pickFolder,
    scan({ workspaceId }) {
      // Called only for its check; the store it returns isn't used here.
      requireStore();
      return service.scan({ ownerScope: requireOwnerScope(), workspaceId: toText(workspaceId) });
    },
    createWorkspaceAt: ({ name, rootPath }) => createAt(name, rootPath),
    getBootstrapState: readBootstrapState,
    getManagementDetails: ({ workspaceId }) => readManagementDetails(workspaceId),
    setWorkspaceShared: ({ workspaceId, shared }) => setShared(workspaceId, shared),
    setActiveWorkspace({ workspaceId }) {
      // Throws, unlike `readBootstrapState`, because a choice can't be stored without `bootstrap`.
      if (!bootstrap) throw new Error('local workspace store unavailable');
      return bootstrap.setActiveWorkspace({
        ownerScope: requireOwnerScope(),
        workspaceId: assertWorkspaceId(workspaceId),
      });
    },
    // A missing or null `rootPath` reaches the store as `undefined`, so it counts as not given. An
    // empty string is passed on as text.
    reinitializeWorkspaceDirectory: ({ workspaceId, rootPath }) =>
      requireStore().reinitializeWorkspaceDirectory({
        ownerScope: requireOwnerScope(),
        workspaceId: assertWorkspaceId(workspaceId),
        rootPath: rootPath === undefined || rootPath === null ? undefined : toText(rootPath),
      }),
  } satisfies Channels;
}
