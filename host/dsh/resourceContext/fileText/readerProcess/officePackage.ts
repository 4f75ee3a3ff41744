// Word, Excel and PowerPoint files are ZIP archives of XML parts. Reads the parts, within a limit because a small file can
// unpack to gigabytes.
import { text as readWhole } from 'node:stream/consumers';
import { type Entry, fromBufferPromise } from 'yauzl';
import { cutText, toOneLine } from '../../../../../src/services/dsh/text.ts';
import { UNPACKS_TO_TOO_MUCH } from '../extractedText.ts';
import { xmlAttrValue, xmlElements } from './officeXml.ts';

const MAX_PART_BYTES = 128 * 1024 * 1024;

export interface OfficeDocument {
  readonly bytes: Uint8Array;
  /** In UTF-8. Word files have no use for either limit. */
  readonly byteBudget: number;
  /** Sheets or slides. */
  readonly maxPages: number;
  readonly shouldKeepColumns?: boolean;
}

export interface OfficePackage {
  readonly partNames: readonly string[];
  has(name: string): boolean;
  /** Null for a part that the package doesn't hold. Fails when it is broken or too large. */
  readZipEntryText(name: string): Promise<string | null>;
}

/** `maxBytes` holds for all parts together that are read. */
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
      // The reader stops a part that unpacks to more than it claims here.
      bytesLeft -= entry.uncompressedSize;
      if (entry.uncompressedSize > MAX_PART_BYTES || bytesLeft < 0) throw new Error(UNPACKS_TO_TOO_MUCH);
      return readWhole(await zip.openReadStreamPromise(entry));
    },
  };
}

const END_RECORD = 'PK\x05\x06';
const END_RECORD_LENGTH = 22;

/** Some servers add a line break to what they send. The reader takes no byte after the end, other programs do. */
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

/** A name for a heading: on one line, and short. */
export const sanitizeOoxmlLabel = (label: string) => cutText(toOneLine(label), 64);

export function normalizeOoxmlPartPath(target: string, baseFolder: string): string {
  let name = target.replaceAll('\\', '/');
  try {
    name = decodeURIComponent(name);
  } catch {
    // It was no encoded name.
  }
  if (name.startsWith('/')) return name.slice(1);
  return name.startsWith(`${baseFolder}/`) ? name : `${baseFolder}/${name}`;
}

/** The number at the end of a part's name. Names without one come last. */
export function sheetEntryOrdinal(name: string): number {
  const [, digits] = /(\d+)\.xml$/.exec(name) ?? [];
  return digits === undefined ? Number.MAX_SAFE_INTEGER : Number(digits);
}

export interface ListedPart {
  readonly name: string;
  /** The start tag of the element that lists it; empty where the part was found by its name alone. */
  readonly tag: string;
}

/** The sheets of a workbook or the slides of a presentation, in their order. */
export async function resolveListedParts(
  zip: OfficePackage,
  {
    folder,
    listPart,
    elementName,
    numberedPartName,
  }: {
    readonly folder: string;
    /** The part that lists them, with its name in the folder. */
    readonly listPart: string;
    readonly elementName: string;
    /** What they are called where no list leads to them. */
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
