// What happens once the platform is ready: the host's long-lived services are made and connected, in an order on
// which they rely, and the main window is opened. Only the session's settings are waited for.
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

/** A cold start of the engine takes minutes on a slow disk; the user's first question waits it out. */
const ENGINE_START_WAIT_MS = 120_000;
const ENGINE_START_POLL_MS = 400;

export async function runReadyStep(
  host: DesktopHost,
  resources: PackagedResourcePaths,
  windowStarter: WindowStarter,
): Promise<void> {
  const { shell, state, subsystems } = host;
  const userDataDir = () => shell.app.getPath('userData');
  const mainWindow = mainWindowSource(state);

  subsystems.initLocalWorkspace(mainWindow);
  subsystems.initDshSidecar({
    extraLogSink: createDshSidecarFileLogSink(userDataDir()) ?? undefined,
    timelineAnchorMs: state.mainProcessStartMs,
  });
  const device = subsystems.createDeviceAgentBridge({
    stateDir: path.join(userDataDir(), 'local-agent'),
    log: () => {},
  });
  subsystems.createDshIpcBridge(createAgentBridgeDeps(host, resources, userDataDir, device));
  subsystems.startGrayscalePolicySync({
    baseUrl: subsystems.resolveDshBackendBaseUrl(),
    tokenProvider: () => subsystems.getDshGatewaySession()?.currentVoktTokenSnapshot() ?? null,
    getAppVersion: () => shell.app.getVersion(),
    getDeviceId: () => device.getStableDeviceId(),
  });
  void subsystems.initDesktopUpdater(mainWindow);
  await configureSession(host, shell.session.defaultSession);
  registerSessionDownloadHandler(shell.session.defaultSession, mainWindow.getMainWindow, () =>
    shell.app.getPath('downloads'),
  );
  installAppMenu(host);
  windowStarter.startWindow();
}

/** The file that the engine host and the tray log to. Makes its private folder, and throws where that fails. */
export function dshSidecarLogFilePath(userDataDir: string): string {
  const folder = path.join(userDataDir, 'logs');
  makePrivateFolder(folder);
  return path.join(folder, 'dsh-sidecar.log');
}

function createDshSidecarFileLogSink(userDataDir: string): LogSink | null {
  try {
    return createFileSink({ filePath: dshSidecarLogFilePath(userDataDir) });
  } catch {
    return null;
  }
}

function createAgentBridgeDeps(
  { shell, state, subsystems }: DesktopHost,
  resources: PackagedResourcePaths,
  userDataDir: () => string,
  device: { getStableDeviceId(): string | null },
): ShellBridgeDeps {
  const inUserData = (name: string) => () => path.join(userDataDir(), name);
  const documentWorkerRootDir = inUserData('doc-worker');
  const isToolOn = (tool: string) => subsystems.getDshPcEffectiveConfigSnapshot()?.tools[tool] === true;

  return {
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
      const tray = state.trayLifecycle;
      if (tray?.isAlive() && isWindowInvisibleToUser(state.mainWindow)) {
        tray.notePendingUserAction(kind);
      }
    },
    cloudAgentConfig: {
      baseUrl: subsystems.resolveDshBackendBaseUrl(),
      datacenterBaseUrl: subsystems.resolveDatacenterBaseUrl(),
      // A page can keep nothing while the application ends: results that come then are told in the next run.
      voktTokenProvider: () =>
        state.isQuittingApplication
          ? null
          : (subsystems.getDshGatewaySession()?.currentVoktTokenSnapshot() ?? null),
    },
    legalRetrievalToolFaceEnabled: () => isToolOn('legal_retrieval'),
    dshFsToolsAssembled: () => isToolOn('fs_tools'),
    documentWorkerRootDir,
    getPdfOcrCacheFilePath: inUserData('dsh-pdf-ocr-cache.json'),
    documentWorkerLaunch() {
      const launch = resolvePackagedWorkerLaunch(resources);
      return launch && packagedWorkerLaunch(launch, { rootDir: documentWorkerRootDir() });
    },
    getAccessModeFilePath: inUserData('dsh-access-mode.json'),
    getCloudDelegateConversationsFilePath: inUserData('dsh-cloud-delegate-conversations.json'),
    getOpenCloudTasksFilePath: inUserData('dsh-cloud-delegate-tasks.json'),
    getRefusedFilesFilePath: inUserData('dsh-refused-files.json'),
    getAccessModeScope: () => ({
      ownerScope: ownerScopeOf(subsystems.getDshLocalWorkspaceAccess()),
      deviceId: device.getStableDeviceId(),
    }),
  };
}
