// Removes files and folders. On Windows, Node's `rmSync` can end the whole process, which no `catch` prevents: this
// happens if another program uses a file and the system's code page lacks a character of its path. So on Windows, each
// file and each folder is removed with a call of its own.
import { lstatSync, readdirSync, rmdirSync, rmSync, unlinkSync } from 'node:fs';
import path from 'node:path';

/**
 * How long to retry on Windows while a file is in use. A virus checker may be reading the file, or a program that used
 * it may have only just ended.
 */
export const MAX_FILE_LOCK_MS = 300;

/** Removes a file, or a link without its target. Does nothing if the path doesn't exist. */
export function removeFile(file: string): void {
  try {
    unlinkSync(file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
}

/**
 * Removes a file, or a folder with everything in it. Does nothing if the path doesn't exist. Throws if something can't
 * be removed.
 */
export function removeTree(target: string, platform = process.platform): void {
  if (platform !== 'win32') {
    rmSync(target, { recursive: true, force: true, maxRetries: 3 });
    return;
  }
  const giveUpAt = performance.now() + MAX_FILE_LOCK_MS;
  for (;;) {
    try {
      removeOneByOne(target);
      return;
    } catch (error) {
      if (performance.now() > giveUpAt) throw error;
    }
  }
}

/** Removes as much as possible, and then throws the first error. */
function removeOneByOne(target: string): void {
  const status = lstatSync(target, { throwIfNoEntry: false });
  if (!status?.isDirectory()) {
    removeFile(target);
    return;
  }
  const failures: unknown[] = [];
  for (const name of readdirSync(target)) {
    try {
      removeOneByOne(path.join(target, name));
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
  rmdirSync(target);
}
