// What every part of the desktop shell is handed: the platform it runs on, the shared state and the rest of the
// host. Made once, while the host's script loads.
import type { BrowserWindow } from 'electron';
import type { RunMode } from './common/application.ts';
import type { Clock } from './common/clock.ts';
import type { ShellState } from './shellState.ts';
import type { Subsystems } from './subsystems.ts';

/** The module that the desktop shell offers to its main process. */
export type Shell = typeof import('electron');

export type HostProcess = Pick<
  NodeJS.Process,
  'platform' | 'env' | 'argv' | 'execPath' | 'resourcesPath' | 'on' | 'stdout' | 'stderr'
>;

/** What the entry script hands over. */
export interface HostPlatform {
  readonly shell: Shell;
  readonly process: HostProcess;
  /** The folder of the host's own script files. */
  readonly scriptDir: string;
  readonly clock: Clock;
}

export interface DesktopHost extends HostPlatform {
  readonly runMode: RunMode;
  readonly state: ShellState;
  readonly subsystems: Subsystems;
  /** Lets the sidebar browser's pages into the given window. */
  readonly bindBrowserGuests: (window: BrowserWindow) => void;
  /** Records and shows what keeps the application from working; never throws. */
  readonly reportStartupFailure: (failure: unknown) => void;
}
