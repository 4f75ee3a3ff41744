// Saves the position and size of the main window. After a restart, they are fitted to the current screen.
import path from 'node:path';
import type { App, BrowserWindow, Rectangle, Screen, Size } from 'electron';
import { isRecord } from '#shared/simpleValues.ts';
import { readJsonDocument, replaceFile } from './common/smallDocument.ts';

const WINDOW_MIN_WIDTH = 960;
const WINDOW_MIN_HEIGHT = 640;
const WINDOW_DEFAULT_WIDTH = 1440;
const WINDOW_DEFAULT_HEIGHT = 900;
/** At least this many pixels of the window stay on the screen, so that the user can drag it. */
const VISIBLE_MARGIN = 80;

export interface PersistedWindowState {
  readonly x?: number;
  readonly y?: number;
  readonly width?: number;
  readonly height?: number;
  readonly maximized: boolean;
}

export interface WindowPlacement {
  readonly bounds: Rectangle;
  /** How small the user may make the window. */
  readonly minimumSize: Size;
  readonly maximized: boolean;
}

export function windowStateFilePath(app: App): string {
  return path.join(app.getPath('userData'), 'window-state.json');
}

/** Returns position and size for a new main window on the primary display. */
export function loadWindowBounds(app: App, screen: Screen): WindowPlacement {
  const state = readPersistedWindowState(windowStateFilePath(app)) ?? { maximized: false };
  const { workArea } = screen.getPrimaryDisplay();
  return {
    bounds: clampWindowStateToWorkArea(state, workArea),
    minimumSize: smallestSize(workArea),
    maximized: state.maximized,
  };
}

export function readPersistedWindowState(filePath: string): PersistedWindowState | null {
  const stored = readJsonDocument(filePath);
  if (!isRecord(stored)) return null;
  const numberOrUndefined = (value: unknown) => (typeof value === 'number' ? value : undefined);
  return {
    x: numberOrUndefined(stored['x']),
    y: numberOrUndefined(stored['y']),
    width: numberOrUndefined(stored['width']),
    height: numberOrUndefined(stored['height']),
    maximized: stored['maximized'] === true,
  };
}

export function clampWindowStateToWorkArea(state: PersistedWindowState, area: Rectangle): Rectangle {
  const smallest = smallestSize(area);
  const width = clamp(state.width ?? WINDOW_DEFAULT_WIDTH, smallest.width, area.width);
  const height = clamp(state.height ?? WINDOW_DEFAULT_HEIGHT, smallest.height, area.height);
  const maxX = Math.max(area.x, area.x + area.width - VISIBLE_MARGIN);
  const maxY = Math.max(area.y, area.y + area.height - VISIBLE_MARGIN);
  return {
    x: clamp(state.x ?? area.x + (area.width - width) / 2, area.x, maxX),
    y: clamp(state.y ?? area.y + (area.height - height) / 2, area.y, maxY),
    width,
    height,
  };
}

function smallestSize(area: Size): Size {
  return {
    width: Math.min(WINDOW_MIN_WIDTH, area.width),
    height: Math.min(WINDOW_MIN_HEIGHT, area.height),
  };
}

function clamp(value: number, lowest: number, highest: number): number {
  return Math.min(highest, Math.max(lowest, Math.round(value)));
}

const windowsToMaximize = new WeakSet<BrowserWindow>();

/** Maximises the window when it is shown. `maximize` can't be called earlier: it would show the hidden window. */
export function maximizeWhenShown(window: BrowserWindow): void {
  windowsToMaximize.add(window);
}

export function showWindow(window: BrowserWindow): void {
  if (windowsToMaximize.delete(window)) window.maximize();
  else window.show();
}

/** Saves the window's position and size. Errors are ignored, so that the window can always close. */
export function writeWindowStateFromFile(window: BrowserWindow, filePath: string): void {
  if (window.isDestroyed()) return;
  try {
    replaceFile(filePath, JSON.stringify(stateOf(window)));
  } catch {}
}

function stateOf(window: BrowserWindow): PersistedWindowState {
  if (window.isMaximized() || windowsToMaximize.has(window)) return { maximized: true };
  const { x, y, width, height } = window.getBounds();
  return { x, y, width, height, maximized: false };
}
