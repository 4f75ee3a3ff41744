// The first steps of the host, before Electron is ready: it chooses the data folder, sets Electron's switches, quits if
// another instance is running, checks the installed files and registers handlers for later events. The order of these
// steps matters.
import { mkdirSync } from 'node:fs';
import { registerPrivilegedAppScheme } from '../appProtocol.ts';
import { APP_DISPLAY_NAME, APP_USER_MODEL_ID, type RunMode, resolveRunMode } from '../common/application.ts';
import type { HostPlatform } from '../common/platform.ts';
import { registerIpc } from '../desktopChannels.ts';
import type { DesktopHost } from '../desktopHost.ts';
import { createExitCoordinator } from '../dsh/exitCoordinator.ts';
import { installMainProcessConsoleSanitizer } from '../dsh/mainConsoleSanitizer.ts';
import { localAgentDir } from '../localWorkspace/service/stores.ts';
import { restoreSystemKey } from '../localWorkspace/systemKeyCopy.ts';
import { type PackagedResourcePaths, resolvePackagedResourcePaths } from '../packagedResources.ts';
import { createShellState } from '../shellState.ts';
import { createSubsystems, type Subsystems } from '../subsystems.ts';
import { resolveUserDataPath } from '../userDataPath.ts';
import { shouldDisableWindowsSandbox } from '../winSandbox.ts';
import { LOOPBACK_PROXY_BYPASS } from './defaultSession.ts';
import { createFailureReporter, showFailure } from './failureReport.ts';
import { checkPackagedResources, extendSearchPath } from './packagedResourceCheck.ts';
import { exitOrRelaunch, handleBeforeQuit, programPathOf, type SecondStart } from './quit.ts';
import { dshSidecarLogFilePath, runReadyStep } from './readyWiring.ts';
import { createWindowStarter, type WindowStarter } from './windowStarter.ts';

/** Chromium features that could keep the page from reaching services on this computer. */
const DISABLED_FEATURES = [
  'LocalNetworkAccessChecks',
  'LocalNetworkAccessChecksForNavigations',
  'PrivateNetworkAccessSendPreflights',
  'PrivateNetworkAccessRespectPreflightResults',
  'BlockInsecurePrivateNetworkRequests',
  'NetworkServiceSandbox',
];

/**
 * Everything here runs synchronously, so it is finished before Electron's ready event is handled.
 * Three conditions end it early: a refused data folder, a lock held by another instance, and
 * damaged files. Each needs its `return`, since the handlers below would otherwise still be
 * registered.
 */
export function startApplication(
  platform: HostPlatform,
  subsystems: Subsystems = createSubsystems(platform),
): void {
  const { shell, process } = platform;
  const { app } = shell;

  installMainProcessConsoleSanitizer();
  // Electron accepts this only before it is ready.
  registerPrivilegedAppScheme(shell.protocol);
  const runMode = resolveRunMode(process.env, process.platform);
  // The name must be set before the data folder is chosen, because `chooseUserDataFolder` reads it
  // with `getName`.
  app.setName(APP_DISPLAY_NAME);
  if (process.platform === 'win32') app.setAppUserModelId(APP_USER_MODEL_ID);
  // This comes before the lock, which Electron ties to the data folder. With separate folders, a
  // development run and the installed application don't block each other.
  if (!chooseUserDataFolder(platform, runMode)) {
    app.exit(1);
    return;
  }
  appendSwitches(platform, runMode);

  const host = createDesktopHost(platform, runMode, subsystems);
  const { state } = host;
  // The running instance receives this path in `second-instance`. It needs the path if it is
  // already quitting and has to start the application again.
  if (!app.requestSingleInstanceLock({ programPath: programPathOf(process) } satisfies SecondStart)) {
    app.quit();
    return;
  }

  const userDataDir = app.getPath('userData');
  // Only the instance that holds the lock gets here, so two processes don't work on the same data
  // folder at this point.
  restoreSystemKey(userDataDir, localAgentDir(userDataDir));

  // Created before the ready step, since another start can arrive at any moment from now on. Until
  // the step has ended, `bringBackWindow` opens nothing.
  const windowStarter = createWindowStarter(host);
  app.on('second-instance', (_event, _args, _folder, secondStart) =>
    windowStarter.bringBackWindow((secondStart as SecondStart | null)?.programPath),
  );
  app.on('activate', () => windowStarter.bringBackWindow());
  registerIpc(host);

  // A packaged program in a development run doesn't count as installed.
  const isInstalled = app.isPackaged && !runMode.isDev;
  const resources = resolvePackagedResourcePaths(isInstalled ? process.resourcesPath : null);
  if (!preparePackagedResources(host, resources)) {
    app.exit(1);
    return;
  }

  // Not awaited, as it handles its own errors. Even if Electron is ready already, its `await` lets
  // the rest of this function run first, so the tray and the quit handlers exist when the ready
  // step begins.
  void runWhenReady(host, resources, windowStarter);
  reportUncaughtFailures(host);

  const exitCoordinator = createExitCoordinator({
    exit: () => exitOrRelaunch(platform, state),
    clock: platform.clock,
  });
  // Clicks in the tray take the same paths as other events: `bringBackWindow` as for another
  // start, and `quit` through `before-quit`.
  state.setTrayLifecycle(
    subsystems.createTrayLifecycle({
      revealWindow: () => windowStarter.bringBackWindow(),
      requestQuit: () => app.quit(),
      log: subsystems.createTrayLogger(() => dshSidecarLogFilePath(app.getPath('userData'))),
    }),
  );
  // Quitting from the tray, by closing the last window or after a failure passes through here, so
  // the services can end before `exitOrRelaunch` runs.
  app.on('before-quit', (event) => handleBeforeQuit(host, exitCoordinator, event));
  // Listening to this event turns off Electron's default, which is to quit. On macOS the
  // application stays without windows until `activate` opens one.
  app.on('window-all-closed', () => {
    if (process.platform !== 'darwin') app.quit();
  });
}

