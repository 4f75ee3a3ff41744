// `desktop`: what the page may ask of the application's window, version and updates.
import { SHELL_CHANNELS, SHELL_PUSH_CHANNELS } from '../../src/services/dsh/shellChannels.ts';
import { isFilled } from '../../src/services/dsh/text.ts';
import { asks, listens, type PageTransport, sends } from './transport.ts';

export function createDesktopObject(transport: PageTransport) {
  const onOpenInWindow = listens(transport, SHELL_PUSH_CHANNELS.onOpenInWindow);
  const onUpdateState = listens(transport, SHELL_PUSH_CHANNELS['updates.onState']);

  return Object.freeze({
    runtime: 'desktop',
    getVersion: asks(transport, SHELL_CHANNELS.getVersion),
    getWindowChrome: asks(transport, SHELL_CHANNELS.getWindowChrome),
    setWindowAppearance: sends(transport, SHELL_CHANNELS.setWindowAppearance),
    closeBehavior: Object.freeze({
      get: asks(transport, SHELL_CHANNELS['closeBehavior.get']),
      set: sends(transport, SHELL_CHANNELS['closeBehavior.set']),
    }),
    onWindowChrome: listens(transport, SHELL_PUSH_CHANNELS.onWindowChrome),
    openExternal: sends(transport, SHELL_CHANNELS.openExternal),
    onOpenInWindow(callback: (url: string) => void): void {
      onOpenInWindow((url) => {
        if (isFilled(url)) callback(url);
      });
    },
    updates: Object.freeze({
      getState: asks(transport, SHELL_CHANNELS['updates.getState']),
      check: asks(transport, SHELL_CHANNELS['updates.check']),
      download: asks(transport, SHELL_CHANNELS['updates.download']),
      install: asks(transport, SHELL_CHANNELS['updates.install']),
      onState(callback: (state: unknown) => void): void {
        onUpdateState(callback);
      },
    }),
  });
}
