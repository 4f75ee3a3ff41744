// The object that is passed to the parts of the desktop shell. It contains Electron, the process, the shared state and
// the host's other services. It is created once, when the host starts.
import type { BrowserWindow } from 'electron';
import type { RunMode } from './common/application.ts';
import type { HostPlatform } from './common/platform.ts';
import type { ShellState } from './shellState.ts';
import type { Subsystems } from './subsystems.ts';

export interface DesktopHost extends HostPlatform {
  readonly runMode: RunMode;
  readonly state: ShellState;
  readonly subsystems: Subsystems;
  /** Lets the window embed pages of the sidebar browser. */
  readonly bindBrowserGuests: (window: BrowserWindow) => void;
  /**
   * Reports a failure. The first one is logged and shown to the user, later ones are only printed on the console.
   * Resolves once the user has closed the message. Never rejects.
   */
  readonly reportStartupFailure: (failure: unknown) => Promise<void>;
}
