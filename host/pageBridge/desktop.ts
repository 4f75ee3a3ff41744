// `desktop`: what the page may ask of the application's window, version and updates.
import type { DesktopUpdaterState } from '../../src/services/dsh/shellRequests.ts';
import { isFilled } from '../../src/services/dsh/text.ts';
import { createShellCalls } from './shellCalls.ts';
import type { PageTransport } from './transport.ts';

export function createDesktopObject(transport: PageTransport) {
  const { asks, sends, hears } = createShellCalls(transport);
  const onOpenInWindow = hears('onOpenInWindow');
  const onUpdateState = hears('updates.onState');

  return Object.freeze({
    runtime: 'desktop',
    getVersion: asks('getVersion'),
    getWindowChrome: asks('getWindowChrome'),
    setWindowAppearance: sends('setWindowAppearance'),
    closeBehavior: Object.freeze({
      get: asks('closeBehavior.get'),
      set: sends('closeBehavior.set'),
    }),
    onWindowChrome: hears('onWindowChrome'),
    openExternal: sends('openExternal'),
    onOpenInWindow(callback: (url: string) => void): void {
      onOpenInWindow((url) => {
        if (isFilled(url)) callback(url);
      });
    },
    updates: Object.freeze({
      getState: asks('updates.getState'),
      check: asks('updates.check'),
      download: asks('updates.download'),
      install: asks('updates.install'),
      onState(callback: (state: DesktopUpdaterState) => void): void {
        onUpdateState(callback);
      },
    }),
  });
}
