// Starts the main window, and brings it back when the user starts the application again. A start that failed must
// not leave a process behind that shows nothing and that no second start can wake or end.
import type { DesktopHost } from '../desktopHost.ts';
import { createMainWindow } from '../mainWindow.ts';
import { revealMainWindow } from '../shellState.ts';
import { programPathOf } from './quit.ts';

export interface WindowStarter {
  /** Starts the window without waiting for it; a failure is reported. */
  startWindow(): void;
  /** The user asked for the application while it runs; a second start says by which program. */
  bringBackWindow(programPath?: string): void;
  /** Says how the ready step ended: only then is there something to show in a new window. */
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
      // The process may end next, and would take the words along.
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
