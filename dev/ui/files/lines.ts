// What of a text stands nowhere else.

/** Its lines without those of the others, which may have them elsewhere, and indented. */
export function linesOnlyIn(text: string, others: readonly string[]): string {
  const known = new Set(others.flatMap((other) => other.split('\n').map((line) => line.trim())));
  // Empty ones part the rest.
  known.delete('');
  const lines = text.split('\n').filter((line) => !known.has(line.trim()));
  return lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}
