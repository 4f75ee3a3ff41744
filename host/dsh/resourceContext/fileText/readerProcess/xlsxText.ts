// Extracts the text of an Excel file: a heading for each sheet that isn't empty, and a line for each row that isn't
// empty. Text boxes and notes on pictures follow the rows.
import type { DocumentTextExtraction } from '../documentExtraction.ts';
import { joinSections, UNPACKS_TO_TOO_MUCH } from '../extractedText.ts';
import { type TableCell, writeRow } from '../tableRows.ts';
import { PICTURE_PLACEHOLDER } from './docxPictures.ts';
import {
  isOfType,
  loadOoxmlZip,
  type OfficeFileToRead,
  type OfficePackage,
  ooxmlContentTypeMatches,
  readRelationships,
  resolveListedParts,
  sanitizeOoxmlLabel,
} from './officePackage.ts';
import { decodeXmlEntities, type XmlElement, xmlAttrValue, xmlElements, xmlText } from './officeXml.ts';
import { readSheetDrawings } from './xlsxDrawings.ts';
import { type CellText, createFontWriter } from './xlsxFonts.ts';
import { createValueFormatter } from './xlsxFormats.ts';
import {
  buildHiddenPartsNotice,
  columnWithLetters,
  findHiddenColumns,
  HIDDEN_ROW_MARK,
  type HiddenParts,
  isRowHidden,
  isSheetHidden,
} from './xlsxHiddenParts.ts';

const MAX_ROW_LENGTH = 4 * 1024 * 1024;

