// Turns a converted Word file into plain text. Each paragraph ends with an empty line. So does each row of a table: its
// cells stand in one line, because nobody understands a value without its column.
import { writeRow } from '../tableRows.ts';

/** An element of the document, as the converter returns it. */
export interface WordElement {
  readonly type: string;
  readonly children?: readonly WordElement[];
  /** The text of an element with the type "text". */
  readonly value?: string;
  /** How many columns and rows a cell covers. */
  readonly colSpan?: number;
  readonly rowSpan?: number;
}

/** A longer cell contains running text, which the table only arranges on the page. */
const MAX_CELL_LENGTH = 1000;
/** The most columns that Word allows. A damaged file may claim millions. */
const MAX_COLUMNS = 63;

export function toPlainText({ type, value = '', children = [] }: WordElement): string {
  if (type === 'text') return value;
  if (type === 'tab') return '\t';
  if (type === 'table') return tableToText(children);
  const text = children.map(toPlainText).join('');
  return type === 'paragraph' ? `${text}\n\n` : text;
}

/** `simplifyMarkup` adds a cell without paragraphs if a row begins further to the right than others. */
const isIndent = ({ children = [] }: WordElement): boolean => children.length === 0;

interface PlacedCell {
  readonly cell: WordElement;
  /** The first column that the cell covers, and the column after the last one. */
  readonly start: number;
  readonly end: number;
}

function tableToText(children: readonly WordElement[]): string {
  const rows = placeCells(children.filter(({ type }) => type === 'tableRow'));
  const cells = rows.flat();
  // Word begins a column wherever any cell begins, even if a cell of another row begins almost at the same place. A
  // reader sees a column only if at least one cell covers just this column.
  const visibleColumns = new Set(
    cells.filter(({ cell, start, end }) => end - start === 1 && !isIndent(cell)).map(({ start }) => start),
  );
  const width = cells.reduce((widest, { end }) => Math.max(widest, end), 0);
  return rows.map((row) => rowToText(row, [...visibleColumns], width)).join('');
}

/** Finds the columns of each cell. Cells that are merged with a cell above are missing in their row. */
function placeCells(rows: readonly WordElement[]): PlacedCell[][] {
  /** For each column, the first row that isn't covered by a cell above. */
  const freeFrom: number[] = [];
  return rows.map(({ children = [] }, row) => {
    let column = 0;
    const cells = children.filter(({ type }) => type === 'tableCell');
    return cells.map((cell) => {
      while ((freeFrom[column] ?? 0) > row) column += 1;
      const start = column;
      column += Math.min(Math.max(cell.colSpan || 1, 1), MAX_COLUMNS);
      freeFrom.length = Math.max(freeFrom.length, column);
      freeFrom.fill(row + (cell.rowSpan ?? 1), start, column);
      return { cell, start, end: column };
    });
  });
}

function rowToText(row: readonly PlacedCell[], visibleColumns: readonly number[], width: number): string {
  const texts = row.map(({ cell: { children = [] } }) => children.map(toPlainText).join(''));
  const hasOneColumn = row.length === 1 && row[0]?.start === 0 && row[0].end === width;
  const isOnlyLayout = row.some(
    ({ cell }, index) =>
      texts[index]!.length > MAX_CELL_LENGTH || cell.children?.some(({ type }) => type === 'table'),
  );
  if (hasOneColumn || isOnlyLayout) return texts.join('');

  const cells = row
    .map(({ start }, index) => ({
      column: visibleColumns.filter((visibleColumn) => visibleColumn < start).length,
      value: texts[index]!.trim(),
    }))
    .filter(({ value }) => value !== '');
  return cells.length === 0 ? '' : `${writeRow(cells)}\n\n`;
}
