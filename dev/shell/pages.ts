// Stands in for Electron's `webContents`: the page of a window, or a guest, which is a web page embedded in a window.
// Handles loading, size, zoom, messages and edit actions. For links that the page itself follows, see navigation.ts.
import { EventEmitter } from 'node:events';
import type { Rectangle, WebContents, WebFrameMain } from 'electron';
import type { CDPSession, Page } from 'playwright-core';
import { app } from './app.ts';
import { openPage } from './browser.ts';
import { createMessageSender } from './pages/channels.ts';
import { handleDownload } from './pages/downloads.ts';
import { frameOf } from './pages/frames.ts';
import { parseLoadError, watchNavigation } from './pages/navigation.ts';
import { pack } from './pages/packing.ts';
import { connectToHost } from './pages/pageLink.ts';
import { fromBrowserUrl, toBrowserUrl } from './schemes.ts';
import { type StandInSession, session } from './sessions.ts';
import { settings } from './settings.ts';

type EditMember = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectAll';
type LoadMember = 'getURL' | 'loadURL' | 'reload' | 'isLoading' | 'setWindowOpenHandler';
type ViewMember =
  'userAgent' | 'getUserAgent' | 'setUserAgent' | 'zoomFactor' | 'getZoomFactor' | 'setZoomFactor';
type UsedMember = EditMember | LoadMember | ViewMember | 'id' | 'isDestroyed' | 'send' | 'toggleDevTools';

export interface PageOptions {
  bounds: Rectangle;
  /** The file with the script that runs before the page's own scripts. */
  preload?: string | undefined;
  /** Set only for a guest. A guest can't send messages to the host. */
  guestSession?: StandInSession;
}

let pageCount = 0;

export class StandInPage extends EventEmitter implements Pick<WebContents, UsedMember> {
  readonly id = ++pageCount;
  readonly session: StandInSession;
  /** The page in the browser, or null until it is open. */
  browserPage: Page | null = null;
  /** Sends messages to the page and its frames, in order. */
  readonly sendToPage = createMessageSender();
  /** True if the next document was requested by the host, and not by a link or script in the page. */
  isLoadedByHost = false;
  windowOpenHandler: Parameters<WebContents['setWindowOpenHandler']>[0] = () => ({ action: 'allow' });

  #openedPage: Promise<Page>;
  #cdp: CDPSession | null = null;
  #isDestroyed = false;
  #isLoading = true;
  #userAgent = app.userAgentFallback;
  #zoom = 1;
  #bounds: Rectangle;

