// The screen, and what the system opens for the application.
import { spawn } from 'node:child_process';
import type { Display, Rectangle, Shell } from 'electron';
import { desk } from './desk.ts';
import { printFromShell } from './say.ts';
import { settings } from './settings.ts';

export const screen = {
  getPrimaryDisplay(): Pick<Display, 'id' | 'bounds' | 'workArea' | 'workAreaSize' | 'size' | 'scaleFactor'> {
    const [width, height] = settings.workArea.split('x').map(Number) as [number, number];
    const workArea: Rectangle = { x: 0, y: 0, width, height };
    return { id: 1, bounds: workArea, workArea, workAreaSize: workArea, size: workArea, scaleFactor: 1 };
  },
};

export const shell: Pick<Shell, 'openExternal' | 'openPath' | 'showItemInFolder'> = {
  openExternal: async (url) => openTarget(url),
  async openPath(path) {
    openTarget(path);
    return '';
  },
  showItemInFolder: (path) => openTarget(path),
};

function openTarget(target: string): void {
  desk.opened.push(target);
  // Where nobody sits at a screen, nothing else opens either.
  if (settings.isHeadless) {
    printFromShell(`would open ${target}`);
    return;
  }
  const opener = { darwin: 'open', win32: 'explorer' }[process.platform as string] ?? 'xdg-open';
  spawn(opener, [target], { stdio: 'ignore', detached: true })
    .on('error', () => {})
    .unref();
}
