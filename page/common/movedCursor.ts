// Finds the place of the cursor after another program has changed the text.
import { countEqual } from './countEqual.ts';

/**
 * When the line of the cursor is searched in the new text, a completely changed line counts as much as a distance of
 * this many lines.
 */
const CHANGE_WEIGHT = 3;
/** The same for a line that lacks the characters before the cursor or those after it. */
const MISSING_WORDS_WEIGHT = 2;
/** How many characters on each side of the cursor are looked for. */
const WORDS_LENGTH = 5;

/** Returns the cursor's position in the new text: in the same line, after the same character. */
export function movedCursor(text: string, old: string, cursor: number): number {
  const lines = text.split('\n');
  const oldLines = old.split('\n');
  const linesToCursor = old.slice(0, cursor).split('\n');
  const oldIndex = linesToCursor.length - 1;
  const oldColumn = linesToCursor[oldIndex].length;
  const oldLine = oldLines[oldIndex];
  const wordsBesideCursor = [
    oldLine.slice(Math.max(0, oldColumn - WORDS_LENGTH), oldColumn),
    oldLine.slice(oldColumn, oldColumn + WORDS_LENGTH),
  ];
  const index = movedIndex(lines, oldLines, oldIndex, wordsBesideCursor);
  const column = oldColumn && movedIndex(lines[index].split(''), oldLine.split(''), oldColumn - 1) + 1;
  return [...lines.slice(0, index), ''].join('\n').length + column;
}

/**
 * Returns the new index of a line in a text, or of a character in a line. After an unchanged beginning or before an
 * unchanged end, everything stays as it is. Otherwise, the nearest lines above and below that occur only once show how
 * far the text has moved. Near these places, takes the line that has changed the least, together with its neighbours.
 * Returns -1 if there are no new lines.
 */
function movedIndex(
  lines: readonly string[],
  oldLines: readonly string[],
  oldIndex: number,
  words: readonly string[] = [],
): number {
  const growth = lines.length - oldLines.length;
  const start = countEqual(lines, oldLines);
  if (oldIndex < start) return oldIndex;
  const oldEnd = oldLines.length - countEqual(lines, oldLines, true);
  if (oldIndex >= oldEnd) return oldIndex + growth;

  const end = oldEnd + growth;
  // A line that was only indented counts as unchanged.
  const indexesByLine = Map.groupBy(lines.keys().take(end).drop(start), (index) => lines[index].trim());
  const oldIndexesByLine = Map.groupBy(oldLines.keys().take(oldEnd).drop(start), (index) =>
    oldLines[index].trim(),
  );
  /** Returns how far a line has moved. Undefined if the line is gone or occurs several times. */
  function shiftOf(index: number): number | undefined {
    if (index < start) return 0;
    if (index >= oldEnd) return growth;
    const line = oldLines[index].trim();
    const found = indexesByLine.get(line);
    const isUnique = found?.length === 1 && oldIndexesByLine.get(line)?.length === 1;
    return isUnique ? found[0] - index : undefined;
  }
  const expectedIndexes = [-1, 1].map((step) => {
    let index = oldIndex;
    while (shiftOf(index) === undefined) index += step;
    return oldIndex + shiftOf(index)!;
  });

  let best = { index: -1, cost: Infinity };
  for (const index of lines.keys()) {
    const distance = Math.min(...expectedIndexes.map((expected) => Math.abs(index - expected)));
    const [change, changeAbove, changeBelow] = [0, -1, 1].map((step) =>
      changedShare(lines[index + step], oldLines[oldIndex + step]),
    );
    const missingWordCount = words.filter((part) => !lines[index].includes(part)).length;
    const cost =
      distance + CHANGE_WEIGHT * change + changeAbove + changeBelow + MISSING_WORDS_WEIGHT * missingWordCount;
    if (cost < best.cost) best = { index, cost };
  }
  return best.index;
}

/** Returns how much of a line lies between its unchanged beginning and its unchanged end: 0 if nothing, 1 if all. */
function changedShare(line = '', oldLine = ''): number {
  if (line === oldLine) return 0;
  const unchangedLength = countEqual(line, oldLine) + countEqual(line, oldLine, true);
  return Math.max(0, 1 - unchangedLength / Math.max(line.length, oldLine.length));
}
