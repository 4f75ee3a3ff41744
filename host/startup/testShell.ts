// A stand-in for Electron in tests. It records the host's calls, and tests can emit Electron's events.
import { EventEmitter } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { type Clock, realClock } from '../common/clock.ts';
import type { HostPlatform, HostProcess } from '../common/platform.ts';
import { createSubsystems, type Subsystems } from '../subsystems.ts';
import { startApplication } from './startApplication.ts';

/**
 * What a test can change about the run. Without options, it is an unpackaged development run on
 * Linux that gets the lock.
 */
export interface TestShellOptions {
  platform?: NodeJS.Platform;
  /**
   * Added to an environment that already has the address of a development server. Pass an empty
   * MORVELIN_RENDERER_URL to remove it.
   */
  env?: NodeJS.ProcessEnv;
  argv?: string[];
  execPath?: string;
  isPackaged?: boolean;
  hasLock?: boolean;
  clock?: Clock;
  /** Where the host finds an icon for the tray. */
  icon?: 'file' | 'executable' | 'none';
  /** Runs before the host starts; `folder` will hold the application's data and packaged resources. */
  prepare?: (folder: string, env: NodeJS.ProcessEnv) => void;
  /** Replaces the main window's `loadURL`, for example to make it fail. */
  loadURL?: () => Promise<void>;
  /** Resolves when the user closes the error message. Without this, the message is closed at once. */
  boxClosed?: Promise<void>;
  /** The buttons that the user clicks in the next message boxes. */
  chosenButtons?: number[];
  /**
   * These replace services after the recorder was put around them, so their calls don't appear in
   * `calls`.
   */
  subsystems?: Partial<Subsystems>;
}

/** These services aren't started: they would keep running after the test, and have tests of their own. */
const DISABLED_SERVICES = {
  initLocalWorkspace: () => {},
  initDshSidecar: () => null as never,
  startGrayscalePolicySync: () => {},
} satisfies Partial<Subsystems>;

