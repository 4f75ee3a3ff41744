// Writes into the engine's sandbox and removes from it. The agent works there too, and may have made one of its folders
// a link to the user's other files: there nothing is changed.
import { randomBytes } from 'node:crypto';
import { existsSync, lstatSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { removeFile } from '../../common/removal.ts';
import { renameFile } from '../../common/smallDocument.ts';
import { isBelow, isConfined } from '../../localWorkspace/store/paths.ts';

export interface CloudArtifactStagingIo {
  /** Creates missing parents too. */
  mkdirSync(folder: string): void;
  writeFileSync(file: string, bytes: Uint8Array): void;
  /** Replaces what is there. */
  renameSync(from: string, to: string): void;
  existsSync(file: string): boolean;
}

export const realCloudArtifactStagingIo: CloudArtifactStagingIo = {
  mkdirSync: (folder) => void mkdirSync(folder, { recursive: true, mode: 0o700 }),
  writeFileSync: (file, bytes) => writeFileSync(file, bytes, { mode: 0o600, flag: 'wx' }),
  renameSync: renameFile,
  existsSync,
};

export type StagingWrite =
  | { readonly ok: true; readonly absolutePath: string }
  | { readonly ok: false; readonly code: 'PATH_ESCAPE' | 'WRITE_FAILED' };

/** The file is there whole or not at all; one that was there is replaced. */
export function writeCloudArtifactStagingAtomic(
  io: CloudArtifactStagingIo,
  sandboxRoot: string,
  relativePath: string,
  bytes: Uint8Array,
): StagingWrite {
  if (!sandboxRoot) return { ok: false, code: 'PATH_ESCAPE' };
  const root = path.resolve(sandboxRoot);
  const target = path.resolve(root, relativePath);
  try {
    if (!isBelow(root, target) || leadsOutThroughLink(io, root, target))
      return { ok: false, code: 'PATH_ESCAPE' };
    io.mkdirSync(path.dirname(target));
    const temporary = `${target}.tmp-${randomBytes(6).toString('hex')}`;
    io.writeFileSync(temporary, bytes);
    io.renameSync(temporary, target);
    return { ok: true, absolutePath: target };
  } catch {
    return { ok: false, code: 'WRITE_FAILED' };
  }
}

/** Asked of the folders that exist; the others are about to be made. */
function leadsOutThroughLink(io: CloudArtifactStagingIo, root: string, target: string): boolean {
  let entry = target;
  while (entry !== root && !io.existsSync(path.dirname(entry))) entry = path.dirname(entry);
  return entry !== root && !isConfined(root, entry);
}

/** To be asked before a file is removed by its path. Fails when the folder, or that of the file, is gone. */
export function isInFolder(folder: string, file: string): boolean {
  return !lstatSync(folder).isSymbolicLink() && isConfined(folder, file);
}

/** True when the file was there and is gone. Only a regular file is removed, never what a link leads to. */
export function removeSandboxFile(folder: string, sandboxPath: string): boolean {
  const root = path.resolve(folder);
  const file = path.resolve(sandboxPath);
  if (!isBelow(root, file) || !lstatSync(file, { throwIfNoEntry: false })?.isFile()) return false;
  if (!isInFolder(root, file)) return false;
  removeFile(file);
  return true;
}
