// Checks who sends a request to the host. Requests are allowed only from the main frame of the open main window, and
// only while its page has the UI's own origin.

/** The parts of Electron's frame, page and window that the check needs. */
export interface FrameLike {
  readonly url: string;
}
export interface PageLike {
  isDestroyed(): boolean;
  readonly mainFrame: FrameLike | null;
}
export interface WindowLike {
  isDestroyed(): boolean;
  readonly webContents: PageLike;
}

/** The sender of a request, as Electron reports it. */
export interface Caller {
  readonly sender: unknown;
  readonly senderFrame: FrameLike | null;
}

/** Why a request is refused. The reasons are checked in this order. */
export type CallerRefusal =
  | 'main window unavailable'
  | 'main window destroyed'
  | 'sender is not the main window page'
  | 'sender frame missing'
  | 'main frame reference unavailable'
  | 'sender frame is not the main frame'
  | 'trusted origin not configured'
  | 'origin mismatch';

/**
 * Returns the origin of a URL, or null if the URL has no host. For the app's own scheme, `URL` returns the origin
 * "null", so the origin is built from scheme and host.
 */
export function originOf(url: string): string | null {
  if (!URL.canParse(url)) return null;
  const { origin, protocol, host } = new URL(url);
  if (host === '') return null;
  return origin === 'null' ? `${protocol}//${host}` : origin;
}

export function hasOrigin(url: string, origin: string): boolean {
  const expectedOrigin = originOf(origin);
  return expectedOrigin !== null && originOf(url) === expectedOrigin;
}

/** Returns why the request is refused, or null if it is allowed. `page` is the main window's page. */
export function findCallerRefusal(
  caller: Caller,
  page: PageLike | null,
  trustedOrigin: string,
): CallerRefusal | null {
  if (page === null) return 'main window unavailable';
  if (page.isDestroyed()) return 'main window destroyed';
  if (caller.sender !== page) return 'sender is not the main window page';
  if (!caller.senderFrame) return 'sender frame missing';
  if (!page.mainFrame) return 'main frame reference unavailable';
  if (caller.senderFrame !== page.mainFrame) return 'sender frame is not the main frame';
  if (originOf(trustedOrigin) === null) return 'trusted origin not configured';
  if (!hasOrigin(caller.senderFrame.url, trustedOrigin)) return 'origin mismatch';
  return null;
}

/** Returns the window's page, or null if the window is missing or closed. */
export function livePageOf<W extends WindowLike>(window: W | null): W['webContents'] | null {
  return window === null || window.isDestroyed() ? null : window.webContents;
}

/** Returns the main window if the request comes from its page. Throws for any other sender. */
export function trustedWindow<W extends WindowLike>(
  caller: Caller,
  mainWindow: W | null,
  trustedOrigin: string,
): W {
  if (mainWindow === null || findCallerRefusal(caller, livePageOf(mainWindow), trustedOrigin) !== null) {
    throw new Error('Untrusted window chrome caller');
  }
  return mainWindow;
}
