// Handles the user's commands to check for, download and install updates. Refuses commands that don't fit the update's
// current state.
import type { UpdaterCommandResult } from '#shared/shellRequests.ts';
import { type Clock, realClock, type TimerHandle } from './common/clock.ts';
import { errorText } from './common/errorText.ts';
import {
  type DesktopUpdaterState,
  initialUpdaterState,
  reduceUpdaterEvent,
  type UpdaterEvent,
} from './updaterCore.ts';

const REFUSAL_TEXTS = {
  disabled: '当前环境未启用自动更新',
  busy: '正在检查或下载更新，请稍候',
  alreadyDownloaded: '更新已下载完成，请点击「安装更新」',
  nothingFound: '尚未检测到新版本',
  notDownloaded: '更新尚未下载完成',
  installing: '正在退出并打开安装向导，请稍候',
};

/** Finds, downloads and installs updates. Its events must be passed to the controller's `handleEvent`. */
export interface UpdateClient {
  check(): Promise<unknown>;
  download(): Promise<unknown>;
  /** Starts the installer and asks the application to quit. */
  quitAndInstall(): void;
}

export type { UpdaterCommandResult };

export interface DesktopUpdaterController {
  getState(): DesktopUpdaterState;
  handleEvent(event: UpdaterEvent): void;
  check(): Promise<UpdaterCommandResult>;
  download(): Promise<UpdaterCommandResult>;
  install(): UpdaterCommandResult;
  startBackgroundCheck(delayMs: number): void;
  dispose(): void;
}

export interface DesktopUpdaterControllerDeps {
  /** If this is null or `isEnabled` is false, all commands are refused. */
  readonly client: UpdateClient | null;
  readonly currentVersion: string;
  readonly isEnabled: boolean;
  broadcast(state: DesktopUpdaterState): void;
  log(message: string): void;
  readonly clock?: Clock;
}

export function createDesktopUpdaterController(deps: DesktopUpdaterControllerDeps): DesktopUpdaterController {
  const { currentVersion, isEnabled, broadcast, log, clock = realClock } = deps;
  const client = isEnabled ? deps.client : null;
  let state = initialUpdaterState(currentVersion, isEnabled);
  let backgroundCheckTimer: TimerHandle | null = null;
  let isInstalling = false;
  let isDisposed = false;

  function handleEvent(event: UpdaterEvent): void {
    if (isDisposed) return;
    // Ignore progress that arrives after the download has ended: the page would show "downloading" for ever.
    if (event.type === 'progress' && (state.status === 'downloaded' || state.status === 'error')) return;
    const next = reduceUpdaterEvent(state, event, clock.now);
    if (next === state) return;
    state = next;
    // The error may mean that the installer didn't start. The user can then try again.
    if (event.type === 'error') isInstalling = false;
    log(event.type === 'error' ? `error: ${state.error}` : event.type);
    broadcast(state);
  }

  const succeed = (): UpdaterCommandResult => ({ ok: true, state });
  const createFailure = (error: string): UpdaterCommandResult => ({ ok: false, state, error });

  function fail(error: unknown): UpdaterCommandResult {
    const message = errorText(error);
    handleEvent({ type: 'error', message });
    return createFailure(state.error ?? message);
  }

  /** Runs a check or a download, and returns the result. Meanwhile, the client's events update the state. */
  async function runJob(
    startEvent: UpdaterEvent,
    job: () => Promise<unknown>,
  ): Promise<UpdaterCommandResult> {
    handleEvent(startEvent);
    try {
      await job();
      return succeed();
    } catch (error) {
      return fail(error);
    }
  }

  const isBusy = () => state.status === 'checking' || state.status === 'downloading';

  return {
    getState: () => state,
    handleEvent,

    async check() {
      if (!client) return createFailure(REFUSAL_TEXTS.disabled);
      if (isBusy()) return createFailure(REFUSAL_TEXTS.busy);
      // A new check would change the state, and the downloaded update could no longer be installed.
      if (state.status === 'downloaded') return succeed();
      return runJob({ type: 'checking' }, () => client.check());
    },

    async download() {
      if (!client) return createFailure(REFUSAL_TEXTS.disabled);
      if (state.status === 'downloaded') return createFailure(REFUSAL_TEXTS.alreadyDownloaded);
      if (isBusy()) return createFailure(REFUSAL_TEXTS.busy);
      if (state.availableVersion === null) return createFailure(REFUSAL_TEXTS.nothingFound);
      return runJob({ type: 'download-started' }, () => client.download());
    },

    install() {
      if (!client) return createFailure(REFUSAL_TEXTS.disabled);
      if (state.status !== 'downloaded') return createFailure(REFUSAL_TEXTS.notDownloaded);
      if (isInstalling) return createFailure(REFUSAL_TEXTS.installing);
      log(state.availableVersion === null ? 'install' : `install ${state.availableVersion}`);
      isInstalling = true;
      try {
        client.quitAndInstall();
      } catch (error) {
        return fail(error);
      }
      return isInstalling ? succeed() : createFailure(state.error ?? '');
    },

    startBackgroundCheck(delayMs) {
      if (!client || backgroundCheckTimer !== null) return;
      backgroundCheckTimer = clock.setTimeout(() => {
        backgroundCheckTimer = null;
        if (state.status === 'downloading' || state.status === 'downloaded') return;
        client.check().catch(() => {});
      }, delayMs);
    },

    dispose() {
      isDisposed = true;
      clock.clearTimeout(backgroundCheckTimer);
      backgroundCheckTimer = null;
    },
  };
}