  constructor({ bounds, preload, guestSession }: PageOptions) {
    super();
    this.session = guestSession ?? session.defaultSession;
    this.#bounds = bounds;
    this.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
      if (isMainFrame && !isSameDocument) this.#isLoading = true;
    });
    this.#openedPage = this.#open(preload);
    // If the page can't be opened, `loadURL` reports the error. Without this line, the error would also end the process
    // as an unhandled rejection.
    this.#openedPage.catch(() => {});
  }

  get mainFrame(): WebFrameMain {
    if (!this.browserPage) throw new Error('The page has no frame yet');
    return frameOf(this.browserPage.mainFrame());
  }
  isDestroyed = () => this.#isDestroyed;
  isLoading = () => this.#isLoading;
  getURL = () => fromBrowserUrl(this.browserPage?.url() ?? '');

  /**
   * Loads a page for the host, without the "will-navigate" event that a click on a link causes. Resolves when the page
   * has loaded.
   */
  async loadURL(url: string): Promise<void> {
    const page = await this.#openedPage;
    this.isLoadedByHost = true;
    try {
      // Playwright records the call stack and reads the source maps of all files in it. In a new task, the stack
      // doesn't contain the host, whose source map is large.
      await new Promise((resolve) => {
        setImmediate(() => resolve(page.goto(toBrowserUrl(url), { timeout: 0 })));
      });
    } catch (error) {
      const { name, code } = parseLoadError(`${error}`);
      throw Object.assign(new Error(`${name} (${code}) loading '${url}'`), { errno: code, code: name, url });
    }
  }

  reload() {
    this.isLoadedByHost = true;
    this.browserPage?.reload({ timeout: 0 }).catch(() => {});
  }

  setWindowOpenHandler(handler: typeof this.windowOpenHandler) {
    this.windowOpenHandler = handler;
  }

  send(channel: string, ...args: unknown[]) {
    const message = { kind: 'push' as const, channel, ...pack(args) };
    if (this.browserPage && !this.#isDestroyed) this.sendToPage(this.browserPage.mainFrame(), message);
  }

  get userAgent() {
    return this.#userAgent;
  }
  set userAgent(userAgent: string) {
    this.#userAgent = userAgent;
    this.#cdp?.send('Emulation.setUserAgentOverride', { userAgent }).catch(() => {});
  }
  getUserAgent = () => this.#userAgent;
  setUserAgent = (userAgent: string) => {
    this.userAgent = userAgent;
  };

  get zoomFactor() {
    return this.#zoom;
  }
  set zoomFactor(factor: number) {
    this.#zoom = factor;
    void this.#applyViewportSize();
  }
  getZoomFactor = () => this.#zoom;
  setZoomFactor = (factor: number) => {
    this.zoomFactor = factor;
  };

  setBounds(bounds: Rectangle) {
    this.#bounds = bounds;
    void this.#applyViewportSize();
    void this.#applyWindowBounds();
  }

  /** Makes the page believe that it has lost the focus. The browser's window itself doesn't change. */
  loseFocus() {
    const blur = 'document.activeElement?.blur(); dispatchEvent(new Event("blur"))';
    this.browserPage?.evaluate(blur).catch(() => {});
  }

  toggleDevTools() {}
  undo = () => this.#pressKeys('ControlOrMeta+z');
  redo = () => this.#pressKeys('ControlOrMeta+Shift+z');
  cut = () => this.#pressKeys('ControlOrMeta+x');
  copy = () => this.#pressKeys('ControlOrMeta+c');
  paste = () => this.#pressKeys('ControlOrMeta+v');
  pasteAndMatchStyle = () => this.#pressKeys('ControlOrMeta+Shift+v');
  delete = () => this.#pressKeys('Delete');
  selectAll = () => this.#pressKeys('ControlOrMeta+a');

  close() {
    this.#markDestroyed();
    // If the page is still opening, it is closed as soon as it is open.
    this.#openedPage.then((page) => page.close()).catch(() => {});
  }

  async #open(preload: string | undefined): Promise<Page> {
    const page = await openPage(this.session);
    this.#cdp = await page.context().newCDPSession(page);
    this.browserPage = page;
    if (this.session === session.defaultSession) await connectToHost(this, page, this.#cdp, preload);
    await Promise.all([
      this.#applyViewportSize(),
      this.#applyWindowBounds(),
      watchNavigation(this, page, this.#cdp),
    ]);
    this.userAgent = this.#userAgent;
    page.on('load', () => {
      this.#isLoading = false;
      void this.session.applyPermissions(this, page);
      this.emit('did-finish-load', {});
    });
    page.on('download', (download) => handleDownload(this, download));
    page.on('crash', () => this.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 }));
    page.on('close', () => this.#markDestroyed());
    return page;
  }

  /** Sets the page's size. A page that is zoomed out gets more space than the window has. */
  async #applyViewportSize() {
    const { width, height } = this.#bounds;
    const viewport = { width: Math.round(width / this.#zoom), height: Math.round(height / this.#zoom) };
    if (this.browserPage?.viewportSize()) await this.browserPage.setViewportSize(viewport).catch(() => {});
  }

  /** Moves and resizes the browser's window, but not beyond the edges of the screen. */
  async #applyWindowBounds() {
    if (settings.isHeadless || !this.#cdp) return;
    const expression = '[screen.availWidth, screen.availHeight]';
    const { result } = await this.#cdp.send('Runtime.evaluate', { expression, returnByValue: true });
    const [roomWidth, roomHeight] = result.value as [number, number];
    const width = Math.min(this.#bounds.width, roomWidth);
    const height = Math.min(this.#bounds.height, roomHeight);
    const left = Math.min(this.#bounds.x, roomWidth - width);
    const top = Math.min(this.#bounds.y, roomHeight - height);
    const { windowId } = await this.#cdp.send('Browser.getWindowForTarget');
    await this.#cdp.send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } });
  }

  #pressKeys(keys: string) {
    this.browserPage?.keyboard.press(keys).catch(() => {});
  }

  #markDestroyed() {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.emit('destroyed');
  }
}
