// Finds the hidden sheets, columns and rows of Excel files. Excel doesn't show them, but the file contains them.
import { HIDDEN_PARTS_NOTICE_START } from '../extractedText.ts';
import { xmlAttrValue, xmlElements } from './officeXml.ts';

/** The maximum number of columns in Excel. */
const MAX_COLUMNS = 16_384;
/**
 * Stands before each hidden row of a visible sheet. A filter hides any number of rows, and only with this mark, a reader
 * knows which ones the user sees.
 */
export const HIDDEN_ROW_MARK = '[隐藏行]';
/** At most this many sheets are named in the notice, and at most this many columns of each sheet. */
const MAX_NAMED = 8;
/** Longer values aren't quoted. If they were cut instead, part of a phone number could remain, and wouldn't be masked. */
const MAX_QUOTE_LENGTH = 30;

/** `sheetTag` is the start tag of the element that lists the sheet in the workbook. */
export const isSheetHidden = (sheetTag: string): boolean =>
  ['hidden', 'veryHidden'].includes(xmlAttrValue(sheetTag, 'state') ?? '');

/** `rowTag` is the start tag of the row in the sheet's XML. */
export const isRowHidden = (rowTag: string): boolean => isHiddenOrFlat(rowTag, 'ht');

/** Returns a function that returns whether a column is hidden. The columns are counted from 0. */
export function findHiddenColumns(sheetXml: string): (column: number) => boolean {
  const flags = new Uint8Array(MAX_COLUMNS);
  const [{ content: columns } = { content: '' }] = xmlElements(sheetXml, 'cols');
  for (const { tag } of xmlElements(columns, 'col'))
    if (isHiddenOrFlat(tag, 'width'))
      flags.fill(1, Number(xmlAttrValue(tag, 'min')) - 1, Number(xmlAttrValue(tag, 'max')));
  return (column) => flags[column] === 1;
}

const isHiddenOrFlat = (tag: string, sizeAttribute: string) =>
  ['1', 'true'].includes(xmlAttrValue(tag, 'hidden') ?? '') ||
  Number(xmlAttrValue(tag, sizeAttribute) ?? 1) === 0;

/** What is hidden in a sheet, except empty columns and rows. In a hidden sheet, all rows are hidden. */
export interface HiddenParts {
  readonly label: string;
  readonly isSheetHidden: boolean;
  /** The first value of each column, by which a reader finds the column. */
  readonly columns: Map<number, string>;
  rowCount: number;
}

/** Returns a notice that names everything that is hidden. Returns an empty string if nothing is. */
export function buildHiddenPartsNotice(sheets: readonly HiddenParts[]): string {
  const descriptions = sheets.map(describeHiddenParts).filter(Boolean);
  return descriptions.length > 0 ? `${HIDDEN_PARTS_NOTICE_START}${joinNames(descriptions, '；')}。）\n` : '';
}

function describeHiddenParts({ label, isSheetHidden, columns, rowCount }: HiddenParts): string {
  if (isSheetHidden) return rowCount > 0 ? `工作表“${label}”` : '';
  const columnNames = Array.from(columns, ([column, value]) => `${columnLetters(column)} 列${quote(value)}`);
  const rows = rowCount > 0 ? `${rowCount} 行（行首标有“${HIDDEN_ROW_MARK}”）` : '';
  const names = [joinNames(columnNames), rows].filter(Boolean).join('、');
  return names && `工作表“${label}”的 ${names}`;
}

const joinNames = (names: readonly string[], separator = '、') =>
  names.slice(0, MAX_NAMED).join(separator) + (names.length > MAX_NAMED ? `等 ${names.length} 处` : '');

const quote = (value: string) => (value.length > MAX_QUOTE_LENGTH ? '' : `“${value.replaceAll('\n', ' ')}”`);

/** Returns the column with these letters: 0 for A, 25 for Z, 26 for AA. */
export const columnWithLetters = (letters: string): number =>
  [...letters].reduce((sum, letter) => sum * 26 + Number.parseInt(letter, 36) - 9, 0) - 1;

/** Returns the letters of a column: A for 0, Z for 25, AA for 26. */
function columnLetters(column: number): string {
  const leadingLetters = column < 26 ? '' : columnLetters(Math.floor(column / 26) - 1);
  return leadingLetters + String.fromCharCode(65 + (column % 26));
}
