// Extracts the text of an Excel file: a heading for each sheet that isn't empty, and a line for each row that isn't
// empty.
import type { DocumentTextExtraction } from '../documentExtraction.ts';
import { joinSections, UNPACKS_TO_TOO_MUCH } from '../extractedText.ts';
import {
  loadOoxmlZip,
  type OfficeFileToRead,
  type OfficePackage,
  ooxmlContentTypeMatches,
  resolveListedParts,
  sanitizeOoxmlLabel,
} from './officePackage.ts';
import { decodeXmlEntities, type XmlElement, xmlAttrValue, xmlElements, xmlText } from './officeXml.ts';
import { createNumberFormatter } from './xlsxDates.ts';

const MAX_ROW_LENGTH = 4 * 1024 * 1024;
const PIECE_LENGTH = 1024 * 1024;

export async function extractXlsxText({
  bytes,
  shouldKeepEmptyCells,
  ...limits
}: OfficeFileToRead): Promise<DocumentTextExtraction> {
  const zip = removeSpreadsheetPrefixes(await loadOoxmlZip(bytes));
  if (!(await ooxmlContentTypeMatches(zip, 'spreadsheetml'))) return { ok: false, reason: 'magic-mismatch' };
  const sheets = await resolveXlsxSheets(zip);
  const readPart = async (name: string) => (await zip.readZipEntryText(name)) ?? '';
  const workbook = await readPart('xl/workbook.xml');
  const shared = {
    sharedStrings: parseSharedStrings(await readPart('xl/sharedStrings.xml')),
    formatNumber: createNumberFormatter({ styles: await readPart('xl/styles.xml'), workbook }),
    uncomputedTexts: /\sfullCalcOnLoad=["'](?:1|true)["']/.test(workbook) ? ['', '0'] : [''],
  };
  return joinSections(
    sheets,
    async ({ name, label }) => ({
      heading: `## Sheet: ${label}`,
      lines: parseXlsxSheetRows(await readPart(name), shared, shouldKeepEmptyCells),
    }),
    limits,
  );
}

const SPREADSHEET_PREFIXES =
  /\sxmlns:([\w-]+)\s*=\s*["']http:\/\/(?:schemas\.openxmlformats\.org\/spreadsheetml\/2006|purl\.oclc\.org\/ooxml\/spreadsheetml)\/main["']/g;

/**
 * Removes the XML prefixes of Excel's own elements, because some report programs write <x:row> instead of <row>.
 * Elements of other programs keep their prefixes.
 */
function removeSpreadsheetPrefixes(zip: OfficePackage): OfficePackage {
  return {
    ...zip,
    async readZipEntryText(name) {
      const xml = await zip.readZipEntryText(name);
      const prefixes = new Set(
        Array.from((xml ?? '').matchAll(SPREADSHEET_PREFIXES), ([, prefix]) => prefix),
      );
      return xml === null || prefixes.size === 0 ? xml : removePrefixes(xml, [...prefixes]);
    },
  };
}

/** Removes the prefixes piece by piece. Removing all at once would take much more memory if the part is large. */
function removePrefixes(xml: string, prefixes: readonly string[]): string {
  const prefixInTag = new RegExp(`(?<=</?)(?:${prefixes.join('|')}):`, 'g');
  const pieces: string[] = [];
  for (let start = 0; start < xml.length; ) {
    const nextTag = xml.indexOf('<', start + PIECE_LENGTH);
    const end = nextTag === -1 ? xml.length : nextTag;
    pieces.push(xml.slice(start, end).replace(prefixInTag, ''));
    start = end;
  }
  return pieces.join('');
}

async function resolveXlsxSheets(zip: OfficePackage) {
  const parts = await resolveListedParts(zip, {
    folder: 'xl',
    listPart: 'workbook.xml',
    elementName: 'sheet',
    numberedPartName: /^xl\/worksheets\/sheet\d+\.xml$/,
  });
  return parts.map(({ name, tag }) => ({ name, label: sanitizeOoxmlLabel(xmlAttrValue(tag, 'name') ?? '') }));
}

/** Returns all strings in order, including empty ones, because cells refer to them by their index. */
function parseSharedStrings(xml: string): string[] {
  return Array.from(xmlElements(xml, 'si'), ({ content }) => {
    // Leaves out the pronunciation, which follows the text.
    const [text] = content.split('<rPh', 1);
    return decodeCharacterCodes(xmlText(text, 't'));
  });
}

/** Decodes characters that Excel writes as codes, such as _x000D_ for a carriage return. */
function decodeCharacterCodes(text: string): string {
  return text
    .replace(/_x(000[9AD]|005F)_/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
    .replace(/\r\n?/g, '\n');
}

/** Data of the whole workbook that is needed to read a cell. */
interface SharedCellData {
  readonly sharedStrings: readonly string[];
  readonly formatNumber: ReturnType<typeof createNumberFormatter>;
  /**
   * If a cell with a formula has one of these values, the program that wrote the file probably hasn't computed the
   * result.
   */
  readonly uncomputedTexts: readonly string[];
}

/**
 * Returns the text of each row that isn't empty. Throws if a row gets too long: even in a small file, many cells can
 * refer to the same long string.
 */
function* parseXlsxSheetRows(
  xml: string,
  shared: SharedCellData,
  shouldKeepEmptyCells = false,
): Generator<string> {
  for (const row of xmlElements(xml, 'row')) {
    const values: string[] = [];
    let length = 0;
    let column = -1;
    for (const cell of xmlElements(row.content, 'c')) {
      column = columnOf(cell) ?? column + 1;
      const value = readCellValue(cell, shared);
      if (value === '') continue;
      while (shouldKeepEmptyCells && values.length < column) values.push('');
      values.push(shouldKeepEmptyCells ? value.replaceAll('\n', ' ') : value);
      length += value.length;
      if (length > MAX_ROW_LENGTH) throw new Error(UNPACKS_TO_TOO_MUCH);
    }
    if (values.length > 0) yield values.join(' | ');
  }
}

/**
 * Returns the cell's column, counted from 0. Returns null if the cell doesn't name its column: it is then the column
 * after the previous cell.
 */
function columnOf({ tag }: XmlElement): number | null {
  const [, letters] = /\sr=["']([A-Z]{1,3})\d/.exec(tag) ?? [];
  if (!letters) return null;
  return [...letters].reduce((sum, letter) => sum * 26 + Number.parseInt(letter, 36) - 9, 0) - 1;
}

function readCellValue(
  { tag, content }: XmlElement,
  { sharedStrings, formatNumber, uncomputedTexts }: SharedCellData,
): string {
  if (content === '') return '';
  const type = xmlAttrValue(tag, 't');
  if (type === 'e') return '';
  if (type === 'inlineStr') return decodeCharacterCodes(xmlText(content, 't'));
  if (type === 's') {
    for (const { content: index } of xmlElements(content, 'v'))
      if (/^\d+$/.test(index)) return sharedStrings[Number(index)] ?? '';
    return '';
  }
  const [value] = xmlElements(content, 'v');
  const text = decodeXmlEntities(value?.content ?? '').trim();
  if (type === undefined || type === 'n') {
    const formula = uncomputedTexts.includes(text) ? xmlText(content, 'f') : '';
    return formula === '' ? formatNumber(tag, text) : `=${formula}`;
  }
  if (type === 'b' && value) return text === '1' ? 'TRUE' : 'FALSE';
  return decodeCharacterCodes(text);
}
