// Every entry point that the desktop shell calls in another part of the host, in one record. An entry whose part
// does not stand yet does nothing; to plug the part in, put its function in the entry's place, with what it needs
// of the platform.
import type { BrowserWindow, Session } from 'electron';
import { resolveAdaptiveZoom, shouldApplyAdaptiveZoom } from './adaptiveZoom.ts';
import { installAppMenu } from './appMenu.ts';
import { createBrowserGuestHost } from './browserGuest/browserGuests.ts';
import { resolveRunMode } from './common/application.ts';
import type { HostPlatform } from './common/platform.ts';
import { attachEditContextMenu } from './contextMenu.ts';
import {
  invalidateGrayscalePolicyCache,
  startGrayscalePolicySync,
  stopGrayscalePolicySync,
} from './dsh/grayscalePolicy.ts';
import { promptFiles } from './dsh/ipcBridge/prompts/promptFiles.ts';
import { createDshIpcBridge, type ShellBridgeDeps } from './dsh/ipcBridge.ts';
import { createDshRuntimeHost } from './dsh/sidecarBootstrap.ts';
import { createLocalWorkspaceHost } from './localWorkspace/ipc.ts';
import type { PackagedWorkerPaths } from './packagedResources.ts';
import { registerSessionDownloadHandler } from './sessionDownload.ts';
import {
  createTrayLifecycle,
  createTrayLogger,
  isWindowInvisibleToUser,
  type TrayCallbacks,
} from './trayLifecycle.ts';
import { createUpdaterStart } from './updater.ts';
import {
  createWindowChromeHandlers,
  keepNativeWindowTitleBlank,
  publishWindowChrome,
  windowChromeOptions,
} from './windowChrome.ts';
import { loadWindowBounds, windowStateFilePath, writeWindowStateFromFile } from './windowState.ts';

export type Subsystems = ReturnType<typeof createSubsystems>;
export type BridgeDeps = ShellBridgeDeps;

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
  const localWorkspace = createLocalWorkspaceHost({
    shell,
    clock: platform.clock,
    runtimeHost: { ...runtimeHost, invalidateGrayscalePolicyCache },
  });
  return {
    // Window chrome, window state, zoom, context menu
    loadWindowBounds: () => loadWindowBounds(shell.app, shell.screen),
    windowStateFilePath: () => windowStateFilePath(shell.app),
    writeWindowStateFromFile,
    windowChromeOptions,
    keepNativeWindowTitleBlank,
    resolveAdaptiveZoom,
    shouldApplyAdaptiveZoom,
    publishWindowChrome,
    createWindowChromeHandlers,
    attachEditContextMenu: (window: BrowserWindow) =>
      attachEditContextMenu(window, shell.Menu, process.platform === 'darwin'),

    // Tray
    createTrayLogger,
    createTrayLifecycle: (callbacks: TrayCallbacks) => createTrayLifecycle(platform, callbacks),
    isWindowInvisibleToUser,

    // Sidebar browser, updates, downloads, menu
    createBrowserGuestHost: (getApplicationOrigin: () => string | null) =>
      createBrowserGuestHost(shell, getApplicationOrigin),
    initDesktopUpdater: createUpdaterStart(platform),
    registerSessionDownloadHandler: (session: Session, getWindow: () => BrowserWindow | null) =>
      registerSessionDownloadHandler(session, getWindow, () => shell.app.getPath('downloads')),
    installAppMenu: () => installAppMenu(platform),

    // Local workspace
    initLocalWorkspace: localWorkspace.initLocalWorkspace,
    getDshLocalWorkspaceAccess: (): { ownerScope(): string } | null =>
      localWorkspace.getDshLocalWorkspaceAccess(),
    shutdownLocalWorkspace: localWorkspace.shutdownLocalWorkspace,

    // Agent runtime host
    ...runtimeHost,
    startGrayscalePolicySync,
    stopGrayscalePolicySync,

    // Agent bridge and document worker
    createDshIpcBridge: (deps: BridgeDeps): void => void createDshIpcBridge(deps, () => ({ promptFiles })),
    packagedWorkerLaunch: (launch: PackagedWorkerPaths, options: { rootDir: string }) => ({
      ...launch,
      ...options,
    }),
    shutdownSharedDocumentWorker: async (_timeoutMs: number): Promise<void> => {},
  };
}
