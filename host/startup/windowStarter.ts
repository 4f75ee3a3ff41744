// Opens the main window. When the user starts the application again, shows this window or opens a new one. If that
// fails, the process quits: without a window, it would only prevent the user from starting the application.
import type { DesktopHost } from '../desktopHost.ts';
import { createMainWindow } from '../mainWindow.ts';
import { revealMainWindow } from '../shellState.ts';
import { programPathOf } from './quit.ts';

export interface WindowStarter {
  /** Opens the window, but doesn't wait for it. A failure is reported. */
  startWindow(): void;
  /**
   * Shows the window, or opens a new one if it was closed. Called when the user starts the application again, uses its
   * tray icon or clicks a notification. `programPath` is the program that he has started.
   */
  bringBackWindow(programPath?: string): void;
  /**
   * Called when the host's services have started or failed to start. Before that, `bringBackWindow` opens no new
   * window.
   */
  markReadyStepEnded(succeeded: boolean): void;
}

export function createWindowStarter(host: DesktopHost): WindowStarter {
  const { shell, state, reportStartupFailure } = host;
  let readyStep: 'running' | 'succeeded' | 'failed' = 'running';
  let isWindowOpening = false;

  async function tryOpenWindow(): Promise<boolean> {
    isWindowOpening = true;
    try {
      await createMainWindow(host).finally(() => {
        isWindowOpening = false;
      });
      return true;
    } catch (error) {
      // Wait until the user has closed the message. The process may quit right afterwards, and the message would
      // disappear.
      await reportStartupFailure(error);
      return false;
    }
  }

  return {
    startWindow: () => void tryOpenWindow(),
    async bringBackWindow(programPath = programPathOf(host.process)) {
      if (revealMainWindow(state)) return;
      if (state.isQuittingApplication) return state.setNextProgramPath(programPath);
      if (isWindowOpening || readyStep === 'running') return;
      if (readyStep === 'failed' || !(await tryOpenWindow())) shell.app.quit();
    },
    markReadyStepEnded(succeeded) {
      readyStep = succeeded ? 'succeeded' : 'failed';
    },
  };
}
