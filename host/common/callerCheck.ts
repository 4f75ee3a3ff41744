// Who may call: the one rule behind every request channel of the host. Only the main frame of the live main
// window's page may, and only while it shows the UI's own origin. The channels differ in what they answer to
// anybody else.

/** The parts of the shell's page, frame and window that the rule looks at. */
export interface CallerFrame {
  readonly url: string;
}
export interface CallerPage {
  isDestroyed(): boolean;
  readonly mainFrame: CallerFrame | null;
}
export interface CallerWindow {
  isDestroyed(): boolean;
  readonly webContents: CallerPage;
}

/** Where a request comes from, as the shell reports it. */
export interface Caller {
  readonly sender: unknown;
  readonly senderFrame: CallerFrame | null;
}

/** Why a caller is refused, in the order of the tests. */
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
 * The origin of a URL, or null where it has none. The standard calls the origin of the app scheme opaque, so
 * there scheme and host stand in for it.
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

/** Tells why the caller is refused, or null when it may call. `page` is that of the main window. */
export function findCallerRefusal(
  caller: Caller,
  page: CallerPage | null,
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

/** The page of a window that still lives; a destroyed window no longer answers for its page. */
export function livePageOf<W extends CallerWindow>(window: W | null): W['webContents'] | null {
  return window === null || window.isDestroyed() ? null : window.webContents;
}

/** The main window, for a request that it may make; throws for every other caller. */
export function trustedWindow<W extends CallerWindow>(
  caller: Caller,
  mainWindow: W | null,
  trustedOrigin: string,
): W {
  if (mainWindow === null || findCallerRefusal(caller, livePageOf(mainWindow), trustedOrigin) !== null) {
    throw new Error('Untrusted window chrome caller');
  }
  return mainWindow;
}
