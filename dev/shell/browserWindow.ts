// Stands in for Electron's windows: size and position, shown or hidden, and the events from creation to closing.
import { EventEmitter } from 'node:events';
import path from 'node:path';
import type {
  BrowserWindowConstructorOptions,
  BrowserWindow as ElectronWindow,
  Rectangle,
  TitleBarOverlayOptions,
} from 'electron';
import { app, type Closable, openWindows } from './app.ts';
import { heldBack } from './events.ts';
import { StandInPage } from './pages.ts';
import { printFromShell } from './say.ts';
import { settings } from './settings.ts';
import { screen } from './system.ts';

/**
 * `BrowserWindow` is checked against these members with Electron's signatures, as `StandInApp` is
 * in app.ts.
 */
type UsedMember =
  | 'id'
  | 'close'
  | 'destroy'
  | 'isDestroyed'
  | 'show'
  | 'hide'
  | 'isVisible'
  | 'focus'
  | 'isFocused'
  | 'minimize'
  | 'restore'
  | 'isMinimized'
  | 'maximize'
  | 'unmaximize'
  | 'isMaximized'
  | 'getBounds'
  | 'setBounds'
  | 'getContentSize'
  | 'setTitle'
  | 'getTitle'
  | 'setBackgroundColor'
  | 'getBackgroundColor'
  | 'setTitleBarOverlay'
  | 'loadURL';

/**
 * The window keeps its own size, state and title, and passes on to its page what has to be seen.
 * News comes back as events of `webContents`, which the constructor turns into window events.
 * Every way of closing ends in `destroy`, which reports to `app`.
 */
export class BrowserWindow extends EventEmitter implements Pick<ElectronWindow, UsedMember>, Closable {
  static #windowCount = 0;
  static getAllWindows = () => [...openWindows] as BrowserWindow[];
  /**
   * No real focus is tracked: every visible window counts as focused, and this returns the one
   * opened first.
   */
  static getFocusedWindow = () => BrowserWindow.getAllWindows().find((window) => window.isVisible()) ?? null;
  static fromWebContents = (page: StandInPage) =>
    BrowserWindow.getAllWindows().find((window) => window.webContents === page) ?? null;

  readonly id = ++BrowserWindow.#windowCount;
  readonly webContents: StandInPage;
  titleBarOverlay: TitleBarOverlayOptions | null;

