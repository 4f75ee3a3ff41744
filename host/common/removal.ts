// Removes files and folders. On Windows Node's `rmSync` ends the whole process where another program holds an entry and the
// system's code page lacks a character of its path, and no `catch` helps; so here each entry goes by a call of its own.
import { lstatSync, readdirSync, rmdirSync, rmSync, unlinkSync } from 'node:fs';
import path from 'node:path';

/** How long Windows may go on holding a file whose program has just ended, or that a virus checker looks at. */
export const MAX_FILE_LOCK_MS = 300;

/** Removes the file, or the link itself; a missing one is no error. */
export function removeFile(file: string): void {
  try {
    unlinkSync(file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
}

/** Removes the entry with all below it; a missing one is no error. Throws when something is left. */
export function removeTree(target: string, platform = process.platform): void {
  if (platform !== 'win32') {
    rmSync(target, { recursive: true, force: true, maxRetries: 3 });
    return;
  }
  const giveUpAt = performance.now() + MAX_FILE_LOCK_MS;
  for (;;) {
    try {
      removeEntries(target);
      return;
    } catch (error) {
      if (performance.now() > giveUpAt) throw error;
    }
  }
}

/** What can't be removed keeps only the folders above it. */
function removeEntries(target: string): void {
  const status = lstatSync(target, { throwIfNoEntry: false });
  if (!status?.isDirectory()) {
    removeFile(target);
    return;
  }
  const failures: unknown[] = [];
  for (const name of readdirSync(target)) {
    try {
      removeEntries(path.join(target, name));
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
  rmdirSync(target);
}
