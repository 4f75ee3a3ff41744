// Quits the application. The window disappears at once, but the process ends only when its services have stopped. If
// the user starts the application in the meantime, the new process ends at once, and the old one starts the application
// again when it ends.
import type { BrowserWindow } from 'electron';
import type { HostPlatform, HostProcess } from '../common/platform.ts';
import type { DesktopHost } from '../desktopHost.ts';
import type { ExitCoordinator, ExitTask } from '../dsh/exitCoordinator.ts';
import { revealMainWindow, type ShellState } from '../shellState.ts';
import { windowStateFilePath, writeWindowStateFromFile } from '../windowState.ts';

const DOCUMENT_WORKER_STOP_MS = 4000;

export function handleBeforeQuit(
  host: DesktopHost,
  coordinator: ExitCoordinator,
  event: { preventDefault(): void },
): void {
  const { shell, state, subsystems } = host;
  event.preventDefault();
  if (state.mainWindow && !state.isQuittingApplication && subsystems.hasUnstoredText()) {
    void askBeforeLoss(host, state.mainWindow);
    return;
  }
  state.markQuitting();
  if (coordinator.coordinated) return;
  if (state.mainWindow) {
    // Usually the window's position and size are saved in its `close` event. But this event doesn't occur when
    // `exitOrRelaunch` ends the process.
    writeWindowStateFromFile(state.mainWindow, windowStateFilePath(shell.app));
    state.mainWindow.hide();
  }
  const tasks: ExitTask[] = [
    { name: 'dsh-sidecar', run: () => subsystems.shutdownDshSidecar(), timeoutMs: 8000 },
    { name: 'local-workspace', run: () => subsystems.shutdownLocalWorkspace(), timeoutMs: 8000 },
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

/** The windows in which `askBeforeLoss` is waiting for an answer. */
const askingWindows = new WeakSet<BrowserWindow>();

/** Warns the user that the page can't store his text, usually because the disk is full. Quits only if he insists. */
async function askBeforeLoss({ shell, state }: DesktopHost, window: BrowserWindow): Promise<void> {
  revealMainWindow(state);
  if (askingWindows.has(window)) return;
  askingWindows.add(window);
  const { response } = await shell.dialog.showMessageBox(window, {
    type: 'warning',
    message: '您写的文字还没有保存，磁盘可能已满',
    detail: '现在退出，这些文字会丢失。腾出空间后，它们会自动保存。',
    buttons: ['返回', '仍然退出'],
    defaultId: 0,
    cancelId: 0,
  });
  askingWindows.delete(window);
  if (response === 0) return;
  state.markQuitting();
  shell.app.quit();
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