  #bounds: Rectangle;
  /**
   * Independent of `#isShown`: a minimized window still counts as visible.
   */
  #state: 'normal' | 'minimized' | 'maximized' = 'normal';
  #isShown: boolean;
  #isDestroyed = false;
  #title: string;
  #backgroundColor: string;

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super();
    const { workArea } = screen.getPrimaryDisplay();
    const { width = 800, height = 600, titleBarOverlay, webPreferences } = options;
    // Without a position, the window is centred: 800 x 600 in a work area of 1280 x 800 gives x =
    // 240 and y = 100.
    const { x = Math.round((workArea.width - width) / 2), y = Math.round((workArea.height - height) / 2) } =
      options;
    this.#bounds = { x, y, width, height };
    this.#isShown = options.show ?? true;
    this.#title = options.title ?? app.name;
    this.#backgroundColor = options.backgroundColor ?? '#FFFFFF';
    // Electron also accepts `true` here. Only an object with details is kept.
    this.titleBarOverlay = typeof titleBarOverlay === 'object' ? titleBarOverlay : null;
    this.webContents = new StandInPage({ preload: webPreferences?.preload, bounds: this.#bounds });
    openWindows.add(this);

    this.webContents.once('painted', () => this.emit('ready-to-show', {}));
    this.webContents.on('dom-ready', () => void this.#updateTitle());
    // If the user has closed the browser's window, a listener can no longer prevent this.
    this.webContents.on('destroyed', () => {
      // Listeners still get "close", for instance to save something, but with an event whose
      // `preventDefault` does nothing. After `destroy` the flag is set, so "close" isn't emitted a
      // second time.
      if (!this.#isDestroyed) this.emit('close', { preventDefault() {}, defaultPrevented: false });
      this.destroy();
    });
    this.webContents.on('moved-by-user', (bounds: Rectangle) => {
      // Only noted, not applied: the page already has these bounds, so there is nothing to send
      // back to it.
      this.#bounds = bounds;
      this.emit('resize');
    });
    if (settings.isHeadless && settings.pictureFile)
      this.webContents.once('did-finish-load', () => void this.#savePicture());
  }

  loadURL = (url: string) => this.webContents.loadURL(url);

  close() {
    // `heldBack` asks the "close" listeners. If one objects, the window stays in `openWindows`,
    // which is how `quit` notices.
    if (!this.#isDestroyed && !heldBack(this, 'close')) this.destroy();
  }
  destroy() {
    if (this.#isDestroyed) return;
    // Set first, because closing the page can lead back here through its "destroyed" event.
    this.#isDestroyed = true;
    // Must come before `handleWindowClosed`, which looks at how many windows are left. The
    // "closed" listeners run before that call, so they may open another window and keep the
    // application going.
    openWindows.delete(this);
    this.webContents.close();
    this.emit('closed');
    app.handleWindowClosed();
  }
  isDestroyed = () => this.#isDestroyed;
  /**
   * For tests: simulates that the user shuts down Windows. The process ends as soon as the listeners return, even if
   * they have started something that takes longer.
   */
  endUserSession() {
    this.emit('session-end', { reasons: ['shutdown'] });
    process.exit();
  }

  show() {
    this.#isShown = true;
    this.emit('show');
  }
  hide() {
    this.#isShown = false;
    // Hiding also takes the focus from the page, so "blur" is emitted before "hide".
    this.webContents.loseFocus();
    this.emit('blur');
    this.emit('hide');
  }
  isVisible = () => this.#isShown && !this.#isDestroyed;
  focus() {
    // The page may not exist yet or may be closed already. Neither must disturb the caller, so
    // errors are dropped.
    if (!settings.isHeadless) this.webContents.browserPage?.bringToFront().catch(() => {});
    this.emit('focus');
  }
  isFocused = () => this.isVisible();

  minimize() {
    this.#state = 'minimized';
    this.emit('minimize');
  }
  restore() {
    // A window that isn't minimized keeps its state: a maximized one stays maximized.
    if (this.#state === 'minimized') this.#state = 'normal';
    this.emit('restore');
  }
  isMinimized = () => this.#state === 'minimized';
  /** As in Electron, this also shows the window if it is hidden. */
  maximize() {
    // The state must change before `#applyBounds`, which asks `getBounds`. `#bounds` keeps the
    // normal size for `unmaximize`.
    this.#state = 'maximized';
    if (!this.#isShown) this.show();
    this.#applyBounds();
  }
  unmaximize() {
    this.#state = 'normal';
    this.#applyBounds();
  }
  isMaximized = () => this.#state === 'maximized';

  /**
   * Returns a copy of `#bounds`, so that a caller who changes the result doesn't move the window
   * unnoticed.
   */
  getBounds = () => (this.isMaximized() ? screen.getPrimaryDisplay().workArea : { ...this.#bounds });
  setBounds(bounds: Partial<Rectangle>) {
    // Missing values stay as they are: { width: 900 } changes only the width. While the window is
    // maximized, the new bounds are stored but show only after `unmaximize`.
    this.#bounds = { ...this.#bounds, ...bounds };
    this.#applyBounds();
  }
  getContentSize() {
    // The window has no frame of its own here, so its content is as large as the window.
    const { width, height } = this.getBounds();
    return [width, height];
  }

  getTitle = () => this.#title;
  setTitle = (title: string) => {
    this.#title = title;
  };
  getBackgroundColor = () => this.#backgroundColor;
  setBackgroundColor = (color: string) => {
    this.#backgroundColor = color;
  };
  setTitleBarOverlay(overlay: TitleBarOverlayOptions) {
    this.titleBarOverlay = overlay;
  }

  #applyBounds() {
    this.webContents.setBounds(this.getBounds());
    // Emitted on every call, even if the size is the same as before.
    this.emit('resize');
  }

  async #updateTitle() {
    const title = (await this.webContents.browserPage?.title().catch(() => '')) ?? '';
    // A listener can prevent this, and then the title set by the host stays. If the page is gone
    // or can't be asked, the title is empty.
    if (!heldBack(this, 'page-title-updated', {}, title, true)) this.#title = title;
  }

  async #savePicture() {
    // The constructor calls this only if a file is set and the page has loaded, so neither value
    // is missing. The full path is also what gets printed.
    const file = path.resolve(settings.pictureFile!);
    const page = this.webContents.browserPage!;
    // Wait a moment until the page has received its first answers from the host.
    await page.waitForTimeout(500);
    await page.screenshot({ path: file });
    printFromShell(`No display here, so the window is on no screen. A picture of it: ${file}`);
  }
}
