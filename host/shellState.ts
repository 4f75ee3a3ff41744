// What the desktop shell's parts know in common while the process runs. Each member has one named setter, so
// that everyone who changes it can be found.
import type { BrowserWindow } from 'electron';
import { livePageOf } from './common/callerCheck.ts';
import type { MainWindowSource } from './common/platform.ts';
import type { TrayLifecycle } from './trayLifecycle.ts';
import { showWindow } from './windowState.ts';

export interface ShellState {
  /** From the moment the window object exists until it has closed. */
  readonly mainWindow: BrowserWindow | null;
  /** Empty until the first window is being made; no caller is trusted before. */
  readonly currentRendererOrigin: string;
  /** Once set, closing the window is never turned into hiding it. */
  readonly isQuittingApplication: boolean;
  /** The program to run once this process has ended, because the user started the application meanwhile. */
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

/** The page of the living main window, or null. */
export function mainPage(state: ShellState): Electron.WebContents | null {
  return livePageOf(state.mainWindow);
}

/** Brings the main window to the user, wherever it was. Tells whether there is one that stays. */
export function revealMainWindow(state: ShellState): boolean {
  const window = state.mainWindow;
  if (window === null || window.isDestroyed() || state.isQuittingApplication) return false;
  if (window.isMinimized()) window.restore();
  showWindow(window);
  window.focus();
  return true;
}
