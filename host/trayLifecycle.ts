// On Windows, closing the window normally only hides it: the application keeps running, with an icon in the system
// tray. If the agent needs the user while the window is hidden, a notification appears.
import path from 'node:path';
import type { BrowserWindow, NativeImage, Notification, Tray } from 'electron';
import { APP_DISPLAY_NAME } from './common/application.ts';
import { errorText } from './common/errorText.ts';
import type { HostPlatform } from './common/platform.ts';
import { createFileSink, type LogSink } from './dsh/boundedLog.ts';
import type { PendingUserActionKind } from './dsh/ipcBridge/deps.ts';
import { type CloseBehavior, createTrayPreferencesStore, type TrayPreferences } from './trayPreferences.ts';

const LOG_TAG = 'dsh-tray';
const MAX_ICON_SIZE = 32;
const MIN_NOTICE_INTERVAL_MS = 30_000;
const PREFERENCES_WITHOUT_TRAY: TrayPreferences = { closeBehavior: 'quit', hideHintShown: true };

interface Notice {
  readonly title: string;
  readonly body: string;
}

const HIDE_HINT: Notice = {
  title: `${APP_DISPLAY_NAME} 已最小化到系统托盘`,
  body: '程序将在后台继续运行；点击托盘图标可恢复窗口，右键托盘图标可选择退出。',
};

const PENDING_ACTION_TITLE = `${APP_DISPLAY_NAME} 有操作等待你处理`;
const PENDING_ACTION_BODY: Record<PendingUserActionKind, string> = {
  approval: '一项操作需要你的授权才能继续，点击恢复窗口处理。',
  question: '助手向你发起了提问，点击恢复窗口回答。',
};

export interface TrayCallbacks {
  revealWindow(): void;
  requestQuit(): void;
  log(message: string): void;
}

export interface TrayLifecycle {
  isAlive(): boolean;
  isSupported(): boolean;
  /** Returns true if the close was cancelled: the caller must then hide the window. */
  handleWindowClose(event: { preventDefault(): void }, isQuitting: boolean): boolean;
  getPreferences(): TrayPreferences;
  setCloseBehavior(behavior: CloseBehavior): TrayPreferences;
  /**
   * Shows a notification that the agent needs the user. Does nothing without a tray icon, or if one of the same kind
   * was shown just before.
   */
  notePendingUserAction(kind: PendingUserActionKind): void;
}

export function createTrayLifecycle(platform: HostPlatform, callbacks: TrayCallbacks): TrayLifecycle {
  const { shell, process, clock } = platform;
  const isSupported = process.platform === 'win32';
  const store = createTrayPreferencesStore(path.join(shell.app.getPath('userData'), 'tray-preferences.json'));
  let preferences = isSupported ? store.load() : PREFERENCES_WITHOUT_TRAY;
  // Keep this reference: Electron removes the icon when its object is garbage-collected.
  let tray: Tray | null = null;
  const openNotices = new Set<Notification>();
  const lastNoticeAt: Record<PendingUserActionKind, number> = {
    approval: Number.NEGATIVE_INFINITY,
    question: Number.NEGATIVE_INFINITY,
  };

  if (isSupported) scheduleTrayCreation(shell.app, () => void startTray());

  async function startTray(): Promise<void> {
    try {
      const { image, source } = await findTrayIcon(platform);
      tray = createTray(platform, image, callbacks);
      callbacks.log(`tray created (icon source: ${source})`);
    } catch (error) {
      callbacks.log(`tray creation failed; close-to-tray disabled (${errorText(error)})`);
    }
  }

  function changePreferences(change: Partial<TrayPreferences>): void {
    preferences = { ...preferences, ...change };
    if (isSupported) store.save(preferences);
  }

  function showNotice(notice: Notice): void {
    try {
      if (!shell.Notification.isSupported()) return;
      const notification = new shell.Notification(notice);
      // Keep a reference as long as the user can click the notification: once it is garbage-collected, a click does
      // nothing. After `timedOut`, the notification is still in the notification centre.
      openNotices.add(notification);
      notification.on('close', ({ reason }) => {
        if (reason !== 'timedOut') openNotices.delete(notification);
      });
      notification.on('click', () => {
        openNotices.delete(notification);
        callbacks.revealWindow();
      });
      notification.show();
    } catch {}
  }

  const isAlive = () => tray !== null;

  return {
    isAlive,
    isSupported: () => isSupported,
    handleWindowClose(event, isQuitting) {
      if (!shouldHideWindowToTray(process.platform, preferences.closeBehavior, isQuitting, isAlive())) {
        return false;
      }
      event.preventDefault();
      if (!preferences.hideHintShown) {
        changePreferences({ hideHintShown: true });
        showNotice(HIDE_HINT);
      }
      return true;
    },
    getPreferences: () => ({ ...preferences }),
    setCloseBehavior(closeBehavior) {
      changePreferences({ closeBehavior });
      return { ...preferences };
    },
    notePendingUserAction(kind) {
      const now = clock.now();
      // If the clock was set back, the last time may be in the future.
      const wasJustShown = Math.abs(now - lastNoticeAt[kind]) < MIN_NOTICE_INTERVAL_MS;
      if (!isAlive() || wasJustShown) return;
      lastNoticeAt[kind] = now;
      showNotice({ title: PENDING_ACTION_TITLE, body: PENDING_ACTION_BODY[kind] });
    },
  };
}

