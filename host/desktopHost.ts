// What every part of the desktop shell is handed: the platform it runs on, the shared state and the rest of the
// host. Made once, while the host's script loads.
import type { BrowserWindow } from 'electron';
import type { RunMode } from './common/application.ts';
import type { HostPlatform } from './common/platform.ts';
import type { ShellState } from './shellState.ts';
import type { Subsystems } from './subsystems.ts';

export interface DesktopHost extends HostPlatform {
  readonly runMode: RunMode;
  readonly state: ShellState;
  readonly subsystems: Subsystems;
  /** Lets the sidebar browser's pages into the given window. */
  readonly bindBrowserGuests: (window: BrowserWindow) => void;
  /** Records and shows what keeps the application from working. Settles once the user has read it; never fails. */
  readonly reportStartupFailure: (failure: unknown) => Promise<void>;
}
