// Writes and deletes files in the engine's sandbox. The agent may have replaced a folder there with a link to the
// user's other files. Nothing is changed through such a link.
import { randomBytes } from 'node:crypto';
import { existsSync, lstatSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { removeFile } from '../../common/removal.ts';
import { renameFile } from '../../common/smallDocument.ts';
import { isBelow, isConfined } from '../../localWorkspace/store/paths.ts';

export interface CloudArtifactStagingIo {
  /** Creates the folder and all missing folders above it. */
  mkdirSync(folder: string): void;
  writeFileSync(file: string, bytes: Uint8Array): void;
  /** Replaces the file `to` if it exists. */
  renameSync(from: string, to: string): void;
  existsSync(file: string): boolean;
}

export const realCloudArtifactStagingIo: CloudArtifactStagingIo = {
  mkdirSync: (folder) => void mkdirSync(folder, { recursive: true, mode: 0o700 }),
  writeFileSync: (file, bytes) => writeFileSync(file, bytes, { mode: 0o600, flag: 'wx' }),
  renameSync: renameFile,
  existsSync,
};

export type StagingWriteResult =
  | { readonly ok: true; readonly absolutePath: string }
  | { readonly ok: false; readonly code: 'PATH_ESCAPE' | 'WRITE_FAILED' };

/** Writes the whole file or nothing. Replaces an existing file. */
export function writeCloudArtifactStagingAtomic(
  io: CloudArtifactStagingIo,
  sandboxRoot: string,
  relativePath: string,
  bytes: Uint8Array,
): StagingWriteResult {
  if (!sandboxRoot) return { ok: false, code: 'PATH_ESCAPE' };
  const root = path.resolve(sandboxRoot);
  const target = path.resolve(root, relativePath);
  try {
    if (!isBelow(root, target) || leadsOutThroughLink(io, root, target))
      return { ok: false, code: 'PATH_ESCAPE' };
    io.mkdirSync(path.dirname(target));
    const temporaryFile = `${target}.tmp-${randomBytes(6).toString('hex')}`;
    io.writeFileSync(temporaryFile, bytes);
    io.renameSync(temporaryFile, target);
    return { ok: true, absolutePath: target };
  } catch {
    return { ok: false, code: 'WRITE_FAILED' };
  }
}

/**
 * True if a link in the target's path leads out of `root`. Folders that don't exist yet aren't checked, because the
 * host creates them afterwards.
 */
function leadsOutThroughLink(io: CloudArtifactStagingIo, root: string, target: string): boolean {
  let entry = target;
  while (entry !== root && !io.existsSync(path.dirname(entry))) entry = path.dirname(entry);
  return entry !== root && !isConfined(root, entry);
}

/**
 * True if the file really lies in the folder, and not somewhere else behind a link. Check this before you delete a file
 * by its path. Throws if the folder, or the file's own folder, doesn't exist.
 */
export function isInFolder(folder: string, file: string): boolean {
  return !lstatSync(folder).isSymbolicLink() && isConfined(folder, file);
}

/**
 * Deletes a file in the folder. Returns false, and deletes nothing, if the path is missing, isn't a regular file or
 * leads out of the folder.
 */
export function removeSandboxFile(folder: string, sandboxPath: string): boolean {
  const root = path.resolve(folder);
  const file = path.resolve(sandboxPath);
  if (!isBelow(root, file) || !lstatSync(file, { throwIfNoEntry: false })?.isFile()) return false;
  if (!isInFolder(root, file)) return false;
  removeFile(file);
  return true;
}
