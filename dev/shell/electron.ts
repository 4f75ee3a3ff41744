// Stands in for the "electron" module if Electron isn't installed. Exports what the host uses, and shows windows in
// Chromium. Put no rules of the application into this folder.
export { app } from './app.ts';
export { BrowserWindow } from './browserWindow.ts';
export { dialog } from './dialogs.ts';
export { nativeImage } from './images.ts';
export { Menu, MenuItem } from './menus.ts';
export { ipcMain } from './pages/channels.ts';
export { safeStorage } from './safeStorage.ts';
export { protocol, session } from './sessions.ts';
export { screen, shell } from './system.ts';
export { Notification, Tray } from './tray.ts';
export { autoUpdater, net } from './updates.ts';
