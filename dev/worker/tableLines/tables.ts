// Tells the lines of tables from everything else that is long and thin: blanks to fill in, frames, strokes of large
// letters. Lines that no others cross stay, too: the recognition reads what stands between them.
import { type Line, lengthOf, type Plane, placeAt } from './ruledLines.ts';

export interface TableLines {
  readonly rows: readonly Line[];
  readonly columns: readonly Line[];
}

const NO_LINES: TableLines = { rows: [], columns: [] };
/** Of the picture's width. */
const SHORTEST_ROW = 0.1;
/** The strokes of letters are at most 30 times as long as they are thick. */
const THINNEST_LETTER = 50;
/** A frame has four. */
const FEWEST_LINES = 5;
/** More are the pattern of a cloth or a wall. */
const MOST_LINES = 500;

export function tableLinesOf(
  { width, height }: Plane,
  across: readonly Line[],
  down: readonly Line[],
): TableLines {
  const long = across.filter(
    (line) => lengthOf(line) >= Math.max(width * SHORTEST_ROW, line.thickness * THINNEST_LETTER),
  );
  if (long.length > MOST_LINES) return NO_LINES;
  const columns = down.filter((line) => meetsTwo(line, long, height));
  if (columns.length > MOST_LINES) return NO_LINES;
  const rows = across.filter((line) => meetsTwo(line, columns, width));
  const grids = connected({ rows, columns }).filter(
    (grid) =>
      Math.min(grid.rows.length, grid.columns.length) >= 2 &&
      grid.rows.length + grid.columns.length >= FEWEST_LINES,
  );
  return { rows: grids.flatMap((grid) => grid.rows), columns: grids.flatMap((grid) => grid.columns) };
}

/** A line may end a little before the other, or lean. */
const REACH = 3;

function meet(line: Line, other: Line): boolean {
  const place = placeAt(other, placeAt(line, (line.start + line.end) / 2));
  const reach = REACH + other.thickness / 2;
  if (place < line.start - reach || place > line.end + reach) return false;
  const crossing = placeAt(line, place);
  const otherReach = REACH + line.thickness / 2;
  return crossing >= other.start - otherReach && crossing <= other.end + otherReach;
}

/** A table may go on beyond the picture's edge. */
function meetsTwo(line: Line, others: readonly Line[], edge: number): boolean {
  let met = Number(line.start <= REACH || line.end >= edge - REACH);
  for (const other of others) {
    if (meet(line, other)) met += 1;
    if (met === 2) return true;
  }
  return false;
}

/** Lines that hang together. Of two frames, one in the other, each is for itself. */
function connected({ rows, columns }: TableLines): TableLines[] {
  const [freeRows, freeColumns] = [new Set(rows), new Set(columns)];
  const take = (line: Line, free: Set<Line>): Line[] => {
    const taken = [...free].filter((other) => meet(line, other));
    for (const other of taken) free.delete(other);
    return taken;
  };
  return rows.flatMap((first) => {
    if (!freeRows.delete(first)) return [];
    const group = { rows: [first], columns: [] as Line[] };
    // Each list grows while it is gone through.
    for (let [row, column] = [0, 0]; row < group.rows.length || column < group.columns.length; ) {
      if (row < group.rows.length) group.columns.push(...take(group.rows[row++]!, freeColumns));
      else group.rows.push(...take(group.columns[column++]!, freeRows));
    }
    return [group];
  });
}

/** Tiles and checked cloth have nothing between their lines, of which `dark` is free by now. */
export const isWritten = (dark: Plane, rows: readonly Line[]): boolean =>
  rows.some((row) => {
    const middle = (row.start + row.end) / 2;
    const place = placeAt(row, middle);
    const heights = rows
      .filter(({ start, end }) => start <= middle && end >= middle)
      .map((other) => place - placeAt(other, middle))
      .filter((height) => height >= LOWEST_ROW);
    return heights.length > 0 && hasTextAbove(dark, row, Math.min(...heights));
  });

/** Pixels. No smaller text can be recognised. */
const LOWEST_ROW = 14;
/** In a row of pixels. The edge of a sheet gives one. */
const FEWEST_STROKES = 1.5;

function hasTextAbove({ bytes, width }: Plane, line: Line, height: number): boolean {
  const rows = Math.round(height * 0.7);
  let strokes = 0;
  for (let x = Math.max(1, line.start); x <= line.end; x++) {
    const bottom = Math.round(placeAt(line, x) - height * 0.15);
    for (let y = Math.max(0, bottom - rows); y < bottom; y++)
      if (bytes[y * width + x] && !bytes[y * width + x - 1]) strokes += 1;
  }
  return strokes > rows * FEWEST_STROKES;
}
