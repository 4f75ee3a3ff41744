// Writes files so that a crash or a power cut can't damage them: the file then has either its old or its new content.
import { randomUUID } from 'node:crypto';
import { chmodSync, chownSync, closeSync, fsyncSync, openSync, statSync } from 'node:fs';
import path from 'node:path';
import { renameFile, replaceFile } from '../common/smallDocument.ts';

const TEMPORARY_NAME_PATTERN = /^\.hollarvine-[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;

/**
 * Whether the name is the default name of a temporary file from `writeFileAtomically`. If the process is killed while
 * writing, this file remains on the disk.
 */
export function isTemporaryFileName(name: string): boolean {
  return TEMPORARY_NAME_PATTERN.test(name);
}

export function createTemporaryName(): string {
  return `.hollarvine-${randomUUID()}.tmp`;
}

/** New content that is already on the disk, in a temporary file. */
export interface PreparedFile {
  readonly temporaryPath: string;
  readonly hash: string;
}

export interface AtomicWriteOptions {
  /** The name of the temporary file, which is in the same folder as the target. */
  readonly temporaryName?: string;
  /** Runs just before the old file is replaced. If it throws, the old file stays. */
  readonly lastCheck?: () => void;
  /**
   * The permissions of the file. By default, a replaced file keeps its permissions, and only the user can read and write
   * a new file.
   */
  readonly mode?: number;
}

/** Creates or replaces a file. Throws if that fails: the old file then stays unchanged. */
export function writeFileAtomically(
  target: string,
  content: string | Uint8Array | PreparedFile,
  { temporaryName = createTemporaryName(), lastCheck, mode }: AtomicWriteOptions = {},
): void {
  const folder = path.dirname(target);
  const isPrepared = typeof content === 'object' && 'temporaryPath' in content;
  const temporaryPath = isPrepared ? content.temporaryPath : path.join(folder, temporaryName);
  const checkAndSetPermissions = () => {
    if (mode === undefined) copyPermissions(target, temporaryPath);
    lastCheck?.();
  };
  if (isPrepared) {
    if (mode !== undefined) chmodSync(temporaryPath, mode);
    checkAndSetPermissions();
    renameFile(temporaryPath, target);
  } else replaceFile(target, content, mode, { temporaryPath, lastCheck: checkAndSetPermissions });
  fsyncDirectory(folder);
}

/**
 * Gives a file the permissions of another one, so that colleagues can still open it. Does nothing if the other file
 * doesn't exist. Some disks have no permissions, so errors are ignored.
 */
function copyPermissions(from: string, to: string): void {
  try {
    const { gid, mode } = statSync(from);
    chmodSync(to, changeGroup(to, gid) ? mode : withoutGroupRights(mode));
  } catch {}
}

/** Returns false if the user doesn't belong to the group: the file then stays in one of his own groups. */
function changeGroup(file: string, gid: number): boolean {
  try {
    chownSync(file, -1, gid);
    return true;
  } catch {
    return false;
  }
}

/** Removes the rights that the file's group has, but not everybody. */
const withoutGroupRights = (mode: number) => mode & (0o707 | ((mode & 0o7) << 3));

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
