// Reads files up to the size limit of their format: either as a whole, or piece by piece to compute their hash.
import { createHash } from 'node:crypto';
import { closeSync, createReadStream, openSync, readFileSync, readSync, statSync } from 'node:fs';
import { finished } from 'node:stream/promises';
import { withTimeLimit } from '../../common/clock.ts';
import type { StoreContext } from './context.ts';
import { assertVersion, versionForStat } from './diskIdentity.ts';
import { storeError } from './errors.ts';
import { maxBytesFor } from './fileKinds.ts';
import type { Steps } from './longWork.ts';

interface FileState {
  readonly version: string;
  readonly size: number;
  readonly mtimeNs: bigint;
  readonly birthtimeNs: bigint;
  /**
   * True if the file isn't empty but uses no space on the disk, or if it is being fetched: a sync client such as
   * OneDrive may have to download its content first. On some disks, small files use no space either.
   */
  readonly isUnfetched: boolean;
}

export interface FileContent extends FileState {
  readonly bytes: Buffer<ArrayBuffer>;
}

export interface HashedContent extends FileState {
  readonly hash: string;
  /** The content as text. Empty unless the caller has asked for it. */
  readonly text: string;
}

/** How many bytes `hashContent` reads at once. Reading blocks the host, and a file server may be slow. */
const PIECE_BYTES = 256 * 1024;

/**
 * How many files may be fetched at the same time. Each fetch occupies one of Node's four worker threads, possibly
 * forever if the file server has disappeared. DNS look-ups need these threads too.
 */
const MAX_FETCHES = 3;
const MAX_FETCH_MS = 60_000;
/**
 * Running fetches. The key contains the file's number on the disk and its path. With the path alone, a new file at the
 * same path would count as unfetched too.
 */
const runningFetches = new Map<string, Promise<void>>();

export function readContent(target: string, maxBytes: number): FileContent {
  const state = readFileState(target, maxBytes);
  return { ...state, bytes: readFileSync(target) };
}

/**
 * Returns the version and size of a file. Call this before reading the file: if the file changes while it is read, the
 * returned version is out of date, and a later check notices the change.
 */
function readFileState(target: string, maxBytes: number): FileState {
  const stat = statSync(target, { bigint: true });
  if (!stat.isFile() || stat.size > maxBytes) throw storeError('FILE_TOO_LARGE');
  const { ino, mtimeNs, birthtimeNs } = stat;
  const isUnfetched = (stat.size > 0n && stat.blocks === 0n) || runningFetches.has(`${ino} ${target}`);
  return { version: versionForStat(stat), size: Number(stat.size), mtimeNs, birthtimeNs, isUnfetched };
}

/** Reads the whole file, so that a sync client downloads it. Throws after a minute, but the download continues. */
async function fetchFile(target: string): Promise<void> {
  const key = `${statSync(target, { bigint: true }).ino} ${target}`;
  if (!runningFetches.has(key)) {
    if (runningFetches.size === MAX_FETCHES) throw new Error('EBUSY');
    const fetching = finished(createReadStream(target).resume()).finally(() => runningFetches.delete(key));
    const createTimeoutError = () => new Error('ETIMEDOUT');
    runningFetches.set(key, withTimeLimit(fetching, MAX_FETCH_MS, createTimeoutError));
  }
  await runningFetches.get(key);
}

/**
 * Computes the file's hash and, if needed, returns its text. Throws VERSION_CONFLICT if the file changes during a
 * pause. If the file's version is in `knownHashes` and its text isn't needed, the file isn't read.
 */
export function* hashContent(
  target: string,
  maxBytes: number,
  needsText: boolean,
  knownHashes: ReadonlyMap<string, string> = new Map(),
): Steps<HashedContent> {
  const firstState = readFileState(target, maxBytes);
  const knownHash = knownHashes.get(firstState.version);
  if (knownHash && !needsText) return { ...firstState, hash: knownHash, text: '' };
  const failures: unknown[] = [];
  if (firstState.isUnfetched) yield () => fetchFile(target).catch((error) => failures.push(error));
  if (failures.length > 0) throw failures[0];
  const state = readFileState(target, maxBytes);
  const hash = createHash('sha256');
  const textPieces: Buffer[] = [];
  for (let position = 0; position < state.size; ) {
    const hasWaited = position > 0 && (yield);
    if (hasWaited) assertVersion(target, state.version);
    const piece = readPiece(target, position, Math.min(PIECE_BYTES, state.size - position));
    // The file has become shorter since its size was read.
    if (piece.length === 0) break;
    hash.update(piece);
    if (needsText) textPieces.push(piece);
    position += piece.length;
  }
  return { ...state, hash: hash.digest('hex'), text: Buffer.concat(textPieces).toString() };
}

/**
 * Reads one piece. Closes the file after each piece: on Windows, other programs may be unable to replace or delete an
 * open file.
 */
function readPiece(target: string, position: number, length: number): Buffer {
  const descriptor = openSync(target, 'r');
  try {
    const piece = Buffer.allocUnsafe(length);
    return piece.subarray(0, readSync(descriptor, piece, 0, length, position));
  } finally {
    closeSync(descriptor);
  }
}

/**
 * Throws if the size is above the limit for the format. Check this before writing: a larger file couldn't be indexed.
 */
export function assertSize({ limits }: StoreContext, extension: string, size: number): void {
  if (size > maxBytesFor(extension, limits)) throw storeError('FILE_TOO_LARGE');
}
