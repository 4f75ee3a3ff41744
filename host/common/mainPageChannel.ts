// Answers requests of the main window's page, and sends events to pages.
import type { IpcMain, IpcMainInvokeEvent } from 'electron';
import { SHELL_CHANNELS, SHELL_PUSH_CHANNELS } from '#shared/shellChannels.ts';
import type { ShellAnswer, ShellMethod, ShellPush, ShellPushPayload } from '#shared/shellRequests.ts';
import { trustedWindow } from './callerCheck.ts';
import type { MainWindowSource } from './platform.ts';

/**
 * Registers a handler for a request of the main window's page. Requests from any other sender are refused. The payload
 * isn't checked: the handler must do that.
 */
export function handleForMainPage<Method extends ShellMethod>(
  ipcMain: IpcMain,
  { getMainWindow, getTrustedRendererOrigin }: MainWindowSource,
  method: Method,
  answer: (payload: unknown) => ShellAnswer<Method> | Promise<ShellAnswer<Method>>,
): void {
  ipcMain.handle(SHELL_CHANNELS[method], (event: IpcMainInvokeEvent, payload: unknown) => {
    trustedWindow(event, getMainWindow(), getTrustedRendererOrigin());
    return answer(payload);
  });
}

interface PushTarget {
  send(channel: string, payload: unknown): void;
}

export function pushToPage<Push extends ShellPush>(
  page: PushTarget | null,
  push: Push,
  payload: ShellPushPayload<Push>,
): void {
  page?.send(SHELL_PUSH_CHANNELS[push], payload);
}
