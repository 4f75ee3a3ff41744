// `desktop`: what the page may ask of the application's window, version and updates.
import { isFilled } from '../../src/services/dsh/text.ts';
import { asks, listens, type PageTransport, sends } from './transport.ts';

export function createDesktopObject(transport: PageTransport) {
  const onOpenInWindow = listens(transport, 'desktop:open-in-window');
  const onUpdateState = listens(transport, 'desktop:update:state');

  return Object.freeze({
    runtime: 'desktop',
    getVersion: asks(transport, 'desktop:getVersion'),
    getWindowChrome: asks(transport, 'desktop:getWindowChrome'),
    setWindowAppearance: sends(transport, 'desktop:setWindowAppearance'),
    closeBehavior: Object.freeze({
      get: asks(transport, 'desktop:closeBehavior:get'),
      set: sends(transport, 'desktop:closeBehavior:set'),
    }),
    onWindowChrome: listens(transport, 'desktop:window-chrome'),
    openExternal: sends(transport, 'desktop:openExternal'),
    onOpenInWindow(callback: (url: string) => void): void {
      onOpenInWindow((url) => {
        if (isFilled(url)) callback(url);
      });
    },
    updates: Object.freeze({
      getState: asks(transport, 'desktop:update:getState'),
      check: asks(transport, 'desktop:update:check'),
      download: asks(transport, 'desktop:update:download'),
      install: asks(transport, 'desktop:update:install'),
      onState(callback: (state: unknown) => void): void {
        onUpdateState(callback);
      },
    }),
  });
}
