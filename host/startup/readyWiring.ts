// Runs when Electron is ready: starts the host's services, connects them and opens the main window. The order matters,
// because some services need others.
import path from 'node:path';
import { installAppMenu } from '../appMenu.ts';
import { makePrivateFolder } from '../common/privateFolder.ts';
import type { DesktopHost } from '../desktopHost.ts';
import { createFileSink, type LogSink } from '../dsh/boundedLog.ts';
import { packagedWorkerLaunch } from '../dsh/documentWorker/launch.ts';
import type { ShellBridgeDeps } from '../dsh/ipcBridge.ts';
import { ownerScopeOf } from '../localWorkspace/access.ts';
import { type PackagedResourcePaths, resolvePackagedWorkerLaunch } from '../packagedResources.ts';
import { registerSessionDownloadHandler } from '../sessionDownload.ts';
import { mainPage, mainWindowSource } from '../shellState.ts';
import { isWindowInvisibleToUser } from '../trayLifecycle.ts';
import { configureSession } from './defaultSession.ts';
import type { WindowStarter } from './windowStarter.ts';

/** How long a request waits for the engine to start. On a slow disk, the first start can take minutes. */
const ENGINE_START_WAIT_MS = 120_000;
const ENGINE_START_POLL_MS = 400;

/**
 * Only `configureSession` is awaited, and the window starts after it, so the page can't load
 * before the proxy and the permission handlers are set. If a step throws or that wait fails, the
 * promise rejects and no window is started.
 */
export async function runReadyStep(
  host: DesktopHost,
  resources: PackagedResourcePaths,
  windowStarter: WindowStarter,
): Promise<void> {
  const { shell, state, subsystems } = host;
  const userDataDir = () => shell.app.getPath('userData');
  // Holds functions that read the state when called, so services can receive it now, before the
  // window exists.
  const mainWindow = mainWindowSource(state);

  subsystems.initLocalWorkspace(mainWindow);
  // If the log file can't be set up, the sink is left undefined and the engine is still
  // initialised.
  subsystems.initDshSidecar({
    extraLogSink: createDshSidecarFileLogSink(userDataDir()) ?? undefined,
    timelineAnchorMs: state.mainProcessStartMs,
  });
  // Created before the agent bridge and the policy sync, because both ask it for the device id.
  const device = subsystems.createDeviceAgentBridge({
    stateDir: path.join(userDataDir(), 'local-agent'),
    log: () => {},
  });
  subsystems.createDshIpcBridge(createAgentBridgeDeps(host, resources, userDataDir, device));
  subsystems.startGrayscalePolicySync({
    baseUrl: subsystems.resolveDshBackendBaseUrl(),
    // Asked for at each use, because there may be no gateway session yet, or its token may change
    // later. Null means that there is no token.
    tokenProvider: () => subsystems.getDshGatewaySession()?.currentVoktTokenSnapshot() ?? null,
    getAppVersion: () => shell.app.getVersion(),
    getDeviceId: () => device.getStableDeviceId(),
  });
  // Not awaited, so the window doesn't have to wait for the updater.
  void subsystems.initDesktopUpdater(mainWindow);
  await configureSession(host, shell.session.defaultSession);
  // Takes the function, not a window: the download handler calls it when a message is due and so
  // reaches the window of that moment.
  registerSessionDownloadHandler(shell.session.defaultSession, mainWindow.getMainWindow, () =>
    shell.app.getPath('downloads'),
  );
  installAppMenu(host);
  windowStarter.startWindow();
}

/**
 * Returns the path of the log file for the engine and the tray. Creates its folder, which only the current user can
 * open. Throws if that fails.
 */
export function dshSidecarLogFilePath(userDataDir: string): string {
  const folder = path.join(userDataDir, 'logs');
  // Must come before the path is returned, because the caller opens a file in this folder. A
  // folder that already exists is narrowed to the current user too.
  makePrivateFolder(folder);
  return path.join(folder, 'dsh-sidecar.log');
}

function createDshSidecarFileLogSink(userDataDir: string): LogSink | null {
  try {
    return createFileSink({ filePath: dshSidecarLogFilePath(userDataDir) });
  } catch {
    // A missing log file must not stop the application from starting, so a failure here only means
    // that no file is written.
    return null;
  }
}

