// Reads and writes small files. New content is written to a temporary file, which then replaces the old file. So if the
// process is killed, either the old or the new content is there, never a mixture.
import { randomUUID } from 'node:crypto';
import {
  closeSync,
  existsSync,
  fsyncSync,
  openSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { MAX_FILE_LOCK_MS, removeFile } from './removal.ts';

/** Returns the parsed JSON file, or null if the file is missing, unreadable or not JSON. */
export function readJsonDocument(filePath: string): unknown {
  try {
    return JSON.parse(readFileSync(filePath, 'utf8'));
  } catch {
    return null;
  }
}

export interface ReplaceFileOptions {
  /**
   * The temporary file for the new content. It must be in the same folder as the file that it replaces: a rename to
   * another disk would fail.
   */
  readonly temporaryPath?: string;
  /** Runs just before the old file is replaced. If it throws, the old file stays. */
  readonly lastCheck?: () => void;
}

/** Creates or replaces a file. Throws if that fails: the old file then stays unchanged. */
export function replaceFile(
  filePath: string,
  content: string | Uint8Array,
  mode = 0o600,
  { temporaryPath = `${filePath}.${randomUUID()}.tmp`, lastCheck }: ReplaceFileOptions = {},
): void {
  try {
    const descriptor = openSync(temporaryPath, 'wx', mode);
    try {
      writeFileSync(descriptor, content);
      fsyncSync(descriptor);
    } finally {
      closeSync(descriptor);
    }
    lastCheck?.();
    renameFile(temporaryPath, filePath);
  } catch (error) {
    removeFile(temporaryPath);
    throw error;
  }
}

const LOCKED_FILE_CODES = ['EACCES', 'EBUSY', 'EPERM'];

/**
 * Renames a file, and replaces any file that has the new name. On Windows, this fails while another program, such as a
 * virus checker, uses one of the files. So the rename is tried again for a short time, but not if the file to be
 * replaced has changed meanwhile.
 */
export function renameFile(from: string, to: string, rename = renameSync, platform = process.platform): void {
  const giveUpAt = performance.now() + MAX_FILE_LOCK_MS;
  const changedAt = () => statSync(to, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  let firstChangedAt: number | null = null;
  for (;;) {
    try {
      rename(from, to);
      return;
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException;
      if (platform !== 'win32' || !LOCKED_FILE_CODES.includes(code) || performance.now() > giveUpAt)
        throw error;
      firstChangedAt ??= changedAt();
      if (changedAt() !== firstChangedAt) throw error;
    }
  }
}

/** The file functions that a store needs for its document. Tests replace some of them. */
export interface DocumentFiles {
  existsSync(filePath: string): boolean;
  readFileSync(filePath: string, encoding: 'utf8'): string;
  writeFileSync(filePath: string, content: string): void;
  renameSync(from: string, to: string): void;
}

export const documentFiles: DocumentFiles = {
  existsSync,
  readFileSync,
  writeFileSync: replaceFile,
  renameSync: renameFile,
};
