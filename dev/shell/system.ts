// The screen, and what the system opens for the application.
import { spawn } from 'node:child_process';
import type { Display, Rectangle, Shell } from 'electron';
import { desk } from './desk.ts';
import { say } from './say.ts';
import { settings } from './settings.ts';

export const screen = {
  getPrimaryDisplay(): Pick<Display, 'id' | 'bounds' | 'workArea' | 'workAreaSize' | 'size' | 'scaleFactor'> {
    const [width, height] = settings.workArea.split('x').map(Number) as [number, number];
    const workArea: Rectangle = { x: 0, y: 0, width, height };
    return { id: 1, bounds: workArea, workArea, workAreaSize: workArea, size: workArea, scaleFactor: 1 };
  },
};

export const shell: Pick<Shell, 'openExternal' | 'openPath' | 'showItemInFolder'> = {
  openExternal: async (url) => open(url),
  async openPath(path) {
    open(path);
    return '';
  },
  showItemInFolder: (path) => open(path),
};

function open(target: string): void {
  desk.opened.push(target);
  // Where nobody sits at a screen, nothing else opens either.
  if (settings.headless) {
    say(`would open ${target}`);
    return;
  }
  const opener = { darwin: 'open', win32: 'explorer' }[process.platform as string] ?? 'xdg-open';
  spawn(opener, [target], { stdio: 'ignore', detached: true })
    .on('error', () => {})
    .unref();
}
