// Every quit is held back until the host has put its things in order; the exit coordinator then ends the process.
import type { DesktopHost } from '../desktopHost.ts';
import type { ExitCoordinator, ExitTask } from '../dsh/exitCoordinator.ts';
import { windowStateFilePath, writeWindowStateFromFile } from '../windowState.ts';

const DOCUMENT_WORKER_STOP_MS = 4000;

export function holdBackQuit(
  { shell, state, subsystems }: DesktopHost,
  coordinator: ExitCoordinator,
  event: { preventDefault(): void },
): void {
  state.markQuitting();
  event.preventDefault();
  // The process will end without closing the window, which would have saved its place.
  if (state.mainWindow) {
    writeWindowStateFromFile(state.mainWindow, windowStateFilePath(shell.app));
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
