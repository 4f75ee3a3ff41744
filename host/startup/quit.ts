// Every quit is held back until the host has put its things in order; the exit coordinator then ends the process. To
// the user the application is gone at once, so it may be started again meanwhile: the new process finds this one in
// its place and leaves, and this one makes up for it at its end.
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
    // The process will end without closing the window, which would have saved its place.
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

/** What a process that leaves hands to the one in its place. */
export interface SecondStart {
  readonly programPath: string;
}

/** The file that starts the application. An AppImage runs from a folder that goes with the process. */
export function programPathOf({ env, execPath }: Pick<HostProcess, 'env' | 'execPath'>): string {
  const { APPIMAGE, APPDIR } = env;
  // Another application's AppImage may have started this one, and left its own names there.
  return APPIMAGE && APPDIR && execPath.startsWith(APPDIR) ? APPIMAGE : execPath;
}

export function endProcess(
  { shell, process }: HostPlatform,
  { nextProgramPath }: Pick<ShellState, 'nextProgramPath'>,
): void {
  if (nextProgramPath !== null) {
    shell.app.relaunch({ execPath: nextProgramPath, args: process.argv.slice(1) });
  }
  shell.app.exit();
}
