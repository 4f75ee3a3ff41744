// Every entry point that the desktop shell calls in another part of the host, in one record. An entry whose part
// does not stand yet does nothing; to plug the part in, put its function in the entry's place, with what it needs
// of the platform.
import type { BrowserWindow, IpcMainInvokeEvent, Session, WebContents } from 'electron';
import { backendOrigins } from './backendOrigins.ts';
import { trustedWindow } from './callerCheck.ts';
import type { HostPlatform } from './desktopHost.ts';
import type { LogSink } from './dsh/boundedLog.ts';
import type { PackagedWorkerPaths } from './packagedResources.ts';

export type Subsystems = ReturnType<typeof createSubsystems>;

export function createSubsystems(_platform: HostPlatform) {
  return {
    // Window chrome, window state, zoom, context menu
    loadWindowBounds: (): WindowPlacement => ({ bounds: { width: 1440, height: 900 }, maximized: false }),
    windowStateFilePath: (): string => '',
    writeWindowStateFromFile: (_window: BrowserWindow, _filePath: string): void => {},
    windowChromeOptions: (_platform: NodeJS.Platform): Electron.BrowserWindowConstructorOptions => ({}),
    keepNativeWindowTitleBlank: (_window: BrowserWindow): void => {},
    resolveAdaptiveZoom: (_contentWidth: number, _contentHeight: number): number => 1,
    shouldApplyAdaptiveZoom: (current: number, wanted: number): boolean => current !== wanted,
    publishWindowChrome: (_window: BrowserWindow, _platform: NodeJS.Platform): void => {},
    createWindowChromeHandlers: (
      getMainWindow: () => BrowserWindow | null,
      getTrustedRendererOrigin: () => string,
      _platform: NodeJS.Platform,
    ) => {
      function plainChrome(event: IpcMainInvokeEvent, _appearance?: unknown): { titleBarHeight: number } {
        trustedWindow(event, getMainWindow(), getTrustedRendererOrigin());
        return { titleBarHeight: 0 };
      }
      return { getWindowChrome: plainChrome, setWindowAppearance: plainChrome };
    },
    attachEditContextMenu: (_window: BrowserWindow): void => {},

    // Tray
    createTrayLogger:
      (_logFilePath: () => string) =>
      (_message: string): void => {},
    createTrayLifecycle: (_callbacks: TrayCallbacks): TrayLifecycle | null => null,
    isWindowInvisibleToUser: (_window: BrowserWindow | null): boolean => false,

    // Sidebar browser, updates, downloads, menu
    createBrowserGuestHost:
      (_getApplicationOrigin: () => string | null) =>
      (_window: BrowserWindow): void => {},
    initDesktopUpdater: async (_getMainWindow: () => BrowserWindow | null): Promise<void> => {},
    registerSessionDownloadHandler: (_session: Session, _getWindow: () => BrowserWindow | null): void => {},
    installAppMenu: (): void => {},

    // Local workspace
    initLocalWorkspace: (_context: LocalWorkspaceContext): void => {},
    getDshLocalWorkspaceAccess: (): { ownerScope(): string } | null => null,
    shutdownLocalWorkspace: async (): Promise<void> => {},

    // Agent runtime host
    initDshSidecar: (_options: { extraLogSink?: LogSink; timelineAnchorMs?: number }): void => {},
    getDshSidecarManager: (): unknown => null,
    getDshGatewaySession: (): { currentVoktTokenSnapshot(): string | null } | null => null,
    getDshPcEffectiveConfigSnapshot: (): { tools: Record<string, boolean | undefined> } | null => null,
    resolveDshBackendBaseUrl: (): string => backendOrigins().web,
    resolveDatacenterBaseUrl: (): string => `${backendOrigins().web}/datacenter`,
    createDeviceAgentBridge: (_options: { stateDir: string; log?: (line: string) => void }) => ({
      getStableDeviceId: (): string | null => null,
    }),
    startGrayscalePolicySync: (_options: GrayscalePolicySyncOptions): void => {},
    stopGrayscalePolicySync: (): void => {},
    shutdownDshSidecar: async (): Promise<void> => {},

    // Agent bridge and document worker
    createDshIpcBridge: (_deps: BridgeDeps): void => {},
    packagedWorkerLaunch: (launch: PackagedWorkerPaths, options: { rootDir: string }) => ({
      ...launch,
      ...options,
    }),
    shutdownSharedDocumentWorker: async (_timeoutMs: number): Promise<void> => {},
  };
}

export interface WindowPlacement {
  readonly bounds: Partial<Electron.Rectangle>;
  readonly maximized: boolean;
}

export type CloseBehavior = 'tray' | 'quit';
export type PendingUserActionKind = 'approval' | 'question';

export interface TrayCallbacks {
  revealWindow(): void;
  requestQuit(): void;
  log(message: string): void;
}

export interface TrayLifecycle {
  isAlive(): boolean;
  isSupported(): boolean;
  /** True when the close was cancelled and the window is to be hidden instead. */
  handleWindowClose(event: { preventDefault(): void }, isQuitting: boolean): boolean;
  getPreferences(): { closeBehavior: CloseBehavior };
  setCloseBehavior(behavior: CloseBehavior): { closeBehavior: CloseBehavior };
  notePendingUserAction(kind: PendingUserActionKind): void;
}

/** Read at every use, so that services made before the window see the one made after them. */
export interface LocalWorkspaceContext {
  getMainWindow(): BrowserWindow | null;
  getTrustedRendererOrigin(): string;
}

export interface GrayscalePolicySyncOptions {
  readonly baseUrl: string;
  tokenProvider(): string | null;
  getAppVersion(): string;
  getDeviceId(): string | null;
}

export interface BridgeCaller {
  readonly sender: WebContents;
  readonly senderFrame: Electron.WebFrameMain | null;
}

export interface BridgeDeps {
  handle(channel: string, listener: (caller: BridgeCaller, input: unknown) => unknown): void;
  getMainWindowWebContents(): WebContents | null;
  getTrustedRendererOrigin(): string;
  getManager(): unknown;
  getGatewaySession(): unknown;
  readonly promptReadinessWaitMs: number;
  readonly promptReadinessPollMs: number;
  readonly createSessionReadinessWaitMs: number;
  readonly createSessionReadinessPollMs: number;
  onPendingUserAction(kind: PendingUserActionKind): void;
  readonly cloudAgentConfig: {
    readonly baseUrl: string;
    readonly datacenterBaseUrl: string;
    voktTokenProvider(): string | null;
  };
  legalRetrievalToolFaceEnabled(): boolean;
  dshFsToolsAssembled(): boolean;
  documentWorkerRootDir(): string;
  getPdfOcrCacheFilePath(): string;
  documentWorkerLaunch(): unknown;
  getAccessModeFilePath(): string;
  getCloudDelegateConversationsFilePath(): string;
  getAccessModeScope(): { ownerScope: string | null; deviceId: string | null };
}
