// On Windows, Chromium's sandbox may fail to start if the application is on another drive than the system.
import { win32 } from 'node:path';

export function shouldDisableWindowsSandbox(execPath: string, systemDrive: string | undefined): boolean {
  return rootOf(execPath) !== rootOf(`${systemDrive?.trim() || 'C:'}\\`);
}

function rootOf(path: string): string {
  return win32.parse(win32.normalize(path)).root.toUpperCase();
}
