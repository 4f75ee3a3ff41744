// A request channel that serves the main window's page and nobody else.
import type { IpcMain, IpcMainInvokeEvent } from 'electron';
import { trustedWindow } from './callerCheck.ts';
import type { MainWindowSource } from './platform.ts';

/** Answers the main window's page on one channel, and refuses everybody else. */
export function handleForMainPage(
  ipcMain: IpcMain,
  { getMainWindow, getTrustedRendererOrigin }: MainWindowSource,
  channel: string,
  answer: (payload: unknown) => unknown,
): void {
  ipcMain.handle(channel, (event: IpcMainInvokeEvent, payload: unknown) => {
    trustedWindow(event, getMainWindow(), getTrustedRendererOrigin());
    return answer(payload);
  });
}
