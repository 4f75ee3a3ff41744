// Sorts the recognised lines of a page into rows, and joins them into one text.
import { isIPv4 } from 'node:net';
import type { Corners } from './finding.ts';

export interface Line {
  readonly corners: Corners;
  readonly text: string;
}

/**
 * Puts lines that stand side by side into one row. Compares each line only with the end of a row, because rows on
 * photos may be tilted and bent.
 */
export function textInRows(found: readonly Line[]): string {
  const lines = found.flatMap(splitNumberColumn);
  const tilt = medianOf(lines.filter(hasReliableTilt).map(tiltOf));
  const rows: Line[][] = [];
  for (const line of lines.toSorted((one, other) => one.corners[0].x - other.corners[0].x)) {
    const distanceTo = (row: Line[]) => {
      const lastLine = row.at(-1) as Line;
      const rise = startOf(line).y - endOf(lastLine).y - tilt * (startOf(line).x - endOf(lastLine).x);
      return Math.abs(rise) / Math.min(heightOf(line), heightOf(lastLine));
    };
    const distances = rows.map(distanceTo);
    const smallestDistance = Math.min(...distances);
    if (smallestDistance < 0.5) rows[distances.indexOf(smallestDistance)].push(line);
    else rows.push([line]);
  }
  const positionOf = ([line]: Line[]) => startOf(line).y - tilt * startOf(line).x;
  return rows
    .sort((one, other) => positionOf(one) - positionOf(other))
    .map((row) => row.map(({ text }) => text).join(' '))
    .join('\n')
    .replace(AMOUNT, formatAmount)
    .replace(BETWEEN_DATE_AND_TIME, ' ');
}

/**
 * Splits a column of digits, such as quantities, into one line for each digit. The model finds such a column as a
 * single line.
 */
function splitNumberColumn(line: Line): Line[] {
  const digits = line.text.normalize('NFKC');
  const [topLeft, topRight, bottomRight, bottomLeft] = line.corners;
  if (!/^\d+$/.test(digits) || heightOf(line) < 1.5 * (topRight.x - topLeft.x)) return [line];
  const edges = Array.from({ length: digits.length + 1 }, (_, index) => {
    const fraction = index / digits.length;
    return [pointBetween(topLeft, bottomLeft, fraction), pointBetween(topRight, bottomRight, fraction)];
  });
  return Array.from(digits, (text, index) => {
    const [[left, right], [leftBelow, rightBelow]] = edges.slice(index);
    return { text, corners: [left, right, rightBelow, leftBelow] };
  });
}

const pointBetween = (one: Corners[0], other: Corners[0], fraction = 0.5) => ({
  x: one.x + fraction * (other.x - one.x),
  y: one.y + fraction * (other.y - one.y),
});
const startOf = ({ corners: [topLeft, , , bottomLeft] }: Line) => pointBetween(topLeft, bottomLeft);
const endOf = ({ corners: [, topRight, bottomRight] }: Line) => pointBetween(topRight, bottomRight);
const heightOf = ({ corners: [topLeft, , , bottomLeft] }: Line) =>
  Math.hypot(bottomLeft.x - topLeft.x, bottomLeft.y - topLeft.y);
const tiltOf = (line: Line) => (endOf(line).y - startOf(line).y) / (endOf(line).x - startOf(line).x);
/**
 * True if the line can show how far the sheet is tilted. Single characters and slanted watermarks can't. Short words
 * can: a list may contain nothing else.
 */
const hasReliableTilt = (line: Line) =>
  endOf(line).x - startOf(line).x > 1.5 * heightOf(line) && Math.abs(tiltOf(line)) < 0.3;
const medianOf = (numbers: number[]) => numbers.sort((one, other) => one - other)[numbers.length >> 1] ?? 0;

/**
 * An amount with two decimal places. In small print, the model confuses commas and points. In large print, it may read
 * one point as two.
 */
const AMOUNT = /(?<![\d.,，])(\d{1,3}(?:[.,，]\d{3})*)\.{1,2}(\d\d)(?!\.?\d)/g;

const formatAmount = (amount: string, whole: string, cents: string) =>
  isIPv4(amount) ? amount : `${whole.replaceAll(/[.，]/g, ',')}.${cents}`;

/** The place between a date and a time that have no space between them. The model overlooks narrow spaces. */
const BETWEEN_DATE_AND_TIME = /(?<=\d{4}[-/.]\d\d[-/.]\d\d)(?=\d\d[:：]\d\d)/g;
