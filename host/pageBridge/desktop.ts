// The page's `desktop` object: requests about the application's window, version and updates.
import type { DesktopUpdaterState } from '#shared/shellRequests.ts';
import { isFilled } from '#shared/simpleValues.ts';
import { createShellCalls } from './shellCalls.ts';
import type { PageTransport } from './transport.ts';

export function createDesktopObject(transport: PageTransport) {
  const { methodFor, methodWithInputFor, pushHookFor } = createShellCalls(transport);
  const onOpenInWindow = pushHookFor('onOpenInWindow');
  const onUpdateState = pushHookFor('updates.onState');

  return Object.freeze({
    runtime: 'desktop',
    getVersion: methodFor('getVersion'),
    getWindowChrome: methodFor('getWindowChrome'),
    setWindowAppearance: methodWithInputFor('setWindowAppearance'),
    closeBehavior: Object.freeze({
      get: methodFor('closeBehavior.get'),
      set: methodWithInputFor('closeBehavior.set'),
    }),
    onWindowChrome: pushHookFor('onWindowChrome'),
    openExternal: methodWithInputFor('openExternal'),
    onOpenInWindow(callback: (url: string) => void): void {
      onOpenInWindow((url) => {
        if (isFilled(url)) callback(url);
      });
    },
    updates: Object.freeze({
      getState: methodFor('updates.getState'),
      check: methodFor('updates.check'),
      download: methodFor('updates.download'),
      install: methodFor('updates.install'),
      onState(callback: (state: DesktopUpdaterState) => void): void {
        onUpdateState(callback);
      },
    }),
  });
}
