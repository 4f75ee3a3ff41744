// Creates the main window, which shows the web UI. The window appears when its page is ready. Links to other web sites
// open in the system's browser.

import path from 'node:path';
import type { BrowserWindow } from 'electron';
import { resolveAdaptiveZoom, shouldApplyAdaptiveZoom } from './adaptiveZoom.ts';
import { APP_PROTOCOL_ORIGIN, APP_START_URL, registerAppProtocolHandler } from './appProtocol.ts';
import { hasOrigin } from './common/callerCheck.ts';
import { stackOrMessage } from './common/errorText.ts';
import { pushToPage } from './common/mainPageChannel.ts';
import { attachEditContextMenu } from './contextMenu.ts';
import { isSafeExternalUrl } from './desktopChannels.ts';
import type { DesktopHost } from './desktopHost.ts';
import { mainPage, revealMainWindow } from './shellState.ts';
import { StartupError } from './startup/failureReport.ts';
import { resolveRendererDistDir } from './startup/rendererDist.ts';
import { isFile } from './staticPath.ts';
import { keepNativeWindowTitleBlank, publishWindowChrome, windowChromeOptions } from './windowChrome.ts';
import {
  loadWindowBounds,
  maximizeWhenShown,
  windowStateFilePath,
  writeWindowStateFromFile,
} from './windowState.ts';

/** After this time, the window is shown even if its page isn't ready. */
const REVEAL_AFTER_MS = 2500;
/** Electron's error code for a page load that was cancelled, for example because another one began. */
const LOAD_ABORTED = -3;
/** A page that crashes more often than this in a minute isn't reloaded again. */
const MAX_RELOADS_A_MINUTE = 3;

export async function createMainWindow(host: DesktopHost): Promise<void> {
  const { state } = host;
  state.setRendererOrigin(resolveRendererOrigin(host));
  const window = openHiddenWindow(host);
  attachCloseHandlers(host, window);
  reloadPageOnCrash(host, window);
  attachWindowGuards(host, window);
  host.bindBrowserGuests(window);
  window.once('ready-to-show', () => revealMainWindow(state));
  host.clock.setTimeout(() => revealMainWindow(state), REVEAL_AFTER_MS);
  await loadStartPage(host, window);
}

/** Returns the page's origin. Unless a development server serves the page, the host begins to serve it here. */
export function resolveRendererOrigin(host: DesktopHost): string {
  return host.runMode.devRendererUrl?.replace(/\/$/, '') ?? startPackagedRendererOrigin(host);
}

/** Serves the page's files on the app's own URL scheme, and returns its origin. Throws if the index page is missing. */
function startPackagedRendererOrigin(host: DesktopHost): string {
  const staticDir = resolveRendererDistDir(host.scriptDir, host.process.resourcesPath);
  const indexPath = path.join(staticDir, 'index.html');
  if (!isFile(indexPath)) throw new StartupError(`找不到桌面页面文件: ${indexPath}`);
  registerAppProtocolHandler(host.shell.protocol, staticDir, host.process.env);
  return APP_PROTOCOL_ORIGIN;
}

export function startPageUrl(origin: string): string {
  return /^https?:/.test(origin) ? `${origin}/` : APP_START_URL;
}

function openHiddenWindow({ shell, state, process, scriptDir }: DesktopHost): BrowserWindow {
  const { bounds, minimumSize, maximized } = loadWindowBounds(shell.app, shell.screen);
  const window = new shell.BrowserWindow({
    ...bounds,
    minWidth: minimumSize.width,
    minHeight: minimumSize.height,
    show: false,
    ...windowChromeOptions(process.platform),
    webPreferences: {
      preload: path.join(scriptDir, 'preload.cjs'),
      contextIsolation: true,
      nodeIntegration: false,
      // On Windows, a sandboxed page can't reach the app's own URL scheme or loopback addresses.
      sandbox: false,
      spellcheck: false,
      webviewTag: true,
      // The page must keep up with running answers while the window is hidden.
      backgroundThrottling: false,
    },
  });
  state.setMainWindow(window);
  if (maximized) maximizeWhenShown(window);
  return window;
}

