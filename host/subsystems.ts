// The functions with which the desktop shell starts, uses and stops the host's services. The code in `startup/` starts
// and stops the services in the right order.
import path from 'node:path';
import { createBrowserGuestHost } from './browserGuest/browserGuests.ts';
import { resolveRunMode } from './common/application.ts';
import type { HostPlatform } from './common/platform.ts';
import { shutdownSharedDocumentWorker } from './dsh/documentWorker/sharedManager.ts';
import {
  invalidateGrayscalePolicyCache,
  startGrayscalePolicySync,
  stopGrayscalePolicySync,
} from './dsh/grayscalePolicy.ts';
import { createDshIpcBridge, type ShellBridgeDeps } from './dsh/ipcBridge.ts';
import { createDocumentExtraction } from './dsh/resourceContext/fileText/documentText.ts';
import {
  isAiReadAuthorizedForSession,
  redactSensitiveContent,
  registerDocumentExtraction,
} from './dsh/resourceContext/index.ts';
import { createDshRuntimeHost } from './dsh/sidecarBootstrap.ts';
import { createLocalWorkspaceHost } from './localWorkspace/ipc.ts';
import { createTrayLifecycle, createTrayLogger, type TrayCallbacks } from './trayLifecycle.ts';
import { createUpdaterStart } from './updater.ts';
import { createWindowChromeHandlers } from './windowChrome.ts';

export type Subsystems = ReturnType<typeof createSubsystems>;

export function createSubsystems(platform: HostPlatform) {
  const { shell, process } = platform;
  const runtimeHost = createDshRuntimeHost({
    userDataDir: () => shell.app.getPath('userData'),
    tempDir: () => shell.app.getPath('temp'),
    resourcesPath:
      shell.app.isPackaged && !resolveRunMode(process.env, process.platform).isDev
        ? process.resourcesPath
        : null,
    scriptDir: platform.scriptDir,
  });
  registerDocumentExtraction(
    createDocumentExtraction({
      appPath: () => shell.app.getAppPath(),
      readerScript: path.join(platform.scriptDir, 'readerProcess.cjs'),
    }),
  );
  const localWorkspace = createLocalWorkspaceHost({
    shell,
    clock: platform.clock,
    runtimeHost: { ...runtimeHost, invalidateGrayscalePolicyCache },
    fileRelease: {
      isReadable: () => isAiReadAuthorizedForSession(null),
      mask: (text) => redactSensitiveContent(text).text,
    },
  });
  return {
    createWindowChromeHandlers,
    createTrayLogger,
    createTrayLifecycle: (callbacks: TrayCallbacks) => createTrayLifecycle(platform, callbacks),
    createBrowserGuestHost: (getApplicationOrigin: () => string | null) =>
      createBrowserGuestHost(shell, getApplicationOrigin, localWorkspace.currentSignIn),
    initDesktopUpdater: createUpdaterStart(platform),

    initLocalWorkspace: localWorkspace.initLocalWorkspace,
    getDshLocalWorkspaceAccess: (): { ownerScope(): string } | null =>
      localWorkspace.getDshLocalWorkspaceAccess(),
    currentSignIn: localWorkspace.currentSignIn,
    hasUnstoredText: localWorkspace.hasUnstoredText,
    shutdownLocalWorkspace: localWorkspace.shutdownLocalWorkspace,

    ...runtimeHost,
    startGrayscalePolicySync,
    stopGrayscalePolicySync,

    createDshIpcBridge: (deps: ShellBridgeDeps): void => void createDshIpcBridge(deps),
    shutdownSharedDocumentWorker,
  };
}
