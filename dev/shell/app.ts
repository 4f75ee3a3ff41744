// Stands in for Electron's `app`: names and folders, the lock that allows only one instance, and the events from start
// to exit.
import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { mkdirSync, readFileSync, watch, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import path from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import type { App, CommandLine, RelaunchOptions } from 'electron';
import { takeRunLock } from '../runLock.ts';
import { closeBrowser } from './browser.ts';
import { heldBack } from './events.ts';
import { nativeImage } from './images.ts';
import { settings } from './settings.ts';

type FolderName = Parameters<App['getPath']>[0];
/**
 * The class below is checked against these members with Electron's own signatures. A name added
 * here must be implemented there, or the types no longer match.
 */
type UsedMember =
  | 'name'
  | 'isPackaged'
  | 'getName'
  | 'setName'
  | 'getVersion'
  | 'getAppPath'
  | 'getPath'
  | 'setPath'
  | 'disableHardwareAcceleration'
  | 'requestSingleInstanceLock'
  | 'releaseSingleInstanceLock'
  | 'isReady'
  | 'whenReady'
  | 'quit'
  | 'exit'
  | 'relaunch'
  | 'userAgentFallback'
  | 'setAboutPanelOptions'
  | 'showAboutPanel'
  | 'setAppUserModelId'
  | 'getFileIcon';

/**
 * What the application needs to know of a window. Thanks to this interface, nothing has to be
 * imported here from browserWindow.ts, which itself imports `app`.
 */
export interface Closable {
  /** Closes the window like a click on its close button. A listener can prevent this. */
  close(): void;
  /**
   * Closes the window without asking a listener. It must also take the window out of
   * `openWindows`, since `quit` and `handleWindowClosed` go by the size of that set.
   */
  destroy(): void;
}

/**
 * All open windows. When the last window closes, the application quits, unless there is a listener for
 * "window-all-closed".
 */
export const openWindows = new Set<Closable>();

/**
 * The process must be started in the application's folder: package.json is read from there as soon
 * as this module loads, and a missing file ends the start with an error.
 */
const APPLICATION_FOLDER = process.cwd();
const { productName, version } = JSON.parse(
  readFileSync(path.join(APPLICATION_FOLDER, 'package.json'), 'utf8'),
);

/**
 * `becomeReady` starts the application's life. `quit` asks "before-quit" listeners, then each
 * window, then "will-quit" listeners, and any of them can stop it. `exit` asks nobody: it destroys
 * the windows, emits "quit", closes the browser, releases the lock and ends the process.
 */
class StandInApp extends EventEmitter implements Pick<App, UsedMember> {
  name: string = productName;
  readonly isPackaged = settings.resourcesFolder !== null;
  readonly commandLine = new CommandLineSwitches();
  userAgentFallback =
    'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/150.0.0.0 Electron/45.0.0 Safari/537.36';

  /**
   * Folders chosen with `setPath`. They take precedence over the default ones.
   */
  #folders = new Map<FolderName, string>();
  #lock: DatabaseSync | null = null;
  #ready = Promise.withResolvers<void>();
  #isReady = false;
  /**
   * True while `quit` is under way, and false again once a window or a "will-quit" listener has
   * stopped it. `#isExiting` is never taken back.
   */
  #isQuitting = false;
  #isExiting = false;
  #relaunchOptions: RelaunchOptions | null = null;

  getName = () => this.name;
  setName = (name: string) => {
    this.name = name;
  };
  getVersion = () => version as string;
  getAppPath = () => APPLICATION_FOLDER;
  disableHardwareAcceleration() {}
  setAppUserModelId() {}
  setAboutPanelOptions() {}
  showAboutPanel() {}
  getFileIcon = async () => nativeImage.createEmpty();

  getPath(name: FolderName): string {
    const chosen = this.#folders.get(name);
    if (chosen) return chosen;
    if (name === 'userData') return path.join(this.getPath('appData'), this.name);
    return defaultFolder(name);
  }

  setPath(name: FolderName, folder: string) {
    if (!path.isAbsolute(folder)) throw new Error('Path must be absolute');
    this.#folders.set(name, folder);
  }

  requestSingleInstanceLock(additionalData: object = {}): boolean {
    // Asking again while holding the lock must not add a second watcher, or one start would be
    // reported twice.
    if (this.#lock) return true;
    const folder = this.getPath('userData');
    const secondStartFile = path.join(folder, 'shell-second-start');
    this.#lock = takeRunLock(path.join(folder, 'shell-instance.sqlite'));
    if (!this.#lock) {
      // The file is the message to the process that holds the lock, whose watcher reads it. Even
      // without data it contains {}, so it is never mistaken for an empty file.
      writeFileSync(secondStartFile, JSON.stringify(additionalData));
      return false;
    }
    // The file must exist before it can be watched. This also drops a message that an earlier run
    // left behind.
    writeFileSync(secondStartFile, '');
    // Without `persistent: false`, the watcher alone would keep the process alive.
    watch(secondStartFile, { persistent: false }, () => {
      // One write can trigger this callback several times, sometimes while the file is empty.
      const data = readFileSync(secondStartFile, 'utf8');
      if (data === '') return;
      // Emptying the file marks the message as read. It triggers the callback once more, which
      // then returns at the check above.
      writeFileSync(secondStartFile, '');
      this.emit('second-instance', {}, [], '', JSON.parse(data));
    });
    return true;
  }

  releaseSingleInstanceLock() {
    this.#lock?.close();
    this.#lock = null;
  }

  isReady = () => this.#isReady;
  whenReady = () => this.#ready.promise;

  becomeReady() {
    // `quit` may have been called before this first turn of the event loop. Then "ready" is never
    // emitted and the promise stays pending.
    if (this.#isQuitting) return;
    mkdirSync(this.getPath('userData'), { recursive: true });
    // Set before the event, so that listeners already see `isReady()` as true. They run before
    // whatever awaits `whenReady`.
    this.#isReady = true;
    this.emit('ready', {}, {});
    this.#ready.resolve();
  }

  quit() {
    if (this.#isQuitting || heldBack(this, 'before-quit')) return;
    this.#isQuitting = true;
    // Goes through a copy, because each window that closes removes itself from the set.
    // `handleWindowClosed` does nothing meanwhile, as `#isQuitting` is set.
    for (const window of [...openWindows]) window.close();
    // If a window has prevented its closing, the application doesn't quit.
    if (openWindows.size > 0) this.#isQuitting = false;
    else this.#finishQuitting();
  }

  handleWindowClosed() {
    if (openWindows.size > 0 || this.#isQuitting || this.#isExiting) return;
    // `emit` returns false if nobody listens. With a listener, it is up to that listener whether
    // the application goes on without windows.
    if (!this.emit('window-all-closed')) this.quit();
  }

  exit(code = 0) {
    // Like Electron, end the process immediately if the application isn't ready yet.
    if (!this.#isReady) process.exit(code);
    if (this.#isExiting) return;
    // Must be set before the windows are destroyed: otherwise the last one would start `quit`
    // through `handleWindowClosed`.
    this.#isExiting = true;
    for (const window of [...openWindows]) window.destroy();
    this.emit('quit', {}, code);
    // The order matters. The lock is held until the browser has closed or its time limit is over,
    // because the browser's data lies in the locked folder. The new process starts only after the
    // release, so that it can get the lock.
    closeBrowser().finally(() => {
      this.releaseSingleInstanceLock();
      this.#relaunchIfRequested();
      process.exit(code);
    });
  }

  relaunch(next: RelaunchOptions) {
    this.#relaunchOptions = next;
  }

  #relaunchIfRequested() {
    if (!this.#relaunchOptions) return;
    // The default arguments begin with the script's path, so arguments that are given replace
    // that, too. Node's own flags are passed on in either case.
    const { execPath = process.execPath, args = process.argv.slice(1) } = this.#relaunchOptions;
    spawn(execPath, [...process.execArgv, ...args], { detached: true, stdio: 'ignore' }).unref();
  }

  #finishQuitting() {
    // By now all windows are closed. If a listener prevents the end here, the application runs on
    // without any, and `quit` can be called again.
    if (heldBack(this, 'will-quit')) this.#isQuitting = false;
    else if (this.#isReady) this.exit();
    else setImmediate(() => process.exit());
  }
}

class CommandLineSwitches implements Pick<CommandLine, 'appendSwitch' | 'hasSwitch' | 'getSwitchValue'> {
  #values = new Map<string, string>();
  appendSwitch = (name: string, value = '') => void this.#values.set(name, value);
  hasSwitch = (name: string) => this.#values.has(name);
  /**
   * A missing switch and one without a value both give an empty string; `hasSwitch` tells them
   * apart.
   */
  getSwitchValue = (name: string) => this.#values.get(name) ?? '';
}

function defaultFolder(name: FolderName): string {
  const home = homedir();
  const { env } = process;
  // Undefined on systems other than macOS and Windows, where XDG_CONFIG_HOME or ~/.config is used
  // instead.
  const applicationData = {
    darwin: path.join(home, 'Library/Application Support'),
    win32: env.APPDATA ?? path.join(home, 'AppData/Roaming'),
  }[process.platform as string];
  const folders: Partial<Record<FolderName, string>> = {
    home,
    appData: applicationData ?? env.XDG_CONFIG_HOME ?? path.join(home, '.config'),
    temp: tmpdir(),
    exe: process.execPath,
    downloads: path.join(home, 'Downloads'),
    documents: path.join(home, 'Documents'),
    desktop: path.join(home, 'Desktop'),
  };
  const folder = folders[name];
  // Names that Electron knows but this table lacks end up here, unless `setPath` has chosen a
  // folder for them.
  if (!folder) throw new Error(`Failed to get '${name}' path`);
  return folder;
}

export const app = new StandInApp();

// The main script must run first, so that its listeners exist when "ready" is emitted.
setImmediate(() => app.becomeReady());
// With these listeners, Node no longer ends the process by itself on a signal. It takes the same
// way as `quit`, so listeners can clean up, or prevent the end.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => app.quit());