function attachCloseHandlers({ shell, state, subsystems }: DesktopHost, window: BrowserWindow): void {
  window.on('close', (event) => {
    if (mainPage(state) === null) return;
    writeWindowStateFromFile(window, windowStateFilePath(shell.app));
    if (state.trayLifecycle?.handleWindowClose(event, state.isQuittingApplication)) return window.hide();
    if (state.isQuittingApplication || !subsystems.hasUnstoredText()) return;
    // The page's text would be lost with the window. When the application quits, the user is asked first.
    event.preventDefault();
    shell.app.quit();
  });
  window.on('session-end', () => {
    state.markQuitting();
    shell.app.quit();
    // Windows may end the process when this handler returns, so the engine must be stopped here without waiting.
    subsystems.endDshSidecarAtOnce();
  });
  window.on('closed', () => state.setMainWindow(null));
}

function reloadPageOnCrash({ state, clock }: DesktopHost, window: BrowserWindow): void {
  let reloadTimes: number[] = [];
  window.webContents.on('render-process-gone', (_event, { reason }) => {
    console.error(`[window] page process gone: ${reason}`);
    const now = clock.now();
    reloadTimes = reloadTimes.filter((time) => now - time < 60_000);
    if (state.isQuittingApplication || reloadTimes.length === MAX_RELOADS_A_MINUTE) return;
    reloadTimes.push(now);
    window.webContents.reload();
  });
}

async function loadStartPage(host: DesktopHost, window: BrowserWindow): Promise<void> {
  const url = startPageUrl(host.state.currentRendererOrigin);
  const page = window.webContents;
  let isFirstLoadCompleted = false;
  page.on('did-fail-load', (_event, code, description, failedUrl, isMainFrame) => {
    if (!isFirstLoadCompleted || !isMainFrame || code === LOAD_ABORTED) return;
    host.reportStartupFailure(`页面加载失败 (${code}) ${description}\n${failedUrl}`);
  });
  try {
    await window.loadURL(url);
  } catch (error) {
    // This isn't a failure if the page has already gone on to another address, or if the window was closed while
    // loading. Check the page, not the window: the page is destroyed first.
    const wasAborted = (error as { errno?: number }).errno === LOAD_ABORTED;
    if (!wasAborted && !page.isDestroyed()) throw new StartupError(`${stackOrMessage(error)}\n地址: ${url}`);
  }
  isFirstLoadCompleted = true;
}

/** Opens links to other web sites in the system's browser, and adapts the page's zoom to the window's size. */
export function attachWindowGuards(host: DesktopHost, window: BrowserWindow): void {
  const { shell, state, process } = host;
  const page = window.webContents;
  // Removes Electron's name and version, so that web servers treat the page like a page in an ordinary browser.
  page.setUserAgent(page.getUserAgent().replaceAll(/ Electron\/\S+/g, ''));
  keepNativeWindowTitleBlank(window);

  function adaptZoom(): void {
    const [width, height] = window.getContentSize() as [number, number];
    const zoom = resolveAdaptiveZoom(width, height);
    if (shouldApplyAdaptiveZoom(page.getZoomFactor(), zoom)) page.setZoomFactor(zoom);
    publishWindowChrome(window, process.platform);
  }
  adaptZoom();
  window.on('resize', adaptZoom);
  page.on('did-finish-load', adaptZoom);

  const isInApp = (url: string) => hasOrigin(url, state.currentRendererOrigin);

  page.setWindowOpenHandler(({ url }) => {
    if (isInApp(url)) pushToPage(page, 'onOpenInWindow', url);
    else openInBrowser(host, url);
    return { action: 'deny' };
  });

  function guardNavigation(details: Electron.Event<{ url: string; isMainFrame: boolean }>): void {
    if (!details.isMainFrame || isInApp(details.url) || details.url.startsWith('devtools://')) return;
    details.preventDefault();
    openInBrowser(host, details.url);
  }
  page.on('will-navigate', guardNavigation);
  page.on('will-redirect', guardNavigation);

  attachEditContextMenu(window, shell.Menu, process.platform === 'darwin');
}

function openInBrowser({ shell }: DesktopHost, url: string): void {
  if (!isSafeExternalUrl(url)) return;
  shell.shell.openExternal(url).catch((error) => console.error('[window] external link not opened:', error));
}
