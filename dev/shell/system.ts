// Stands in for Electron's `screen`, and for `shell`, which opens links and files in other programs.
import { spawn } from 'node:child_process';
import type { Display, Rectangle, Shell } from 'electron';
import { desk } from './desktopState.ts';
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
  // Without a screen, nothing is opened: the target is only printed.
  if (settings.isHeadless) {
    printFromShell(`would open ${target}`);
    return;
  }
  const opener = { darwin: 'open', win32: 'explorer' }[process.platform as string] ?? 'xdg-open';
  spawn(opener, [target], { stdio: 'ignore', detached: true })
    .on('error', () => {})
    .unref();
}
