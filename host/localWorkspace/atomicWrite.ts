// Writes files so that a crash or a power cut can't damage them: the file then has either its old or its new content.
import { randomUUID } from 'node:crypto';
import { closeSync, fsyncSync, openSync } from 'node:fs';
import path from 'node:path';
import { replaceFile } from '../common/smallDocument.ts';

const TEMPORARY_NAME_PATTERN = /^\.hollarvine-[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;

/**
 * Whether the name is the default name of a temporary file from `writeFileAtomically`. If the process is killed while
 * writing, this file remains on the disk.
 */
export function isTemporaryFileName(name: string): boolean {
  return TEMPORARY_NAME_PATTERN.test(name);
}

export interface AtomicWriteOptions {
  /** The name of the temporary file, which is in the same folder as the target. */
  readonly temporaryName?: string;
  /** Runs just before the old file is replaced. If it throws, the old file stays. */
  readonly lastCheck?: () => void;
  /** The permissions of the file. By default, only the user can read and write it. */
  readonly mode?: number;
}

/** Creates or replaces a file. Throws if that fails: the old file then stays unchanged. */
export function writeFileAtomically(
  target: string,
  content: string | Uint8Array,
  { temporaryName = `.hollarvine-${randomUUID()}.tmp`, lastCheck, mode = 0o600 }: AtomicWriteOptions = {},
): void {
  const folder = path.dirname(target);
  replaceFile(target, content, mode, { temporaryPath: path.join(folder, temporaryName), lastCheck });
  fsyncDirectory(folder);
}

/**
 * Makes sure that a power cut doesn't undo the creation, renaming or deletion of files in the folder. Some systems
 * can't do this, so errors are ignored.
 */
export function fsyncDirectory(folder: string): void {
  try {
    const descriptor = openSync(folder, 'r');
    try {
      fsyncSync(descriptor);
    } finally {
      closeSync(descriptor);
    }
  } catch {}
}
