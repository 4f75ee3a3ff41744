import { chmodSync, mkdirSync } from 'node:fs';

/** Creates the folder if it is missing, and lets only the current user open it (not enforced on Windows). */
export function makePrivateFolder(folder: string): void {
  mkdirSync(folder, { recursive: true });
  chmodSync(folder, 0o700);
}
