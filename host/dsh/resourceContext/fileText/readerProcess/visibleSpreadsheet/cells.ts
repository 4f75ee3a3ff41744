// Empties the hidden columns and rows of a sheet. Formulas become values, because they may use what was removed.
import { type XmlElement, xmlAttrValue, xmlElements } from '../officeXml.ts';
import { columnWithLetters, findHiddenColumns, isRowHidden } from '../xlsxHiddenParts.ts';

/**
 * What a sheet keeps besides its cells, in the order that Excel requires. Other elements may repeat hidden texts, such
 * as filters and lists of allowed values.
 */
const ELEMENTS_BEFORE_CELLS = ['sheetPr', 'sheetViews', 'sheetFormatPr', 'cols'];
const ELEMENTS_AFTER_CELLS = [
  ...['mergeCells', 'printOptions', 'pageMargins', 'pageSetup', 'headerFooter', 'rowBreaks', 'colBreaks'],
  'drawing',
];
const UNCOMPUTED_FORMULA = '<is><t>［公式未计算］</t></is>';
/** These are faster than `xmlAttrValue`. A sheet may have a million cells. */
const CELL_NAME = /\sr=["'](\w+)/;
const CELL_TYPE = /\st=["'](\w+)/;
const FORMULA = /<f(?=[\s/>])[^<>]*?(?:\/>|>[^<]*<\/f>)/;
/** Attributes that refer to parts of the file that the copy doesn't contain. */
const METADATA_ATTRIBUTES = /\s[cv]m=["']\d+["']/g;
const PRINTER_SETTINGS_ATTRIBUTE = /\s\w+:id=["'][^"']*["']/;

interface WorkbookState {
  /** The indexes of the texts that are still used. Those in this sheet are added. */
  readonly usedTexts: Set<number>;
  /** True if formulas with the value 0 probably haven't been computed yet. */
  readonly areZerosUncomputed: boolean;
}

interface Row extends XmlElement {
  readonly number: number;
  readonly isHidden: boolean;
}

export function removeHiddenCells(
  sheet: string,
  { usedTexts, areZerosUncomputed }: WorkbookState,
): { readonly xml: string; readonly hasHiddenCells: boolean } {
  const isColumnHidden = findHiddenColumns(sheet);
  const rows = readRows(sheet);
  const hiddenRows = new Set(rows.filter((row) => row.isHidden).map(({ number }) => number));
  const shownCells = findShownCells(sheet, isColumnHidden, (row) => hiddenRows.has(row));

  let hasHiddenCells = false;
  const rowsXml = rows.map((row) => {
    let column = -1;
    const cells = Array.from(xmlElements(row.content, 'c'), (cell) => {
      const reference = CELL_NAME.exec(cell.tag)?.[1] ?? '';
      column = reference === '' ? column + 1 : positionOf(reference).column;
      const isCellHidden = row.isHidden || isColumnHidden(column);
      if (!isCellHidden || shownCells.has(reference)) return writeCell(cell);
      hasHiddenCells ||= cell.content !== '';
      return '';
    });
    return `<row${row.tag.replace(/\/$/, '')}>${cells.join('')}</row>`;
  });

  function writeCell({ tag, content }: XmlElement): string {
    const [{ content: value } = { content: '' }] = xmlElements(content, 'v');
    const type = CELL_TYPE.exec(tag)?.[1] ?? 'n';
    if (type === 's') usedTexts.add(Number(value));
    const attributes = tag.replace(/\/$/, '').replace(METADATA_ATTRIBUTES, '');
    const isFormula = FORMULA.test(content);
    if (isFormula && type === 'n' && (value === '' || (areZerosUncomputed && value === '0')))
      return `<c${attributes.replace(/\st=["']n["']/, '')} t="inlineStr">${UNCOMPUTED_FORMULA}</c>`;
    return `<c${attributes}>${isFormula ? content.replace(FORMULA, '') : content}</c>`;
  }

  const copyElements = (names: readonly string[]) =>
    names
      .flatMap((name) => Array.from(xmlElements(sheet, name), ({ start, end }) => sheet.slice(start, end)))
      .join('');
  const xml = [
    startOf(sheet, 'worksheet'),
    copyElements(ELEMENTS_BEFORE_CELLS),
    `<sheetData>${rowsXml.join('')}</sheetData>`,
    copyElements(ELEMENTS_AFTER_CELLS).replace(/<pageSetup\s[^<>]*/, (tag) =>
      tag.replace(PRINTER_SETTINGS_ATTRIBUTE, ''),
    ),
    '</worksheet>',
  ];
  return { xml: xml.join(''), hasHiddenCells };
}

/** Returns the XML up to the end of the start tag with this name. */
export function startOf(xml: string, name: string): string {
  return xml.slice(0, xml.indexOf('>', xml.indexOf(`<${name}`)) + 1);
}

function readRows(sheet: string): Row[] {
  let number = 0;
  return Array.from(xmlElements(sheet, 'row'), (row) => {
    number = Number(xmlAttrValue(row.tag, 'r') ?? number + 1);
    return { ...row, number, isHidden: isRowHidden(row.tag) };
  });
}

/** Reads a cell's name, such as AB12. Columns are counted from 0, rows from 1. */
function positionOf(cellName: string): { readonly column: number; readonly row: number } {
  const [, letters = '', row] = /^([A-Z]+)(\d+)$/.exec(cellName) ?? [];
  return { column: columnWithLetters(letters), row: Number(row) };
}

/**
 * Returns the names of the cells that are merged with others, unless all of these are hidden. Excel then shows the text
 * of the first cell, even if that cell itself is hidden.
 */
function findShownCells(
  sheet: string,
  isColumnHidden: (column: number) => boolean,
  isRowHidden: (row: number) => boolean,
): ReadonlySet<string> {
  const shownCells = new Set<string>();
  for (const { tag } of xmlElements(sheet, 'mergeCell')) {
    const [firstCell = '', lastCell = ''] = (xmlAttrValue(tag, 'ref') ?? '').split(':');
    const [first, last] = [positionOf(firstCell), positionOf(lastCell)];
    let { column, row } = first;
    while (column <= last.column && isColumnHidden(column)) column += 1;
    while (row <= last.row && isRowHidden(row)) row += 1;
    if (column <= last.column && row <= last.row) shownCells.add(firstCell);
  }
  return shownCells;
}
