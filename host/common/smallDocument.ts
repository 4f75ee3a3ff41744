// The host's small documents on disk: read tolerantly, written whole. A write goes to a temporary file beside
// the target and is renamed over it, so a kill leaves either the old document or the new one.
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

/** The parsed document, or null where it is missing, unreadable or no JSON. */
export function readJsonDocument(filePath: string): unknown {
  try {
    return JSON.parse(readFileSync(filePath, 'utf8'));
  } catch {
    return null;
  }
}

export interface ReplaceFileOptions {
  /** Where the content is put first; it has to lie in the target's folder, so that the rename is one step. */
  readonly temporaryPath?: string;
  /** Runs once the content is on disk, right before it takes the target's place; throws to keep the old file. */
  readonly lastCheck?: () => void;
}

/** Replaces the file as a whole; it gets the given mode. Throws when that fails, leaving the old file. */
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
 * Replaces what has the new name. Windows refuses while another program holds one of the files, and virus checkers and
 * search indexes do so for a moment after every write. What another program saved meanwhile stays.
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

/** What a store needs of the disk to keep one document. */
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
