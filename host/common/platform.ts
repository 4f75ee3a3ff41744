// What `main.ts` passes to the parts of the host: Electron, the process and a clock. The main window doesn't exist yet
// at that time, so `MainWindowSource` has functions that return the window.
import type { BrowserWindow } from 'electron';
import type { Clock } from './clock.ts';

/** Electron's module. The parts of the host get it as a parameter, so that tests can replace it. */
export type Shell = typeof import('electron');

export type HostProcess = Pick<
  NodeJS.Process,
  'platform' | 'env' | 'argv' | 'execPath' | 'resourcesPath' | 'on' | 'stdout' | 'stderr'
>;

export interface HostPlatform {
  readonly shell: Shell;
  readonly process: HostProcess;
  /** The folder of the host's own script files. */
  readonly scriptDir: string;
  readonly clock: Clock;
}

/**
 * The main window is created late and may be replaced: call these functions each time instead of keeping the result.
 */
export interface MainWindowSource {
  getMainWindow(): BrowserWindow | null;
  getTrustedRendererOrigin(): string;
}
