// Electron runs this script before the scripts of the main window's page, in a separate context. It gives the page
// three objects for sending requests to the host. The host itself checks who sends a request.
import { contextBridge, ipcRenderer, webUtils } from 'electron';
import { DSH_BRIDGE_EVENT_CHANNEL } from '#shared/protocol/bridgeTables.ts';
import { errorText } from './common/errorText.ts';
import { createDesktopObject } from './pageBridge/desktop.ts';
import { createDshRendererSurface } from './pageBridge/dshBridge.ts';
import { createHollarvineDesktopObject } from './pageBridge/hollarvineDesktop.ts';
import type { PageTransport } from './pageBridge/transport.ts';

const transport: PageTransport = {
  async invoke(channel, ...payload) {
    try {
      return await ipcRenderer.invoke(channel, ...payload);
    } catch (error) {
      throw new Error(unwrapHostError(channel, error));
    }
  },
  addListener: (channel, listener) => void ipcRenderer.on(channel, listener),
  removeListener: (channel, listener) => void ipcRenderer.off(channel, listener),
};

/** Returns the host's error text without the words that Electron adds to it. */
function unwrapHostError(channel: string, error: unknown): string {
  const message = errorText(error);
  const prefix = `Error invoking remote method '${channel}': `;
  return message.startsWith(prefix) ? message.slice(prefix.length).replace(/^\w*Error: /, '') : message;
}

contextBridge.exposeInMainWorld('desktop', createDesktopObject(transport));
contextBridge.exposeInMainWorld(
  'hollarvineDesktop',
  createHollarvineDesktopObject(transport, {
    name: process.platform,
    getPathForFile: (file) => webUtils.getPathForFile(file as File),
  }),
);
contextBridge.exposeInMainWorld(
  'dshBridge',
  createDshRendererSurface({
    invoke: transport.invoke,
    addEventListener: (listener) => transport.addListener(DSH_BRIDGE_EVENT_CHANNEL, listener),
    removeEventListener: (listener) => transport.removeListener(DSH_BRIDGE_EVENT_CHANNEL, listener),
  }),
);
