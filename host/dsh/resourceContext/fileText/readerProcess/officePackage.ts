// Reads the parts of Word, Excel and PowerPoint files, which are ZIP archives of XML files. The size is limited,
// because a small file can unpack to gigabytes.
import path from 'node:path';
import { text as readWhole } from 'node:stream/consumers';
import { type Entry, fromBufferPromise } from 'yauzl';
import { cutText, toOneLine } from '#shared/simpleValues.ts';
import { UNPACKS_TO_TOO_MUCH } from '../extractedText.ts';
import { xmlAttrValue, xmlElements } from './officeXml.ts';
import { renameXmlPrefixes } from './xmlPrefixes.ts';

const MAX_PART_BYTES = 128 * 1024 * 1024;

export interface OfficeFileToRead {
  readonly bytes: Uint8Array;
  /** Reading stops when the text has this many bytes in UTF-8. Word files ignore this limit and `maxPages`. */
  readonly byteBudget: number;
  /** At most this many sheets or slides are read. */
  readonly maxPages: number;
}

export interface OfficePackage {
  readonly partNames: readonly string[];
  has(name: string): boolean;
  /** Returns null if the part doesn't exist. Throws if the part is damaged or too large. */
  readZipEntryText(name: string): Promise<string | null>;
}

/** `maxBytes` limits the total unpacked size of the parts that are read. */
export async function loadOoxmlZip(
  bytes: Uint8Array,
  maxBytes = Number.POSITIVE_INFINITY,
): Promise<OfficePackage> {
  const zip = await fromBufferPromise(cutAfterArchiveEnd(bytes), { autoClose: false });
  const entries = new Map<string, Entry>();
  for await (const entry of zip.eachEntry()) entries.set(entry.fileName, entry);
  let bytesLeft = maxBytes;
  return {
    partNames: [...entries.keys()],
    has: (name) => entries.has(name),
    async readZipEntryText(name) {
      const entry = entries.get(name);
      if (!entry) return null;
      // `uncompressedSize` is the size that the file claims. If the part unpacks to more, the ZIP library throws.
      bytesLeft -= entry.uncompressedSize;
      if (entry.uncompressedSize > MAX_PART_BYTES || bytesLeft < 0) throw new Error(UNPACKS_TO_TOO_MUCH);
      return renameXmlPrefixes(await readWhole(await zip.openReadStreamPromise(entry)));
    },
  };
}

const END_RECORD = 'PK\x05\x06';
const END_RECORD_LENGTH = 22;

/**
 * Removes any bytes after the end of the archive: some servers add a line break. The ZIP library would reject such a
 * file, but other programs open it.
 */
function cutAfterArchiveEnd(bytes: Uint8Array): Buffer {
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const record = file.lastIndexOf(END_RECORD, undefined, 'latin1');
  if (record === -1 || record + END_RECORD_LENGTH > file.length) return file;
  const commentLength = file.readUInt16LE(record + END_RECORD_LENGTH - 2);
  return file.subarray(0, record + END_RECORD_LENGTH + commentLength);
}

export async function ooxmlContentTypeMatches(zip: OfficePackage, marker: string): Promise<boolean> {
  return (await zip.readZipEntryText('[Content_Types].xml'))?.includes(marker) ?? false;
}

/** Shortens a name for a heading, and puts it on one line. */
export const sanitizeOoxmlLabel = (label: string) => cutText(toOneLine(label), 64);

export function normalizeOoxmlPartPath(target: string, baseFolder: string): string {
  let name = target.replaceAll('\\', '/');
  try {
    name = decodeURIComponent(name);
  } catch {
    // The name isn't URL-encoded, so it is used as it is.
  }
  if (name.startsWith('/')) return name.slice(1);
  return name.startsWith(`${baseFolder}/`) ? name : `${baseFolder}/${name}`;
}

/** Returns the number at the end of a part's name, such as 2 for "sheet2.xml". Names without a number come last. */
export function sheetEntryOrdinal(name: string): number {
  const [, digits] = /(\d+)\.xml$/.exec(name) ?? [];
  return digits === undefined ? Number.MAX_SAFE_INTEGER : Number(digits);
}

export interface ListedPart {
  readonly name: string;
  /** The start tag of the element that lists this part. Empty if the part was found by its name. */
  readonly tag: string;
}

/** Returns the sheets of a workbook or the slides of a presentation, in the right order. */
export async function resolveListedParts(
  zip: OfficePackage,
  {
    folder,
    listPart,
    elementName,
    numberedPartName,
  }: {
    readonly folder: string;
    /** The file name of the part that lists the sheets or slides, without its folder. */
    readonly listPart: string;
    readonly elementName: string;
    /** Matches the names of the sheets or slides. Used if the list is missing or doesn't lead to any part. */
    readonly numberedPartName: RegExp;
  },
): Promise<ListedPart[]> {
  const targetById = new Map<string, string>();
  const relations = (await zip.readZipEntryText(`${folder}/_rels/${listPart}.rels`)) ?? '';
  for (const { tag } of xmlElements(relations, 'Relationship')) {
    const id = xmlAttrValue(tag, 'Id');
    const target = xmlAttrValue(tag, 'Target');
    if (id !== undefined && target !== undefined) targetById.set(id, normalizeOoxmlPartPath(target, folder));
  }
  const list = (await zip.readZipEntryText(`${folder}/${listPart}`)) ?? '';
  const listedParts = [...xmlElements(list, elementName)].flatMap(({ tag }) => {
    const name = targetById.get(xmlAttrValue(tag, 'r:id') ?? xmlAttrValue(tag, 'id') ?? '');
    return name !== undefined && zip.has(name) ? [{ name, tag }] : [];
  });
  if (listedParts.length > 0) return listedParts;
  return zip.partNames
    .filter((name) => numberedPartName.test(name))
    .sort((one, other) => sheetEntryOrdinal(one) - sheetEntryOrdinal(other))
    .map((name) => ({ name, tag: '' }));
}

/** A link from one part to another. */
export interface Relationship {
  readonly tag: string;
  readonly id: string;
  readonly type: string;
  readonly target: string;
}

export const isOfType =
  (name: string) =>
  ({ type }: Relationship) =>
    type.endsWith(`/${name}`);

/** Returns the path of the part that lists the relationships of this part. */
export function relationshipsPath(part: string): string {
  const { dir, base } = path.posix.parse(part);
  return path.posix.join(dir, '_rels', `${base}.rels`);
}

export async function readRelationships(zip: OfficePackage, part: string): Promise<Relationship[]> {
  const xml = (await zip.readZipEntryText(relationshipsPath(part))) ?? '';
  return Array.from(xmlElements(xml, 'Relationship'), ({ tag }) => ({
    tag,
    id: xmlAttrValue(tag, 'Id') ?? '',
    type: xmlAttrValue(tag, 'Type') ?? '',
    target: path.posix.resolve('/', path.posix.dirname(part), xmlAttrValue(tag, 'Target') ?? '').slice(1),
  }));
}