/**
 * Values that can change during the run are passed as functions and read at each call. The base
 * URLs and `checkoutRoot` are worked out once, here.
 */
function createAgentBridgeDeps(
  { shell, state, subsystems, scriptDir }: DesktopHost,
  resources: PackagedResourcePaths,
  userDataDir: () => string,
  device: { getStableDeviceId(): string | null },
): ShellBridgeDeps {
  // Returns a function, not a path: `inUserData('doc-worker')` looks up the user data folder only
  // when it is called.
  const inUserData = (name: string) => () => path.join(userDataDir(), name);
  const documentWorkerRootDir = inUserData('doc-worker');
  // Comparing with `true` keeps a tool off when there is no snapshot or the snapshot doesn't list
  // it.
  const isToolOn = (tool: string) => subsystems.getDshPcEffectiveConfigSnapshot()?.tools[tool] === true;

  return {
    // The listener gets only the sender, its frame and the first argument from the page. A frame
    // that is absent becomes null, and what the listener returns goes back to the page as the
    // answer.
    handle: (channel, listener) =>
      shell.ipcMain.handle(channel, ({ sender, senderFrame }, input) =>
        listener({ sender, senderFrame: senderFrame ?? null }, input),
      ),
    getMainWindowWebContents: () => mainPage(state),
    getTrustedRendererOrigin: () => state.currentRendererOrigin,
    getManager: subsystems.getDshSidecarManager,
    getGatewaySession: subsystems.getDshGatewaySession,
    currentSignIn: subsystems.currentSignIn,
    promptReadinessWaitMs: ENGINE_START_WAIT_MS,
    promptReadinessPollMs: ENGINE_START_POLL_MS,
    createSessionReadinessWaitMs: ENGINE_START_WAIT_MS,
    createSessionReadinessPollMs: ENGINE_START_POLL_MS,
    onPendingUserAction(kind) {
      // Read at each call, because the tray may be set or replaced after the bridge is created.
      // Nothing is noted while the user can see the window, since the page itself can show the
      // request.
      const tray = state.trayLifecycle;
      if (tray?.isAlive() && isWindowInvisibleToUser(state.mainWindow)) {
        tray.notePendingUserAction(kind);
      }
    },
    cloudAgentConfig: {
      baseUrl: subsystems.resolveDshBackendBaseUrl(),
      datacenterBaseUrl: subsystems.resolveDatacenterBaseUrl(),
      // Returns no token while the application quits: the page could no longer save results from the cloud. The next
      // run fetches these results.
      voktTokenProvider: () =>
        state.isQuittingApplication
          ? null
          : (subsystems.getDshGatewaySession()?.currentVoktTokenSnapshot() ?? null),
    },
    legalRetrievalToolFaceEnabled: () => isToolOn('legal_retrieval'),
    dshFsToolsAssembled: () => isToolOn('fs_tools'),
    documentWorkerRootDir,
    checkoutRoot: path.resolve(scriptDir, '../../..'),
    getPdfOcrCacheFilePath: inUserData('dsh-pdf-ocr-cache.json'),
    // Resolved again at each call. When there is no packaged worker, the empty result is passed on
    // and no launch is built.
    documentWorkerLaunch() {
      const launch = resolvePackagedWorkerLaunch(resources);
      return launch && packagedWorkerLaunch(launch, { rootDir: documentWorkerRootDir() });
    },
    getAccessModeFilePath: inUserData('dsh-access-mode.json'),
    getCloudDelegateConversationsFilePath: inUserData('dsh-cloud-delegate-conversations.json'),
    getOpenCloudTasksFilePath: inUserData('dsh-cloud-delegate-tasks.json'),
    getRefusedFilesFilePath: inUserData('dsh-refused-files.json'),
    // Builds a new object at each call, so a change of account shows at the next call. Before
    // sign-in the owner is null.
    getAccessModeScope: () => ({
      ownerScope: ownerScopeOf(subsystems.getDshLocalWorkspaceAccess()),
      deviceId: device.getStableDeviceId(),
    }),
  };
}