/** Starts the host with a stand-in for Electron that records its calls. */
export function startRecorded(options: TestShellOptions = {}) {
  const folder = mkdtempSync(path.join(tmpdir(), 'host-start-'));
  const calls: string[] = [];
  // Joins name and details with spaces: `('exit', 0)` becomes `exit 0`. An undefined detail
  // becomes an empty string.
  const recordCall = (name: string, ...details: unknown[]) => void calls.push([name, ...details].join(' '));
  const windows: RecordedWindow[] = [];
  /** The host's handlers for the page's requests, by channel. */
  const requests = new Map<string, (event: unknown, payload?: unknown) => unknown>();
  // `whenReady` gives out this promise, while `isReady` answers from the flag below. `becomeReady`
  // has to change both.
  const ready = Promise.withResolvers<void>();
  let isReady = false;
  let trayMenu: MenuEntry[] = [];
  // On Windows, notifications appear only after the application has set its model id.
  // `setAppUserModelId` therefore turns them on, and a host that forgets it shows no `notice`.
  let canNotify = options.platform !== 'win32';
  const pathsByName: Record<string, string> = { appData: folder, userData: path.join(folder, 'Hollarvine') };

  const app = Object.assign(new EventEmitter(), {
    isPackaged: options.isPackaged ?? false,
    commandLine: {
      appendSwitch: (name: string, value?: string) =>
        recordCall('switch', value === undefined ? name : `${name}=${value}`),
    },
    setName: () => {},
    getName: () => 'Hollarvine',
    getVersion: () => '1.2.3',
    getPath: (name: string) => pathsByName[name],
    getAppPath: () => folder,
    getFileIcon: async () => createIcon(options.icon === 'executable'),
    setAboutPanelOptions: () => {},
    setAppUserModelId() {
      canNotify = true;
    },
    setPath(name: string, value: string) {
      pathsByName[name] = value;
    },
    disableHardwareAcceleration: () => recordCall('no hardware acceleration'),
    requestSingleInstanceLock() {
      recordCall('lock');
      return options.hasLock ?? true;
    },
    isReady: () => isReady,
    whenReady: () => ready.promise,
    relaunch: ({ execPath }: { execPath: string }) => recordCall('relaunch', execPath),
    // Only recorded: the host goes on after `exit` and `quit`, so it has to return by itself.
    exit: (code = 0) => recordCall('exit', code),
    // Emits `before-quit` synchronously, like a real request to quit. If the host prevents it,
    // `quit held back` follows in the list; if not, nothing more happens, and the process stays.
    quit() {
      recordCall('quit');
      app.emit('before-quit', { preventDefault: () => recordCall('quit held back') });
    },
  });

  const defaultSession = Object.assign(new EventEmitter(), {
    setProxy: async (proxy: { mode: string }) => recordCall('proxy', proxy.mode),
    // The host's handlers are kept in `permission`, where tests can call them as Chromium would.
    // Until then, the request handler does nothing and the check refuses.
    setPermissionRequestHandler(handler: typeof permission.request) {
      permission.request = handler;
    },
    setPermissionCheckHandler(handler: typeof permission.check) {
      permission.check = handler;
    },
  });
  // An `EventEmitter` emits `newListener` when a listener is added. This records the moment when
  // the host starts to watch downloads.
  defaultSession.on('newListener', (event) => event === 'will-download' && recordCall('downloads'));
  const permission = {
    request: (_page: unknown, _name: string, _decide: (granted: boolean) => void, _details: object) => {},
    check: (_page: unknown, _name: string, _origin: string): boolean => false,
  };

  const shell = {
    app,
    session: { defaultSession },
    protocol: {
      registerSchemesAsPrivileged: () => recordCall('app scheme'),
      isProtocolHandled: () => false,
      handle: () => {},
    },
    dialog: {
      // This box blocks the whole process while it is open. That is acceptable only before
      // Electron is ready, so later uses get another name and don't match a test that expects
      // `box`.
      showErrorBox: (title: string, content: string) =>
        recordCall(isReady ? 'everything waits for the box' : 'box', title, content),
      async showMessageBox(...args: unknown[]) {
        // A parent window may come before the options, so the options are the last argument.
        const { title, message, detail } = args.at(-1) as Record<'title' | 'message' | 'detail', string>;
        // Recorded before the wait, so a test can see that the box is open.
        recordCall('box', title ?? message, detail);
        await options.boxClosed;
        // Takes the answers one by one. When none are left, the first button (0) is clicked.
        return { response: options.chosenButtons?.shift() ?? 0 };
      },
    },
    ipcMain: {
      handle: (channel: string, listener: (event: unknown, payload?: unknown) => unknown) =>
        requests.set(channel, listener),
    },
    shell: { openExternal: async (url: string) => recordCall('browser', url) },
    screen: { getPrimaryDisplay: () => ({ workArea: { x: 0, y: 0, width: 1920, height: 1040 } }) },
    nativeImage: { createFromPath: () => createIcon((options.icon ?? 'file') === 'file') },
    Menu: {
      // The menu is just its template. `setContextMenu` keeps it, and `chooseInTray` finds its
      // entries by label.
      buildFromTemplate: (entries: MenuEntry[]) => entries,
      setApplicationMenu: () => recordCall('menu'),
    },
    Tray: class extends EventEmitter {
      setToolTip() {}
      setContextMenu(entries: MenuEntry[]) {
        trayMenu = entries;
      }
    },
    Notification: class extends EventEmitter {
      static isSupported = () => true;
      readonly title: string;
      constructor({ title }: { title: string }) {
        super();
        this.title = title;
      }
      show = () => canNotify && recordCall('notice', this.title);
    },
    BrowserWindow: class extends RecordedWindow {
      constructor() {
        super(recordCall, options.loadURL ?? (async () => {}));
        recordCall('window');
        // Closed windows stay in the list, so the index of a window never changes: the second one
        // opened is `windows[1]`.
        windows.push(this);
      }
    },
  };

  // A separate environment object: what the host does to PATH doesn't reach the process that runs
  // the tests.
  const process = Object.assign(new EventEmitter(), {
    platform: options.platform ?? 'linux',
    env: { MORVELIN_RENDERER_URL: 'http://localhost:5173/', ...options.env } as NodeJS.ProcessEnv,
    argv: options.argv ?? [],
    execPath: options.execPath ?? '/opt/hollarvine/hollarvine',
    resourcesPath: folder,
    stdout: new EventEmitter(),
    stderr: new EventEmitter(),
  });
  const platform = {
    shell,
    process: process as unknown as HostProcess,
    scriptDir: path.join(folder, 'build/host'),
    clock: options.clock ?? realClock,
  } as unknown as HostPlatform;
  // Gets the same `env` object that the host reads, so changes made here take effect.
  options.prepare?.(folder, process.env);
  // The order decides. The disabled services are inside the recorder and so still appear in
  // `calls`; what follows the spread replaces recorded services with unrecorded ones.
  const subsystems = {
    ...recordSubsystemCalls({ ...createSubsystems(platform), ...DISABLED_SERVICES }, recordCall),
    hasUnstoredText: () => false,
    ...options.subsystems,
  };
  // Runs the first steps to their end. Services and windows follow only after `becomeReady`.
  startApplication(platform, subsystems);

  return {
    folder,
    calls,
    app,
    process,
    windows,
    requests,
    permission,
    // Looked up at each call, as the host may have moved the folder with `setPath`.
    userData: () => pathsByName['userData'] as string,
    chooseInTray: (label: string) => trayMenu.find((entry) => entry.label === label)?.click?.(),
    /** Tells the host that Electron is ready, and waits until the host has started its services. */
    async becomeReady() {
      // Set before the promise resolves, so that the code which waits for it already sees
      // `isReady()` as true.
      isReady = true;
      ready.resolve();
      await settled();
    },
    // Called at the end of a block that declares the result with `using`, also when an assertion
    // fails.
    [Symbol.dispose]: () => rmSync(folder, { recursive: true }),
  };
}

