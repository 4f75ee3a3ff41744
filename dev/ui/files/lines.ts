// Two states of a text, line by line: what stands only in the one, and where the cursor goes in the other.

/** Without what only moved, was indented or has other ends. An empty line is nobody's loss. */
export function linesOnlyIn(text: string, others: readonly string[]): Set<string> {
  const lines = linesOf(text);
  for (const other of others) for (const line of linesOf(other)) lines.delete(line);
  return lines;
}

const linesOf = (text: string): Set<string> =>
  new Set(
    text
      .split('\n')
      .map((line) => line.trim())
      .filter(Boolean),
  );

/** The longest that are sought, and the shortest that say where they stood. */
const MOST_WORDS = 64;
const FEWEST_WORDS = 4;

/** Behind the words behind which it stood, wherever somebody has added or removed others. */
export function cursorIn(next: string, text: string, cursor: number): number {
  for (let length = MOST_WORDS; length >= FEWEST_WORDS; length /= 2) {
    const start = Math.max(0, cursor - length);
    const words = text.slice(start, cursor);
    const below = next.indexOf(words, start);
    const found = below < 0 ? next.lastIndexOf(words, start) : below;
    if (found >= 0) return found + words.length;
  }
  return next.length;
}
