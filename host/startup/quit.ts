// Quits the application. The window disappears at once, but the process ends only when its services have stopped. If
// the user starts the application in the meantime, the new process ends at once, and the old one starts the application
// again when it ends.
import type { HostPlatform, HostProcess } from '../common/platform.ts';
import type { DesktopHost } from '../desktopHost.ts';
import type { ExitCoordinator, ExitTask } from '../dsh/exitCoordinator.ts';
import type { ShellState } from '../shellState.ts';
import { windowStateFilePath, writeWindowStateFromFile } from '../windowState.ts';

const DOCUMENT_WORKER_STOP_MS = 4000;

export function handleBeforeQuit(
  { shell, state, subsystems }: DesktopHost,
  coordinator: ExitCoordinator,
  event: { preventDefault(): void },
): void {
  state.markQuitting();
  event.preventDefault();
  if (coordinator.coordinated) return;
  if (state.mainWindow) {
    // Usually the window's position and size are saved in its `close` event. But this event doesn't occur when
    // `exitOrRelaunch` ends the process.
    writeWindowStateFromFile(state.mainWindow, windowStateFilePath(shell.app));
    state.mainWindow.hide();
  }
  const tasks: ExitTask[] = [
    { name: 'dsh-sidecar', run: () => subsystems.shutdownDshSidecar(), timeoutMs: 8000 },
    { name: 'local-workspace', run: () => subsystems.shutdownLocalWorkspace(), timeoutMs: 2500 },
    {
      name: 'grayscale-policy-sync',
      run: async () => subsystems.stopGrayscalePolicySync(),
      timeoutMs: 1000,
    },
    {
      name: 'document-worker',
      run: () => subsystems.shutdownSharedDocumentWorker(DOCUMENT_WORKER_STOP_MS),
      timeoutMs: 6000,
    },
  ];
  void coordinator.coordinate(tasks);
}

/** When the application is started again, the new process sends this to the running process and then ends. */
export interface SecondStart {
  readonly programPath: string;
}

/**
 * Returns the file that starts the application. On Linux, an AppImage runs from a temporary folder that disappears with
 * the process, so `execPath` can't be started again.
 */
export function programPathOf({ env, execPath }: Pick<HostProcess, 'env' | 'execPath'>): string {
  const { APPIMAGE, APPDIR } = env;
  // These variables may come from another application's AppImage that has started this application.
  return APPIMAGE && APPDIR && execPath.startsWith(APPDIR) ? APPIMAGE : execPath;
}

export function exitOrRelaunch(
  { shell, process }: HostPlatform,
  { nextProgramPath }: Pick<ShellState, 'nextProgramPath'>,
): void {
  if (nextProgramPath !== null) {
    shell.app.relaunch({ execPath: nextProgramPath, args: process.argv.slice(1) });
  }
  shell.app.exit();
}
