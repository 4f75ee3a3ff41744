// The window's frame. The UI draws the title bar itself. Electron adds only the buttons to minimise, maximise and close
// the window. Except on macOS, the UI can set their colours, and is told how high they are, so that it leaves room for
// them.
import type { BrowserWindow, BrowserWindowConstructorOptions, IpcMainInvokeEvent } from 'electron';
import type { WindowAppearance, WindowChromeState } from '#shared/shellRequests.ts';
import { hasOnlyKeys, isRecord } from '#shared/simpleValues.ts';
import { livePageOf, trustedWindow } from './common/callerCheck.ts';
import { pushToPage } from './common/mainPageChannel.ts';

/**
 * Measured in the window's units, which don't change with the page's zoom. `windowChromeState`
 * converts it for the page.
 */
const WINDOW_TITLE_BAR_HEIGHT = 32;
const MAC_TRAFFIC_LIGHT_POSITION = { x: 12, y: 23 };
const DEFAULT_BACKGROUND = '#f6f2ea';
/** The colour of the symbols on the window's buttons, until the page sets another one. */
const DEFAULT_SYMBOL = '#3b3024';
/**
 * Without the `m` flag, `$` matches only at the very end, so '#ffffff' followed by a line break is
 * refused.
 */
const COLOR_PATTERN = /^#[0-9a-f]{6}$/i;

export { originOf, trustedWindow } from './common/callerCheck.ts';
export type { WindowAppearance, WindowChromeState };

/**
 * The overlay must be enabled when the window is created: otherwise Electron refuses later calls
 * of `setTitleBarOverlay`.
 */
export function windowChromeOptions(platform: NodeJS.Platform): BrowserWindowConstructorOptions {
  return {
    title: '',
    titleBarStyle: 'hidden',
    backgroundColor: DEFAULT_BACKGROUND,
    ...(platform === 'darwin'
      ? { trafficLightPosition: MAC_TRAFFIC_LIGHT_POSITION }
      : { titleBarOverlay: overlayOf({ backgroundColor: DEFAULT_BACKGROUND, symbolColor: DEFAULT_SYMBOL }) }),
  };
}

/**
 * Used both at creation and for later colour changes, so that the height of the buttons stays the
 * same.
 */
function overlayOf({ backgroundColor, symbolColor }: WindowAppearance) {
  return { color: backgroundColor, symbolColor, height: WINDOW_TITLE_BAR_HEIGHT };
}

export function keepNativeWindowTitleBlank(window: BrowserWindow): void {
  window.setTitle('');
  // Electron would otherwise copy each new title of the page to the window.
  window.on('page-title-updated', (event) => {
    event.preventDefault();
    window.setTitle('');
  });
}

/**
 * Returns the height in the page's own units: at a zoom of 0.8, the 32 units of the window are 32
 * / 0.8 = 40 for the page. The result is therefore valid only until the zoom changes.
 */
export function windowChromeState(
  zoomFactor: number,
  platform: NodeJS.Platform = 'win32',
): WindowChromeState {
  if (platform === 'darwin') return { titleBarHeight: 0 };
  // Zero would give an infinite height, and a negative or non-finite zoom would give no usable one
  // either, so these count as 1.
  const zoom = Number.isFinite(zoomFactor) && zoomFactor > 0 ? zoomFactor : 1;
  return { titleBarHeight: WINDOW_TITLE_BAR_HEIGHT / zoom };
}

/**
 * Sends the page the height for its present zoom. Does nothing if the window has no live page,
 * whose zoom could not be read.
 */
export function publishWindowChrome(window: BrowserWindow, platform: NodeJS.Platform): void {
  const page = livePageOf(window);
  if (page === null || page.isDestroyed()) return;
  pushToPage(page, 'onWindowChrome', windowChromeState(page.getZoomFactor(), platform));
}

/**
 * Accepts only an object with exactly the two colours. It is returned as it is, not copied, and
 * anything else throws.
 */
export function parseWindowAppearance(payload: unknown): WindowAppearance {
  const isColor = (value: unknown) => typeof value === 'string' && COLOR_PATTERN.test(value);
  if (
    isRecord(payload) &&
    hasOnlyKeys(payload, ['backgroundColor', 'symbolColor']) &&
    isColor(payload['backgroundColor']) &&
    isColor(payload['symbolColor'])
  ) {
    return payload as unknown as WindowAppearance;
  }
  throw new Error('Invalid window appearance');
}

/**
 * The window and the origin are passed as functions and read at each call, so the handlers also
 * work with a window that is created later.
 */
export function createWindowChromeHandlers(
  getMainWindow: () => BrowserWindow | null,
  getTrustedRendererOrigin: () => string,
  platform: NodeJS.Platform,
) {
  const requireCallerWindow = (event: IpcMainInvokeEvent) =>
    trustedWindow(event, getMainWindow(), getTrustedRendererOrigin());
  const chromeOf = (window: BrowserWindow) => windowChromeState(window.webContents.getZoomFactor(), platform);

  return {
    getWindowChrome: (event: IpcMainInvokeEvent): WindowChromeState => chromeOf(requireCallerWindow(event)),

    setWindowAppearance(event: IpcMainInvokeEvent, payload: unknown): WindowChromeState {
      const window = requireCallerWindow(event);
      // Parsed before the first change, so that a refused payload leaves the window as it was.
      const appearance = parseWindowAppearance(payload);
      window.setBackgroundColor(appearance.backgroundColor);
      // The background is already set at this point, and stays so if the buttons' colours are
      // refused and this throws.
      if (platform !== 'darwin') colorCaptionButtons(window, appearance);
      return chromeOf(window);
    },
  };
}

/**
 * Sets the colours, then reads them back where the window allows it. A difference is only logged,
 * whereas a refusal is logged and thrown again, so that the handler fails as well.
 */
function colorCaptionButtons(window: BrowserWindow, appearance: WindowAppearance): void {
  const wantedColors = `${appearance.backgroundColor}/${appearance.symbolColor}`;
  try {
    window.setTitleBarOverlay(overlayOf(appearance));
  } catch (error) {
    console.error(`[window-chrome] setTitleBarOverlay 抛错: wanted=${wantedColors}`, error);
    throw error;
  }
  const overlay = readTitleBarOverlay(window);
  // Null means that there is nothing to compare, not that the colours are wrong.
  if (overlay === null) return;
  const appliedColors = `${overlay.color}/${overlay.symbolColor}`;
  if (appliedColors !== wantedColors) {
    console.error(`[window-chrome] overlay 读回不一致: wanted=${wantedColors} applied=${appliedColors}`);
  }
}

/**
 * The colours stay `unknown` because they come from an unchecked property and are only put into a
 * text for comparison.
 */
interface AppliedOverlay {
  readonly color: unknown;
  readonly symbolColor: unknown;
  readonly width: number;
}

/**
 * Returns the button colours that are really in use, or null if the window doesn't report them. Electron's windows
 * don't report them yet.
 */
export function readTitleBarOverlay(window: object): AppliedOverlay | null {
  // Looked up by name, since the window may lack this property.
  const overlay = 'titleBarOverlay' in window ? window.titleBarOverlay : null;
  if (!isRecord(overlay)) return null;
  const { color, symbolColor, width } = overlay;
  // An overlay without a positive width isn't drawn, so its colours would say nothing about what
  // the user sees.
  const isDrawn = typeof width === 'number' && Number.isFinite(width) && width > 0;
  return isDrawn ? { color, symbolColor, width } : null;
}