interface MenuEntry {
  label?: string;
  click?: () => void;
}

function createIcon(isFound: boolean) {
  const icon = {
    isEmpty: () => !isFound,
    getSize: () => ({ width: 256, height: 256 }),
    // Gives back the same icon, so its size stays 256 whatever was asked for.
    resize: () => icon,
  };
  return icon;
}

/** Waits until all pending promise callbacks have run. */
export function settled(): Promise<void> {
  // Node empties the queue of promise callbacks, including those added meanwhile, before it runs
  // an immediate.
  return new Promise((resolve) => setImmediate(resolve));
}

/**
 * Wraps each service so that its name is recorded before the call. A service that throws is thus
 * in the list too. Arguments and results pass through unchanged.
 */
function recordSubsystemCalls(subsystems: Subsystems, recordCall: (name: string) => void): Subsystems {
  const wrapped = Object.entries(subsystems).map(([name, call]) => [
    name,
    (...given: never[]) => {
      recordCall(name);
      return (call as (...given: never[]) => unknown)(...given);
    },
  ]);
  return Object.fromEntries(wrapped);
}

/**
 * A window without a screen. Most actions are only recorded and don't change its state: after
 * `hide`, for example, `isVisible` is still true. Tests set `minimized` themselves.
 */
class RecordedWindow extends EventEmitter {
  isGone = false;
  minimized = false;
  readonly webContents = Object.assign(new EventEmitter(), {
    mainFrame: { url: 'http://localhost:5173/' },
    userAgent: 'Mozilla/5.0 Chrome/150.0 Electron/45.0.0 Safari/537.36',
    openWindow: (_request: { url: string }): unknown => null,
    // The page is gone together with its window, as both read the same flag.
    isDestroyed: () => this.isGone,
    getUserAgent: () => this.webContents.userAgent,
    setUserAgent: (userAgent: string) => {
      this.webContents.userAgent = userAgent;
    },
    getZoomFactor: () => 1,
    setZoomFactor: () => {},
    setWindowOpenHandler: (handler: (request: { url: string }) => unknown) => {
      // Keeps the host's handler, so a test can call `openWindow` as if the page had opened a
      // link.
      this.webContents.openWindow = handler;
    },
    send: (channel: string, payload: unknown) => this.recordCall('push', channel, payload),
    reload: () => this.recordCall('reload'),
  });

  readonly recordCall: (name: string, ...details: unknown[]) => void;
  readonly loadURL: (url: string) => Promise<void>;
  constructor(recordCall: RecordedWindow['recordCall'], loadURL: RecordedWindow['loadURL']) {
    super();
    this.recordCall = recordCall;
    this.loadURL = loadURL;
  }
  isDestroyed = () => this.isGone;
  isMinimized = () => this.minimized;
  restore = () => this.recordCall('restore');
  show = () => this.recordCall('show');
  maximize = () => this.recordCall('maximize');
  focus = () => this.recordCall('focus');
  hide = () => this.recordCall('hide');
  isVisible = () => true;
  isMaximized = () => false;
  getBounds = () => ({ x: 240, y: 70, width: 1440, height: 900 });
  getContentSize = () => [1440, 900];
  setTitle = () => {};
  /** Closes the window as the user would, unless the host prevents this. */
  close() {
    let isPrevented = false;
    // Listeners run synchronously, so the answer is known as soon as `emit` returns.
    this.emit('close', {
      preventDefault() {
        isPrevented = true;
      },
    });
    if (isPrevented) return;
    // Set before `closed` is emitted: its listeners must already see the window as destroyed.
    this.isGone = true;
    this.emit('closed');
  }
}