/**
 * Sets the folder for the user's data. Returns false if a development run would use the folder of the installed
 * application.
 */
function chooseUserDataFolder({ shell, process }: HostPlatform, { isDev }: RunMode): boolean {
  const { app } = shell;
  const configured = process.env['MORVELIN_USER_DATA_DIR'];
  const userData = resolveUserDataPath({
    isDev,
    envValue: configured,
    appDataDir: app.getPath('appData'),
    productName: app.getName(),
  });
  if (userData.rejected) {
    const { reason } = userData.rejected;
    console.error(`[startup] ${reason}\n  configured: ${configured}\n  resolved: ${userData.path}`);
    return false;
  }
  // The installed application needs no change here: Electron uses the official folder by default.
  if (userData.source !== 'official') {
    // The folder must exist first: `setPath` throws for a missing directory.
    mkdirSync(userData.path, { recursive: true });
    app.setPath('userData', userData.path);
    console.log(`[startup] dev userData: ${userData.path} (${userData.source})`);
  }
  return true;
}

/**
 * Must run before Electron is ready. Chromium reads its switches at the start, and
 * `disableHardwareAcceleration` has no effect or throws later.
 */
function appendSwitches({ shell, process }: HostPlatform, { isPackagedWindows }: RunMode): void {
  const { app } = shell;
  const isWindows = process.platform === 'win32';
  app.commandLine.appendSwitch('lang', 'zh-CN');
  app.commandLine.appendSwitch('proxy-bypass-list', LOOPBACK_PROXY_BYPASS);
  // One call with all names, because a second call with the same switch would replace the first
  // list.
  app.commandLine.appendSwitch('disable-features', DISABLED_FEATURES.join(','));
  if (isWindows && !process.argv.includes('--enable-gpu')) app.disableHardwareAcceleration();
  if (isPackagedWindows) app.commandLine.appendSwitch('no-proxy-server');
  // Depends on the drive: with `SystemDrive` `c:`, a program on `D:` runs without the sandbox, one
  // on `C:` keeps it.
  if (isWindows && shouldDisableWindowsSandbox(process.execPath, process.env['SystemDrive'])) {
    app.commandLine.appendSwitch('no-sandbox');
  }
}

/**
 * Collects what the later steps share. The origin, the data folder and the failure box are passed
 * as functions, so they are evaluated when needed and not now: the origin, for example, is still
 * unknown here and given as null while empty.
 */
function createDesktopHost(platform: HostPlatform, runMode: RunMode, subsystems: Subsystems): DesktopHost {
  const { shell, clock } = platform;
  const state = createShellState(clock.now());
  return {
    ...platform,
    runMode,
    state,
    subsystems,
    bindBrowserGuests: subsystems.createBrowserGuestHost(() => state.currentRendererOrigin || null),
    reportStartupFailure: createFailureReporter({
      userDataDir: () => shell.app.getPath('userData'),
      showFailure: (title, content) => showFailure(shell, state, title, content),
      now: clock.now,
    }),
  };
}

/** Returns false if installed files are missing or have changed. */
function preparePackagedResources(host: DesktopHost, resources: PackagedResourcePaths): boolean {
  const { process } = host;
  // Without packaged resources there is nothing to check, and PATH stays as it is.
  if (resources.resourcesPath === null) return true;
  // Changes the environment of the process itself, so programs started later inherit it. For
  // example, `/usr/bin` becomes `<resources>/node/bin:/usr/bin` plus the other runtimes that are
  // not in it yet.
  process.env['PATH'] = extendSearchPath(process.env['PATH'] ?? '', resources, process.platform);
  try {
    checkPackagedResources(resources);
    return true;
  } catch (error) {
    // Electron isn't ready yet. The report has to be done when this returns, because the caller
    // exits next.
    host.reportStartupFailure(error);
    return false;
  }
}

async function runWhenReady(
  host: DesktopHost,
  resources: PackagedResourcePaths,
  windowStarter: WindowStarter,
): Promise<void> {
  try {
    await host.shell.app.whenReady();
    await runReadyStep(host, resources, windowStarter);
    windowStarter.markReadyStepEnded(true);
  } catch (error) {
    // Marked before the report, so that the window starter already knows of the failure while the
    // message is shown. Starting the application again then ends this process.
    windowStarter.markReadyStepEnded(false);
    host.reportStartupFailure(error);
  }
}

/** Reports uncaught errors instead of ending the process. */
function reportUncaughtFailures({ process, reportStartupFailure }: DesktopHost): void {
  process.on('uncaughtException', reportStartupFailure);
  // Passes on the reason of the rejection, which can be any value, not just an `Error`.
  process.on('unhandledRejection', reportStartupFailure);
  // After the terminal is closed, printing to the console fails. Reporting this failure would print again.
  process.stdout.on('error', () => {});
  process.stderr.on('error', () => {});
}
