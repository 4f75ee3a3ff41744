// Answers the page's requests about the window's frame, the close button, the version and external links. Only the main
// window's page may send these requests.
import { SHELL_CHANNELS } from '#shared/shellChannels.ts';
import type { ShellAnswer, ShellMethod } from '#shared/shellRequests.ts';
import { handleForMainPage } from './common/mainPageChannel.ts';
import type { DesktopHost } from './desktopHost.ts';
import { mainWindowSource } from './shellState.ts';

export function registerIpc(host: DesktopHost): void {
  const { shell, state, subsystems } = host;
  const mainWindow = mainWindowSource(state);
  const chrome = subsystems.createWindowChromeHandlers(
    mainWindow.getMainWindow,
    mainWindow.getTrustedRendererOrigin,
    host.process.platform,
  );
  shell.ipcMain.handle(SHELL_CHANNELS.getWindowChrome, (event) => chrome.getWindowChrome(event));
  shell.ipcMain.handle(SHELL_CHANNELS.setWindowAppearance, (event, payload) =>
    chrome.setWindowAppearance(event, payload),
  );

  const handle = <Method extends ShellMethod>(
    method: Method,
    answer: (payload: unknown) => ShellAnswer<Method> | Promise<ShellAnswer<Method>>,
  ) => handleForMainPage(shell.ipcMain, mainWindow, method, answer);

  handle('closeBehavior.get', () => {
    const tray = state.trayLifecycle;
    if (!tray?.isSupported()) return { supported: false };
    return { supported: true, closeBehavior: tray.getPreferences().closeBehavior };
  });

  handle('closeBehavior.set', (behavior) => {
    const tray = state.trayLifecycle;
    if (!tray?.isSupported()) return { supported: false };
    if (behavior !== 'tray' && behavior !== 'quit') throw new Error('Invalid close behavior');
    return { supported: true, closeBehavior: tray.setCloseBehavior(behavior).closeBehavior };
  });

  handle('getVersion', () => shell.app.getVersion());

  handle('openExternal', async (url): Promise<undefined> => {
    if (typeof url !== 'string' || !isSafeExternalUrl(url)) throw new Error('Invalid external url');
    await shell.shell.openExternal(url);
  });
}

/**
 * Returns true for web addresses. Other links must not be opened outside the application: they could start programs.
 */
export function isSafeExternalUrl(url: string): boolean {
  return URL.canParse(url) && ['http:', 'https:'].includes(new URL(url).protocol);
}