/** Matches the text of a file that contains only pictures. */
const ONLY_PICTURES = new RegExp(`^(?:## Sheet: .*(?:\\n${PICTURE_PLACEHOLDER})+\\n?)+$`);
/** WPS shows a picture in a cell with this formula. */
const PICTURE_FORMULA = /^=(?:_xlfn\.)?DISPIMG\(/;

export async function extractXlsxText({
  bytes,
  ...limits
}: OfficeFileToRead): Promise<DocumentTextExtraction> {
  const zip = await loadOoxmlZip(bytes);
  if (!(await ooxmlContentTypeMatches(zip, 'spreadsheetml'))) return { ok: false, reason: 'magic-mismatch' };
  const sheets = await resolveXlsxSheets(zip);
  const readPart = async (name: string) => (await zip.readZipEntryText(name)) ?? '';
  const workbook = await readPart('xl/workbook.xml');
  const shared = {
    sharedStrings: parseSharedStrings(await readPart('xl/sharedStrings.xml')),
    formatValue: createValueFormatter({ styles: await readPart('xl/styles.xml'), workbook }),
    uncomputedTexts: hasUncomputedZeros(workbook) ? ['', '0'] : [''],
  };
  const hiddenParts: HiddenParts[] = [];
  const extraction = await joinSections(
    sheets,
    async ({ name, label, tag }) => {
      const hidden: HiddenParts = {
        label,
        isSheetHidden: isSheetHidden(tag),
        columns: new Map(),
        rowCount: 0,
      };
      hiddenParts.push(hidden);
      const sheet = await readPart(name);
      const drawings = (await readRelationships(zip, name)).find(isOfType('drawing'));
      const drawingsXml = drawings ? await readPart(drawings.target) : '';
      function* readLines() {
        yield* parseXlsxSheetRows(sheet, shared, hidden);
        yield* readSheetDrawings(drawingsXml);
      }
      return { heading: `## Sheet: ${label}`, lines: readLines() };
    },
    limits,
  );
  if (extraction.ok && ONLY_PICTURES.test(extraction.text)) return { ok: false, reason: 'no-text' };
  const preface = buildHiddenPartsNotice(hiddenParts);
  return extraction.ok && preface !== '' ? { ...extraction, preface } : extraction;
}

/**
 * True if Excel has to compute all formulas when it opens the file. Then a formula with the value 0 probably hasn't been
 * computed yet.
 */
export const hasUncomputedZeros = (workbook: string): boolean =>
  /\sfullCalcOnLoad=["'](?:1|true)["']/.test(workbook);

async function resolveXlsxSheets(zip: OfficePackage) {
  const parts = await resolveListedParts(zip, {
    folder: 'xl',
    listPart: 'workbook.xml',
    elementName: 'sheet',
    numberedPartName: /^xl\/worksheets\/sheet\d+\.xml$/,
  });
  return parts.map(({ name, tag }) => ({
    name,
    tag,
    label: sanitizeOoxmlLabel(xmlAttrValue(tag, 'name') ?? ''),
  }));
}

/** Returns all strings in order, including empty ones, because cells refer to them by their index. */
const parseSharedStrings = (xml: string): CellText[] =>
  Array.from(xmlElements(xml, 'si'), ({ content }) => readCellText(content));

function readCellText(xml: string): CellText {
  // Leaves out the pronunciation, which follows the text.
  const [content = ''] = xml.split('<rPh', 1);
  const parts = Array.from(xmlElements(content, 'r'), (part) => {
    const [font] = xmlElements(part.content, 'rPr');
    return {
      text: decodeCharacterCodes(xmlText(part.content, 't')),
      writeInFont: font && createFontWriter(font.content),
    };
  });
  return parts.length > 0 ? parts : decodeCharacterCodes(xmlText(content, 't'));
}

/** Decodes characters that Excel writes as codes, such as _x000D_ for a carriage return. */
function decodeCharacterCodes(text: string): string {
  return text
    .replace(/_x(000[9AD]|005F)_/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
    .replace(/\r\n?/g, '\n');
}

/** Data of the whole workbook that is needed to read a cell. */
interface SharedCellData {
  readonly sharedStrings: readonly CellText[];
  readonly formatValue: ReturnType<typeof createValueFormatter>;
  /**
   * If a cell with a formula has one of these values, the program that wrote the file probably hasn't computed the
   * result.
   */
  readonly uncomputedTexts: readonly string[];
}

/**
 * Returns the text of each row that isn't empty, and adds hidden columns and rows to `hidden`. Throws if a row gets too
 * long: even in a small file, many cells can refer to the same long string.
 */
function* parseXlsxSheetRows(xml: string, shared: SharedCellData, hidden: HiddenParts): Generator<string> {
  const isColumnHidden = findHiddenColumns(xml);
  for (const row of xmlElements(xml, 'row')) {
    const cells: TableCell[] = [];
    let length = 0;
    let column = -1;
    for (const cell of xmlElements(row.content, 'c')) {
      column = columnOf(cell) ?? column + 1;
      const value = readCellValue(cell, shared).trim();
      if (value === '') continue;
      cells.push({ column, value });
      if (isColumnHidden(column) && !hidden.columns.has(column)) hidden.columns.set(column, value);
      length += value.length;
      if (length > MAX_ROW_LENGTH) throw new Error(UNPACKS_TO_TOO_MUCH);
    }
    if (cells.length === 0) continue;
    const isHidden = hidden.isSheetHidden || isRowHidden(row.tag);
    if (isHidden) hidden.rowCount += 1;
    const mark = isHidden && !hidden.isSheetHidden ? `${HIDDEN_ROW_MARK} ` : '';
    yield mark + writeRow(cells);
  }
}

/**
 * Returns the cell's column, counted from 0. Returns null if the cell doesn't name its column: it is then the column
 * after the previous cell.
 */
function columnOf({ tag }: XmlElement): number | null {
  const [, letters] = /\sr=["']([A-Z]{1,3})\d/.exec(tag) ?? [];
  return letters ? columnWithLetters(letters) : null;
}

/** Returns the value as Excel shows it. Returns an empty string if the cell is empty or contains an error. */
function readCellValue(
  { tag, content }: XmlElement,
  { sharedStrings, formatValue, uncomputedTexts }: SharedCellData,
): string {
  if (content === '') return '';
  const type = xmlAttrValue(tag, 't');
  if (type === 'e') return '';
  if (type === 'inlineStr') return formatValue(tag, readCellText(content));
  if (type === 's') {
    for (const { content: index } of xmlElements(content, 'v'))
      if (/^\d+$/.test(index)) return formatValue(tag, sharedStrings[Number(index)] ?? '');
    return '';
  }
  const [value] = xmlElements(content, 'v');
  const text = decodeXmlEntities(value?.content ?? '').trim();
  if (type === undefined || type === 'n') {
    const formula = uncomputedTexts.includes(text) ? xmlText(content, 'f') : '';
    if (formula !== '') return `=${formula}`;
    const number = Number(text || Number.NaN);
    return Number.isFinite(number) ? formatValue(tag, number) : text;
  }
  if (type === 'b' && value) return text === '1' ? 'TRUE' : 'FALSE';
  return PICTURE_FORMULA.test(text) ? PICTURE_PLACEHOLDER : formatValue(tag, decodeCharacterCodes(text));
}
