// Reads the parts of a Word file, which is a ZIP archive. Works in the browser and in Node. A small archive can unpack
// to gigabytes, so each part has a size limit.

/** `Archive.read` throws an error with this message if a part is larger than allowed. */
export const TOO_LARGE = 'too large';

/** The parts of an archive. Pass only paths that `resolvePartPath` has returned. */
export interface Archive {
  has(path: string): boolean;
  /** Returns null if the archive has no such part. */
  read(path: string, maxBytes: number): Promise<Uint8Array<ArrayBuffer> | null>;
}

interface Entry {
  readonly name: string;
  readonly isPacked: boolean;
  readonly size: number;
  readonly start: number;
  readonly packedSize: number;
}

const END_RECORD_SIGNATURE = 0x06054b50;
const END_RECORD_LENGTH = 22;
const MAX_COMMENT_LENGTH = 0xffff;
const DIRECTORY_ENTRY_SIGNATURE = 0x02014b50;
const DIRECTORY_ENTRY_LENGTH = 46;
const LOCAL_HEADER_LENGTH = 30;

/**
 * Returns the full path of a part, in lower case and with forward slashes, because some programs spell the same path
 * differently in different places. A relative `target` is resolved from the part `from`.
 */
export function resolvePartPath(target: string, from = '/'): string {
  return new URL(target, new URL(from, 'http://package/')).pathname.toLowerCase();
}

/** Throws if the file isn't a readable ZIP archive. */
export function openArchive(file: Uint8Array<ArrayBuffer>): Archive {
  const entries = readCentralDirectory(file);
  return {
    has: (path) => entries.has(path),
    async read(path, maxBytes) {
      const entry = entries.get(path);
      if (!entry) return null;
      if (Math.max(entry.size, entry.packedSize) > maxBytes) throw new Error(TOO_LARGE);
      const packed = file.subarray(entry.start, entry.start + entry.packedSize);
      return entry.isPacked ? unpack(packed, maxBytes) : packed;
    },
  };
}

function readCentralDirectory(file: Uint8Array<ArrayBuffer>): ReadonlyMap<string, Entry> {
  const view = new DataView(file.buffer, file.byteOffset, file.byteLength);
  const end = findEndRecord(view);
  const entries = new Map<string, Entry>();
  let offset = view.getUint32(end + 16, true);
  for (let entriesLeft = view.getUint16(end + 10, true); entriesLeft > 0; entriesLeft -= 1) {
    if (view.getUint32(offset, true) !== DIRECTORY_ENTRY_SIGNATURE) throw new Error('broken archive');
    const nameLength = view.getUint16(offset + 28, true);
    const name = new TextDecoder().decode(
      file.subarray(offset + DIRECTORY_ENTRY_LENGTH).subarray(0, nameLength),
    );
    const headerOffset = view.getUint32(offset + 42, true);
    const path = resolvePartPath(name);
    // Refuses an archive with two parts whose names differ only in case or slashes: other programs might show the other
    // part.
    if ((entries.get(path)?.name ?? name) !== name) throw new Error('ambiguous archive');
    entries.set(path, {
      name,
      isPacked: view.getUint16(offset + 10, true) !== 0,
      size: view.getUint32(offset + 24, true),
      packedSize: view.getUint32(offset + 20, true),
      start:
        headerOffset +
        LOCAL_HEADER_LENGTH +
        view.getUint16(headerOffset + 26, true) +
        view.getUint16(headerOffset + 28, true),
    });
    offset +=
      DIRECTORY_ENTRY_LENGTH +
      nameLength +
      view.getUint16(offset + 30, true) +
      view.getUint16(offset + 32, true);
  }
  return entries;
}

/**
 * Returns the offset of the record that ends the archive. A comment may follow the record, or a line break that a
 * server has added. So this searches backwards from the end of the file.
 */
function findEndRecord(view: DataView): number {
  const lastOffset = view.byteLength - END_RECORD_LENGTH;
  for (let offset = lastOffset; offset >= Math.max(0, lastOffset - MAX_COMMENT_LENGTH); offset -= 1)
    if (view.getUint32(offset, true) === END_RECORD_SIGNATURE) return offset;
  throw new Error('no archive');
}

/** Counts the unpacked bytes, because the size that the archive claims may be false. */
async function unpack(packed: Uint8Array<ArrayBuffer>, maxBytes: number): Promise<Uint8Array<ArrayBuffer>> {
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  let size = 0;
  for await (const piece of new Blob([packed]).stream().pipeThrough(new DecompressionStream('deflate-raw'))) {
    size += piece.length;
    if (size > maxBytes) throw new Error(TOO_LARGE);
    pieces.push(piece);
  }
  return new Uint8Array(await new Blob(pieces).arrayBuffer());
}