export function shouldHideWindowToTray(
  platform: NodeJS.Platform,
  closeBehavior: CloseBehavior,
  isQuitting: boolean,
  isTrayAlive: boolean,
): boolean {
  return platform === 'win32' && closeBehavior === 'tray' && !isQuitting && isTrayAlive;
}

/** Calls `start` when Electron is ready: tray icons can't be created earlier. */
function scheduleTrayCreation(app: HostPlatform['shell']['app'], start: () => void): void {
  if (app.isReady()) start();
  else app.whenReady().then(start, () => {});
}

/** Returns the first icon that can be loaded, and where it was found. Throws if there is none. */
async function findTrayIcon({
  shell,
  process,
}: HostPlatform): Promise<{ image: NativeImage; source: string }> {
  const { app, nativeImage } = shell;
  const files = [
    path.join(process.resourcesPath, 'icon.ico'),
    path.join(app.getAppPath(), 'resources', 'icon.png'),
    path.join(app.getAppPath(), 'dist', 'favicon.ico'),
  ];
  for (const source of files) {
    const image = nativeImage.createFromPath(source);
    if (!image.isEmpty()) return { image, source };
  }
  const image = await app.getFileIcon(process.execPath, { size: 'small' });
  if (!image.isEmpty()) return { image, source: 'exe-embedded' };
  throw new Error('tray icon unavailable (file candidates and exe icon all empty)');
}

function createTray({ shell }: HostPlatform, icon: NativeImage, callbacks: TrayCallbacks): Tray {
  const isTooLarge = icon.getSize().width > MAX_ICON_SIZE;
  const tray = new shell.Tray(
    isTooLarge ? icon.resize({ width: MAX_ICON_SIZE, height: MAX_ICON_SIZE }) : icon,
  );
  tray.setToolTip(APP_DISPLAY_NAME);
  tray.setContextMenu(
    shell.Menu.buildFromTemplate([
      { label: `打开 ${APP_DISPLAY_NAME}`, click: callbacks.revealWindow },
      { type: 'separator' },
      { label: `退出 ${APP_DISPLAY_NAME}`, click: callbacks.requestQuit },
    ]),
  );
  tray.on('click', callbacks.revealWindow);
  return tray;
}

export function isWindowInvisibleToUser(window: BrowserWindow | null): boolean {
  return window !== null && !window.isDestroyed() && (!window.isVisible() || window.isMinimized());
}

/** Returns a function that writes messages to the console and to the engine's log file. */
export function createTrayLogger(getLogFilePath: () => string): (message: string) => void {
  const sink = openFileSink(getLogFilePath);
  return (message) => {
    console.warn(`[${LOG_TAG}] ${message}`);
    sink?.({ timestamp: Date.now(), level: 'warn', tag: LOG_TAG, message });
  };
}

function openFileSink(getLogFilePath: () => string): LogSink | null {
  try {
    return createFileSink({ filePath: getLogFilePath() });
  } catch {
    return null;
  }
}
