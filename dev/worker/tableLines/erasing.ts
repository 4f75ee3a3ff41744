// Takes the lines of tables off a grey picture, and leaves the letters on them whole.
import {
  alongColumns,
  alongRows,
  type Direction,
  findLines,
  type Line,
  type Plane,
  placeAt,
  thickestLine,
} from './ruledLines.ts';
import { isWritten, tableLinesOf } from './tables.ts';

const TILE = 16;
/** Tiles on each side that count as nearby. */
const NEARBY = 3;
const WHITE = 255;
/** Of the brightness nearby. */
const DARK = 0.85;

/** The picture under an even light: photographs have shadows, in which the recognition sees nothing. */
function evenlyLit({ bytes, width, height }: Plane): Plane {
  const [columns, rows] = [Math.ceil(width / TILE), Math.ceil(height / TILE)];
  const sums = new Float64Array(columns * rows);
  for (let y = 0, place = 0; y < height; y++) {
    const row = Math.floor(y / TILE) * columns;
    for (let x = 0; x < width; x++, place++) sums[row + Math.floor(x / TILE)]! += bytes[place]!;
  }
  const factors = sums.map((_, tile) => {
    const [left, top] = [(tile % columns) - NEARBY, Math.floor(tile / columns) - NEARBY];
    const [right, bottom] = [Math.min(columns, left + 2 * NEARBY + 1), Math.min(rows, top + 2 * NEARBY + 1)];
    let sum = 0;
    for (let y = Math.max(0, top); y < bottom; y++)
      for (let x = Math.max(0, left); x < right; x++) sum += sums[y * columns + x]!;
    const pixelsOf = (from: number, to: number, most: number) =>
      Math.min(most, to * TILE) - Math.max(0, from) * TILE;
    const mean = sum / (pixelsOf(left, right, width) * pixelsOf(top, bottom, height));
    return WHITE / Math.max(1, mean);
  });
  const lit = new Uint8Array(bytes.length);
  for (let y = 0, place = 0; y < height; y++) {
    const row = Math.floor(y / TILE) * columns;
    for (let x = 0; x < width; x++, place++)
      lit[place] = Math.min(WHITE, bytes[place]! * factors[row + Math.floor(x / TILE)]!);
  }
  return { bytes: lit, width, height };
}

/** Nothing where there is no table on the picture. */
export function withoutTables(grey: Plane): Plane | undefined {
  const lit = evenlyLit(grey);
  const dark = { ...lit, bytes: lit.bytes.map((light) => Number(light < WHITE * DARK)) };
  const thickest = thickestLine(grey);
  const [across, down] = [alongRows(grey), alongColumns(grey)];
  const { rows, columns } = tableLinesOf(
    dark,
    findLines(dark, across, thickest),
    findLines(dark, down, thickest),
  );
  if (rows.length === 0) return undefined;
  for (const line of rows) eraseLine(lit, dark, across, line);
  // Where lines cross, each looks like a letter on the other until one of them is gone.
  for (const line of columns) eraseLine(lit, dark, down, line);
  return isWritten(dark, rows) ? lit : undefined;
}

/** Pixels. What reaches further out of the line belongs to a letter, which keeps its stretch of the line. */
const OUT_OF_LINE = 2;

function eraseLine(lit: Plane, dark: Plane, direction: Direction, line: Line): void {
  const { length, breadth, alongStep, acrossStep } = direction;
  const thickest = line.thickness + OUT_OF_LINE;
  // It was seen up to the line at which it ends only.
  const [start, end] = [line.start - thickestLine(lit), line.end + thickestLine(lit)];
  for (let along = Math.max(0, start); along <= Math.min(length - 1, end); along++) {
    const at = (across: number) => along * alongStep + across * acrossStep;
    const isDark = (across: number) => across >= 0 && across < breadth && dark.bytes[at(across)] === 1;
    const middle = Math.round(placeAt(line, along));
    const seen = [0, -1, 1, -2, 2].map((aside) => middle + aside).find(isDark);
    if (seen === undefined) continue;
    let [top, bottom] = [seen, seen];
    while (isDark(top - 1) && bottom - top < thickest) top -= 1;
    while (isDark(bottom + 1) && bottom - top < thickest) bottom += 1;
    if (bottom - top + 1 > thickest) continue;
    // Its edges are only a little darker than the paper.
    for (let across = Math.max(0, top - 1); across <= Math.min(breadth - 1, bottom + 1); across++)
      [lit.bytes[at(across)], dark.bytes[at(across)]] = [WHITE, 0];
  }
}
