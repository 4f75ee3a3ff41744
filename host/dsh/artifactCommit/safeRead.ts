// Reads files in the engine's sandbox, and no files outside. The agent chooses the path, which may lead through a link
// to the user's other files. The agent may also change the file while the host reads it.
import { hash } from 'node:crypto';
import {
  type BigIntStats,
  closeSync,
  constants,
  existsSync,
  fstatSync,
  lstatSync,
  openSync,
  readSync,
  realpathSync,
  type Stats,
} from 'node:fs';
import path from 'node:path';
import { isFilled } from '#shared/simpleValues.ts';
import { isBelow } from '../../localWorkspace/store/paths.ts';

type LinkStatus = Pick<Stats, 'isSymbolicLink' | 'isFile' | 'nlink'>;
type FileStatus = Pick<BigIntStats, 'isFile' | 'nlink' | 'size' | 'dev' | 'ino' | 'mtimeNs'>;

export interface ArtifactSafeIo {
  existsSync(file: string): boolean;
  lstatSync(file: string): LinkStatus;
  realpathSync(file: string): string;
  openSync(file: string, flags: number): number;
  fstatSync(descriptor: number): FileStatus;
  readSync(descriptor: number, buffer: Uint8Array, offset: number, length: number, position: number): number;
  closeSync(descriptor: number): void;
}

export const realArtifactSafeIo: ArtifactSafeIo = {
  existsSync,
  lstatSync: (file) => lstatSync(file),
  realpathSync: (file) => realpathSync.native(file),
  openSync,
  fstatSync: (descriptor) => fstatSync(descriptor, { bigint: true }),
  readSync,
  closeSync,
};

/** With `O_NOFOLLOW`, opening a link fails. Windows doesn't have this flag. */
const OPEN_FLAGS = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0);

export type ArtifactReadCode =
  | 'PATH_INVALID'
  | 'SANDBOX_INVALID'
  | 'PATH_ESCAPE'
  | 'FILE_NOT_FOUND'
  | 'NOT_REGULAR_FILE'
  | 'MULTI_LINK'
  | 'REALPATH_FAILED'
  | 'OPEN_FAILED'
  | 'EMPTY_CONTENT'
  | 'FILE_TOO_LARGE'
  | 'SIZE_CHANGED'
  | 'FILE_MUTATED';

export interface ArtifactFile {
  readonly bytes: Uint8Array;
  readonly size: number;
  readonly contentHash: string;
  readonly realPath: string;
  readonly writtenAt: bigint;
}

export type ArtifactSafeReadResult =
  ({ readonly ok: true } & ArtifactFile) | { readonly ok: false; readonly code: ArtifactReadCode };

/**
 * Reads a file below `folder`, which is a session's folder or the whole sandbox. `presentedPath` is absolute or
 * relative to `folder`. Refuses paths that lead out of `folder` through a link, because the agent may have made the
 * link. The path of the sandbox itself may contain links: the system's temporary folder is often a link.
 */
export function safeReadArtifactFile(
  io: ArtifactSafeIo,
  sandboxRoot: string,
  presentedPath: string,
  maxBytes: number,
  folder = sandboxRoot,
): ArtifactSafeReadResult {
  if (!isFilled(presentedPath) || presentedPath.includes('\0')) return refuse('PATH_INVALID');
  if (!isFilled(sandboxRoot)) return refuse('SANDBOX_INVALID');
  const file = sandboxPathOf(io, folder, presentedPath);
  if (!isBelow(folder, file)) return refuse('PATH_ESCAPE');
  if (!io.existsSync(file)) return refuse('FILE_NOT_FOUND');
  const linkStatus = io.lstatSync(file);
  if (linkStatus.isSymbolicLink() || !linkStatus.isFile()) return refuse('NOT_REGULAR_FILE');
  if (linkStatus.nlink > 1) return refuse('MULTI_LINK');
  let realPath: string;
  try {
    realPath = io.realpathSync(file);
  } catch {
    return refuse('REALPATH_FAILED');
  }
  const realFolder = path.join(io.realpathSync(sandboxRoot), path.relative(sandboxRoot, folder));
  if (!isBelow(realFolder, realPath)) return refuse('PATH_ESCAPE');
  let descriptor: number;
  try {
    descriptor = io.openSync(realPath, OPEN_FLAGS);
  } catch {
    return refuse('OPEN_FAILED');
  }
  try {
    return readOpenFile(io, descriptor, realPath, maxBytes);
  } finally {
    try {
      io.closeSync(descriptor);
    } catch {
      // The result is known already, so an error while closing the file doesn't matter.
    }
  }
}

function refuse(code: ArtifactReadCode): { readonly ok: false; readonly code: ArtifactReadCode } {
  return { ok: false, code };
}

/**
 * Returns the absolute path of a presented file. The sandbox's path may contain links, but programs often report paths
 * with all links resolved. Such a path is changed back into one below `sandboxRoot`.
 */
export function sandboxPathOf(
  io: Pick<ArtifactSafeIo, 'realpathSync'>,
  sandboxRoot: string,
  presentedPath: string,
): string {
  const file = path.isAbsolute(presentedPath)
    ? path.normalize(presentedPath)
    : path.join(sandboxRoot, presentedPath);
  if (isBelow(sandboxRoot, file)) return file;
  try {
    const realRoot = io.realpathSync(sandboxRoot);
    return isBelow(realRoot, file) ? path.join(sandboxRoot, path.relative(realRoot, file)) : file;
  } catch {
    return file;
  }
}

function readOpenFile(
  io: ArtifactSafeIo,
  descriptor: number,
  realPath: string,
  maxBytes: number,
): ArtifactSafeReadResult {
  const status = io.fstatSync(descriptor);
  if (!status.isFile()) return refuse('NOT_REGULAR_FILE');
  if (status.nlink > 1n) return refuse('MULTI_LINK');
  if (status.size <= 0n) return refuse('EMPTY_CONTENT');
  if (status.size > BigInt(maxBytes)) return refuse('FILE_TOO_LARGE');
  const size = Number(status.size);
  const bytes = Buffer.alloc(size);
  let bytesRead = 0;
  while (bytesRead < size) {
    const count = io.readSync(descriptor, bytes, bytesRead, size - bytesRead, bytesRead);
    if (count <= 0) return refuse('SIZE_CHANGED');
    bytesRead += count;
  }
  if (fingerprintOf(io.fstatSync(descriptor)) !== fingerprintOf(status)) return refuse('FILE_MUTATED');
  return { ok: true, bytes, size, contentHash: hash('sha256', bytes), realPath, writtenAt: status.mtimeNs };
}

function fingerprintOf({ dev, ino, size, mtimeNs }: FileStatus): string {
  return [dev, ino, size, mtimeNs].join(':');
}
