// Stands in for the Electron program where that isn't installed: the same names, as far as the host uses them, on top
// of a Chromium. It holds no rules of the application.
export { app } from './app.ts';
export { dialog } from './dialogs.ts';
export { nativeImage } from './images.ts';
export { Menu, MenuItem } from './menus.ts';
export { ipcMain } from './pages/channels.ts';
export { safeStorage } from './secrets.ts';
export { protocol, session } from './sessions.ts';
export { screen, shell } from './system.ts';
export { Notification, Tray } from './tray.ts';
export { autoUpdater, net } from './updates.ts';
export { BrowserWindow } from './windows.ts';
