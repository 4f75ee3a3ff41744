// What the entry script hands to every part of the host: the desktop shell's module, the process, and the clock. The
// main window comes later, so whoever needs it gets a source to ask.
import type { BrowserWindow } from 'electron';
import type { Clock } from './clock.ts';

/** The module that the desktop shell offers to its main process. */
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

/** Read at every use, so that what was made before the window sees the one made after it. */
export interface MainWindowSource {
  getMainWindow(): BrowserWindow | null;
  getTrustedRendererOrigin(): string;
}
