// Writes the row of a table in an Excel or Word file as a line of text, so that each value stays in its column.

const SEPARATOR = ' | ';
/** A gap of at least this many empty cells is written as its length. */
const MIN_LONG_GAP = 10;
const LONG_GAP = /^（(\d{2,5})格空）$/;

export interface TableCell {
  /** Counted from 0. */
  readonly column: number;
  readonly value: string;
}

/** The cells must be in order. Empty cells may be missing. */
export function writeRow(cells: readonly TableCell[]): string {
  const texts: string[] = [];
  let nextColumn = 0;
  for (const { column, value } of cells) {
    const gap = column - nextColumn;
    if (gap >= MIN_LONG_GAP) texts.push(`（${gap}格空）`);
    else for (let empty = 0; empty < gap; empty += 1) texts.push('');
    texts.push(toCellText(value));
    nextColumn = column + 1;
  }
  return texts.join(SEPARATOR);
}

/** Replaces line breaks and separators, which would look like the end of the cell. */
function toCellText(value: string): string {
  const lines = value.split('\n').map((line) => line.trim());
  return lines
    .filter(Boolean)
    .join(' ')
    .replace(/(?<= )[|](?= )/g, '｜');
}

const MAX_ROW_LENGTH = 1000;

/** A longer line with a separator is hardly a row: it may be the whole text of a web page. */
export const isTableRow = (line: string): boolean =>
  line.length <= MAX_ROW_LENGTH && line.includes(SEPARATOR);

/** Returns the texts of all cells, including the empty ones. */
export const readRow = (line: string): string[] =>
  line.split(SEPARATOR).flatMap((text) => {
    const [, gap] = LONG_GAP.exec(text) ?? [];
    return gap === undefined ? [text] : Array<string>(Number(gap)).fill('');
  });
