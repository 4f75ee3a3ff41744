// The page's only way into the host: three objects that the page script has put on the window.
import type { createDesktopObject } from '../../host/pageBridge/desktop.ts';
import type { createDshRendererSurface } from '../../host/pageBridge/dshBridge.ts';
import type { createHollarvineDesktopObject } from '../../host/pageBridge/hollarvineDesktop.ts';

interface PageObjects {
  desktop: ReturnType<typeof createDesktopObject>;
  hollarvineDesktop: ReturnType<typeof createHollarvineDesktopObject>;
  dshBridge: ReturnType<typeof createDshRendererSurface>;
}

export const { desktop, hollarvineDesktop, dshBridge } = window as unknown as PageObjects;
