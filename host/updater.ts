// Updates of the application: sets up the update client, connects it with the page, and writes a log to the user's data
// folder.
import { appendFileSync, readFileSync } from 'node:fs';
import path from 'node:path';
import type { AppUpdater } from 'electron-updater';
import { cutText } from '#shared/simpleValues.ts';
import { livePageOf } from './common/callerCheck.ts';
import { errorText } from './common/errorText.ts';
import { handleForMainPage, pushToPage } from './common/mainPageChannel.ts';
import type { HostPlatform, MainWindowSource } from './common/platform.ts';
import { sanitizeLogText } from './dsh/logSanitizer.ts';
import {
  createDesktopUpdaterController,
  type DesktopUpdaterController,
  type UpdateClient,
} from './updaterController.ts';
import type { UpdaterEvent } from './updaterCore.ts';

/** The automatic check for updates waits this long, so that it doesn't slow down the start. */
const BACKGROUND_CHECK_DELAY_MS = 30_000;
const MAX_LOG_MESSAGE_LENGTH = 800;

type Log = (message: string) => void;

/** Loads the update library only when it is needed: reading `autoUpdater` already creates an update client. */
async function loadAutoUpdater(): Promise<AppUpdater> {
  return (await import('electron-updater')).default.autoUpdater;
}

/** Returns the function that starts the updater. That function throws if it is called again. */
export function createUpdaterStart(platform: HostPlatform, loadUpdater = loadAutoUpdater) {
  let isStarted = false;

  return async function initDesktopUpdater(mainWindow: MainWindowSource): Promise<DesktopUpdaterController> {
    if (isStarted) throw new Error('initDesktopUpdater 只允许调用一次');
    isStarted = true;
    const { app, ipcMain } = platform.shell;
    const log = createFileLogger(path.join(app.getPath('userData'), 'updates.log'), platform.clock.now);

    function createController(client: UpdateClient | null): DesktopUpdaterController {
      const controller = createDesktopUpdaterController({
        client,
        currentVersion: app.getVersion(),
        isEnabled: client !== null,
        broadcast: (state) => pushToPage(livePageOf(mainWindow.getMainWindow()), 'updates.onState', state),
        log,
        clock: platform.clock,
      });
      registerUpdateIpc(ipcMain, mainWindow, controller);
      return controller;
    }

    const feedUrl = readFeedOverride(platform, log);
    if (!app.isPackaged && feedUrl === null) {
      log('updater disabled (not packaged)');
      return createController(null);
    }
    try {
      const autoUpdater = await loadUpdater();
      configureUpdater(autoUpdater, platform, feedUrl, log);
      const controller = createController(createUpdateClient(autoUpdater));
      forwardEvents(autoUpdater, controller.handleEvent);
      controller.startBackgroundCheck(BACKGROUND_CHECK_DELAY_MS);
      log(`updater enabled (feed from ${feedUrl === null ? 'app-update.yml' : 'env override'})`);
      return controller;
    } catch (error) {
      log(`updater init failed: ${errorText(error)}`);
      return createController(null);
    }
  };
}

/**
 * Returns the address for updates from the environment variable, or null. The installed application accepts only HTTPS:
 * otherwise, others on the network could replace the installer.
 */
function readFeedOverride({ shell, process }: HostPlatform, log: Log): string | null {
  const url = process.env['MORVELIN_UPDATE_FEED']?.trim() || null;
  if (url === null || !shell.app.isPackaged || (URL.canParse(url) && new URL(url).protocol === 'https:'))
    return url;
  log(`feed override ignored (not HTTPS): ${url}`);
  return null;
}

function configureUpdater(
  autoUpdater: AppUpdater,
  platform: HostPlatform,
  feedUrl: string | null,
  log: Log,
): void {
  const { shell, process } = platform;
  const isWindows = process.platform === 'win32';
  if (isWindows && shell.app.isPackaged) requirePublisher(process.resourcesPath);
  autoUpdater.logger = {
    debug: (line) => log(`[updater] ${line}`),
    info: (line) => log(`[updater] ${line}`),
    warn: (line) => log(`[updater][warn] ${line}`),
    error: (line) => log(`[updater][error] ${line}`),
  };
  autoUpdater.autoDownload = false;
  autoUpdater.autoInstallOnAppQuit = false;
  autoUpdater.autoRunAppAfterInstall = !isWindows;
  // A web installer would download more files, and nobody checks the signatures of these files.
  autoUpdater.disableWebInstaller = true;
  // Without this, the client skips every check in a development run.
  autoUpdater.forceDevUpdateConfig = !shell.app.isPackaged;
  if (feedUrl !== null) {
    autoUpdater.setFeedURL({ provider: 'generic', url: feedUrl });
    log(`feed override: ${feedUrl}`);
  }
}

/** Throws if `app-update.yml` names no publisher: the update client would then not check the installer's signature. */
function requirePublisher(resourcesPath: string): void {
  const description = readFileSync(path.join(resourcesPath, 'app-update.yml'), 'utf8');
  if (!/^publisherName:/m.test(description)) throw new Error('app-update.yml names no publisher');
}

function createUpdateClient(autoUpdater: AppUpdater): UpdateClient {
  return {
    async check() {
      // The client returns null, and emits no event, if this kind of installation can't be updated.
      if ((await autoUpdater.checkForUpdates()) === null) throw new Error('当前环境未启用自动更新');
    },
    download: () => autoUpdater.downloadUpdate(),
    quitAndInstall: () => autoUpdater.quitAndInstall(false, false),
  };
}

function forwardEvents(autoUpdater: AppUpdater, handleEvent: (event: UpdaterEvent) => void): void {
  autoUpdater.on('checking-for-update', () => handleEvent({ type: 'checking' }));
  autoUpdater.on('update-available', ({ version, releaseNotes }) =>
    handleEvent({ type: 'available', version, notes: releaseNotes }),
  );
  autoUpdater.on('update-not-available', () => handleEvent({ type: 'not-available' }));
  autoUpdater.on('download-progress', (progress) => handleEvent({ type: 'progress', progress }));
  autoUpdater.on('update-downloaded', ({ version }) => handleEvent({ type: 'downloaded', version }));
  autoUpdater.on('error', (error) => handleEvent({ type: 'error', message: errorText(error) }));
}

function registerUpdateIpc(
  ipcMain: HostPlatform['shell']['ipcMain'],
  mainWindow: MainWindowSource,
  { getState, check, download, install }: DesktopUpdaterController,
): void {
  handleForMainPage(ipcMain, mainWindow, 'updates.getState', () => getState());
  handleForMainPage(ipcMain, mainWindow, 'updates.check', () => check());
  handleForMainPage(ipcMain, mainWindow, 'updates.download', () => download());
  handleForMainPage(ipcMain, mainWindow, 'updates.install', () => install());
}

/** Returns a function that appends each message to the file as one line. Errors while writing are ignored. */
export function createFileLogger(filePath: string, now: () => number): Log {
  return (rawMessage) => {
    const message = sanitizeLogText(rawMessage);
    const line = message.replace(/\s+/g, ' ').trim();
    const isLong = line.length > MAX_LOG_MESSAGE_LENGTH;
    const shortLine = isLong ? `${cutText(line, MAX_LOG_MESSAGE_LENGTH)}…(len=${message.length})` : line;
    try {
      appendFileSync(filePath, `${new Date(now()).toISOString()} ${shortLine}\n`);
    } catch {}
  };
}
