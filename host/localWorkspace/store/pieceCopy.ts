// Copies a file in pieces, so that the host can do other work between them. Encrypts or decrypts the copy if needed.
import { createHash, type KeyObject } from 'node:crypto';
import { type FileHandle, open } from 'node:fs/promises';
import { createDecryption, createEncryption, HEADER_BYTES } from '../local-agent-crypto.ts';
import { versionForStat } from './diskIdentity.ts';
import { storeError } from './errors.ts';

export const PIECE_BYTES = 1024 * 1024;

export interface PieceCopyOptions {
  /** Encrypts the copy with this key. */
  readonly encryptionKey?: KeyObject;
  /** Decrypts the source with this key. */
  readonly decryptionKey?: KeyObject;
  /** Called before each piece is written. If it throws, the copy ends. */
  readonly onPiece: () => void;
}

export interface CopiedContent {
  /** The version of the source file, or null if the source is bytes. */
  readonly sourceVersion: string | null;
  /** The hash of the content before its encryption or after its decryption. */
  readonly hash: string;
}

/**
 * Copies bytes or a file to a new file. Throws VERSION_CONFLICT if another program changes the source meanwhile. If the
 * source is replaced by another file, the copy still has the whole old content.
 */
export async function copyInPieces(
  source: Uint8Array | string,
  destination: string,
  options: PieceCopyOptions,
): Promise<CopiedContent> {
  await using input = typeof source === 'string' ? await open(source) : null;
  const sourceVersion = await versionOf(input);
  await using output = await open(destination, 'wx', 0o600);
  const hash = await convertPieces(input ?? (source as Uint8Array), output, options);
  await output.sync();
  if ((await versionOf(input)) !== sourceVersion) throw storeError('VERSION_CONFLICT');
  return { sourceVersion, hash };
}

async function versionOf(file: FileHandle | null): Promise<string | null> {
  return file && versionForStat(await file.stat({ bigint: true }));
}

async function convertPieces(
  input: Uint8Array | FileHandle,
  output: FileHandle,
  { encryptionKey, decryptionKey, onPiece }: PieceCopyOptions,
): Promise<string> {
  const hash = createHash('sha256');
  const encryption = encryptionKey && createEncryption(encryptionKey);
  // The header contains a checksum of the whole content. So its place stays empty until the end.
  if (encryption) await output.writeFile(Buffer.alloc(HEADER_BYTES));
  const header = decryptionKey && (await readHeader(input as FileHandle));
  const decryption = decryptionKey && header && createDecryption(decryptionKey, header);
  for await (const piece of readPieces(input, header?.length ?? 0)) {
    onPiece();
    const plain = decryption?.update(piece) ?? piece;
    hash.update(plain);
    await output.writeFile(encryption?.update(plain) ?? plain);
  }
  decryption?.final();
  if (encryption) await output.write(encryption.finish(), 0, HEADER_BYTES, 0);
  return hash.digest('hex');
}

async function readHeader(input: FileHandle): Promise<Buffer> {
  return (await input.read(Buffer.alloc(HEADER_BYTES), 0, HEADER_BYTES, 0)).buffer;
}

function readPieces(
  input: Uint8Array | FileHandle,
  start: number,
): AsyncIterable<Uint8Array> | Iterable<Uint8Array> {
  if (!(input instanceof Uint8Array))
    return input.createReadStream({ start, highWaterMark: PIECE_BYTES, autoClose: false });
  const pieceCount = Math.ceil(input.length / PIECE_BYTES);
  return Array.from({ length: pieceCount }, (_, index) =>
    input.subarray(index * PIECE_BYTES, (index + 1) * PIECE_BYTES),
  );
}
