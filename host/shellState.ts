// The state that the parts of the desktop shell share. Each value that can change has its own function for this, so a
// search finds all places that change the value.
import type { BrowserWindow } from 'electron';
import { livePageOf } from './common/callerCheck.ts';
import type { MainWindowSource } from './common/platform.ts';
import type { TrayLifecycle } from './trayLifecycle.ts';
import { showWindow } from './windowState.ts';

export interface ShellState {
  /** Null before the window is created and after it has closed. */
  readonly mainWindow: BrowserWindow | null;
  /** The origin of the UI. Empty until the first window is created: until then, all requests from pages are refused. */
  readonly currentRendererOrigin: string;
  /** Once this is true, closing the window really closes it instead of hiding it in the tray. */
  readonly isQuittingApplication: boolean;
  /**
   * The program to start when this process ends. Null unless the user has opened the application again while it was
   * quitting.
   */
  readonly nextProgramPath: string | null;
  readonly trayLifecycle: TrayLifecycle | null;
  readonly mainProcessStartMs: number;
  setMainWindow(window: BrowserWindow | null): void;
  setRendererOrigin(origin: string): void;
  setTrayLifecycle(lifecycle: TrayLifecycle | null): void;
  markQuitting(): void;
  setNextProgramPath(programPath: string): void;
}

export function createShellState(mainProcessStartMs: number): ShellState {
  let mainWindow: BrowserWindow | null = null;
  let currentRendererOrigin = '';
  let isQuittingApplication = false;
  let nextProgramPath: string | null = null;
  let trayLifecycle: TrayLifecycle | null = null;
  return {
    get mainWindow() {
      return mainWindow;
    },
    get currentRendererOrigin() {
      return currentRendererOrigin;
    },
    get isQuittingApplication() {
      return isQuittingApplication;
    },
    get nextProgramPath() {
      return nextProgramPath;
    },
    get trayLifecycle() {
      return trayLifecycle;
    },
    mainProcessStartMs,
    setMainWindow(window) {
      mainWindow = window;
    },
    setRendererOrigin(origin) {
      currentRendererOrigin = origin;
    },
    setTrayLifecycle(lifecycle) {
      trayLifecycle = lifecycle;
    },
    markQuitting() {
      isQuittingApplication = true;
    },
    setNextProgramPath(programPath) {
      nextProgramPath = programPath;
    },
  };
}

export function mainWindowSource(state: ShellState): MainWindowSource {
  return {
    getMainWindow: () => state.mainWindow,
    getTrustedRendererOrigin: () => state.currentRendererOrigin,
  };
}

/** Returns the main window's page, or null if the window isn't open. */
export function mainPage(state: ShellState): Electron.WebContents | null {
  return livePageOf(state.mainWindow);
}

/**
 * Shows the main window in front, even if it was hidden or minimised. Returns false if there is no window or the
 * application is quitting.
 */
export function revealMainWindow(state: ShellState): boolean {
  const window = state.mainWindow;
  if (window === null || window.isDestroyed() || state.isQuittingApplication) return false;
  if (window.isMinimized()) window.restore();
  showWindow(window);
  window.focus();
  return true;
}
