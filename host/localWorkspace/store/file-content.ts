// Reads files, within the size that their kind may have: whole, or in pieces for whoever needs no more than the hash.
import { createHash } from 'node:crypto';
import { closeSync, createReadStream, openSync, readFileSync, readSync, statSync } from 'node:fs';
import { finished } from 'node:stream/promises';
import { withTimeLimit } from '../../common/clock.ts';
import type { StoreContext } from './context.ts';
import { assertVersion, versionForStat } from './disk-identity.ts';
import { storeError } from './errors.ts';
import { maxBytesFor } from './file-kinds.ts';
import type { Steps } from './slices.ts';

interface FileState {
  readonly version: string;
  readonly size: number;
  readonly mtimeNs: bigint;
  readonly birthtimeNs: bigint;
  /**
   * True if the file takes no room on the disk or is being fetched. A sync client may have to fetch such a file first.
   * On some disks, small files take no room either.
   */
  readonly isUnfetched: boolean;
}

export interface FileContent extends FileState {
  readonly bytes: Buffer<ArrayBuffer>;
}

export interface HashedContent extends FileState {
  readonly hash: string;
  /** Empty where it isn't asked for. */
  readonly text: string;
}

/** A slow file server needs a moment for each. */
const PIECE_BYTES = 256 * 1024;

/** Each needs one of the four threads that serve the whole network, and where a file server is gone, it keeps that. */
const MAX_FETCHES = 3;
const MAX_FETCH_MS = 60_000;
/** By the file's number on the disk and its path: a file that has replaced an undelivered one can be read. */
const fetchByPath = new Map<string, Promise<void>>();

export function readContent(target: string, maxBytes: number): FileContent {
  const state = readFileState(target, maxBytes);
  return { ...state, bytes: readFileSync(target) };
}

/** To be asked before the file is read: one that changes meanwhile has another version by then. */
function readFileState(target: string, maxBytes: number): FileState {
  const stat = statSync(target, { bigint: true });
  if (!stat.isFile() || stat.size > maxBytes) throw storeError('FILE_TOO_LARGE');
  const { ino, mtimeNs, birthtimeNs } = stat;
  const isUnfetched = (stat.size > 0n && stat.blocks === 0n) || fetchByPath.has(`${ino} ${target}`);
  return { version: versionForStat(stat), size: Number(stat.size), mtimeNs, birthtimeNs, isUnfetched };
}

/** The client fetches a file as somebody reads it. Nobody waits any more for one that takes too long, but it goes on. */
async function fetchFile(target: string): Promise<void> {
  const key = `${statSync(target, { bigint: true }).ino} ${target}`;
  if (!fetchByPath.has(key)) {
    if (fetchByPath.size === MAX_FETCHES) throw new Error('EBUSY');
    const fetching = finished(createReadStream(target).resume()).finally(() => fetchByPath.delete(key));
    const createTimeoutError = () => new Error('ETIMEDOUT');
    fetchByPath.set(key, withTimeLimit(fetching, MAX_FETCH_MS, createTimeoutError));
  }
  await fetchByPath.get(key);
}

/** Fails with a conflict where the file has changed while this waited. */
export function* hashContent(target: string, maxBytes: number, needsText: boolean): Steps<HashedContent> {
  const failures: unknown[] = [];
  if (readFileState(target, maxBytes).isUnfetched)
    yield () => fetchFile(target).catch((error) => failures.push(error));
  if (failures.length > 0) throw failures[0];
  const state = readFileState(target, maxBytes);
  const hash = createHash('sha256');
  const textPieces: Buffer[] = [];
  for (let position = 0; position < state.size; ) {
    const hasWaited = position > 0 && (yield);
    if (hasWaited) assertVersion(target, state.version);
    const piece = readPiece(target, position, Math.min(PIECE_BYTES, state.size - position));
    // Cut off since its size was asked for.
    if (piece.length === 0) break;
    hash.update(piece);
    if (needsText) textPieces.push(piece);
    position += piece.length;
  }
  return { ...state, hash: hash.digest('hex'), text: Buffer.concat(textPieces).toString() };
}

/** On Windows nobody can replace or delete a file that is open, so it is opened for each piece anew. */
function readPiece(target: string, position: number, length: number): Buffer {
  const descriptor = openSync(target, 'r');
  try {
    const piece = Buffer.allocUnsafe(length);
    return piece.subarray(0, readSync(descriptor, piece, 0, length, position));
  } finally {
    closeSync(descriptor);
  }
}

/** Asked before anything is written: a file above the limit of its kind could not be indexed afterwards. */
export function assertSize({ limits }: StoreContext, extension: string, size: number): void {
  if (size > maxBytesFor(extension, limits)) throw storeError('FILE_TOO_LARGE');
}
