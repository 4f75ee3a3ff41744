// A minimal Electron program that shows the application's page. bench/startup.ts compares the start of the real host
// with it.
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { app, BrowserWindow, protocol } from 'electron';

const ROOT = path.resolve(import.meta.dirname, '..');
const CONTENT_TYPES: Record<string, string> = {
  '.css': 'text/css',
  '.js': 'text/javascript',
  '.html': 'text/html',
};

// Electron accepts this call only before the app is ready, so it must come before `whenReady`. As
// a standard scheme, `tqxapp` resolves relative addresses in the page as http does.
protocol.registerSchemesAsPrivileged([{ scheme: 'tqxapp', privileges: { standard: true, secure: true } }]);
await app.whenReady();
protocol.handle('tqxapp', async ({ url }) => {
  const { pathname } = new URL(url);
  const headers = { 'content-type': CONTENT_TYPES[path.extname(pathname)] ?? 'application/octet-stream' };
  return new Response(await readFile(path.join(ROOT, 'dist', pathname)), { headers });
});
const window = new BrowserWindow({
  width: 1440,
  height: 900,
  show: false,
  webPreferences: { preload: path.join(ROOT, 'build/host/preload.cjs'), sandbox: false },
});
// The listener is added before the page loads, because the event can come before `loadURL` has
// finished.
window.once('ready-to-show', () => window.show());
await window.loadURL('tqxapp://bundle/index.html');
