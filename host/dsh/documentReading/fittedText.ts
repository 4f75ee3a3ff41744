// Shortens a long text by leaving out its middle. The parties and claims of a legal document usually stand at the
// beginning, its reasons and signatures at the end.
import { cutText, keepTextEnd, withoutTrailing } from '#shared/simpleValues.ts';
import { findSafeEnd, findSafeStart } from '../resourceContext/fileText/safeCuts.ts';
import { isTableRow } from '../resourceContext/fileText/tableRows.ts';

const READING_TEXT_MAX_CHARS = 60_000;
export const OMITTED_MIDDLE_MARKER = '……【中间部分因篇幅限制省略】……';

export interface FittedText {
  readonly text: string;
  readonly truncated: boolean;
}

/** If the text has more than `budget` characters, leaves out its middle. */
export function fitReadingTextSemantically(raw: string, budget = READING_TEXT_MAX_CHARS): FittedText {
  const text = normalizeText(raw);
  if (text.length <= budget) return { text, truncated: false };
  const lines = text.split('\n');
  const front: string[] = [];
  const back: string[] = [];
  let charsLeft = budget - OMITTED_MIDDLE_MARKER.length - 2;
  for (let lineCount = 0; ; lineCount += 1) {
    const isFront = lineCount % 2 === 0;
    const line = lines[isFront ? front.length : lines.length - 1 - back.length];
    // Each line after the first also takes up one character for its line break.
    if (lineCount > 0) charsLeft -= 1;
    const fits = line.length <= charsLeft;
    // Without its beginning, a table's row would have its values in the wrong columns.
    const cutLine = isTableRow(line) ? () => '' : isFront ? cutText : keepTextEnd;
    const keptPart = fits ? line : cutLine(line, Math.max(charsLeft, 0));
    if (keptPart !== '' || fits) (isFront ? front : back).push(keptPart);
    charsLeft -= keptPart.length;
    if (!fits) break;
  }
  const end = findSafeEnd(text, 0, front.join('\n').length);
  const start = findSafeStart(text, text.length - back.join('\n').length);
  return { text: [text.slice(0, end), OMITTED_MIDDLE_MARKER, text.slice(start)].join('\n'), truncated: true };
}

function normalizeText(raw: string): string {
  return raw
    .replaceAll('\0', '')
    .trim()
    .split('\n')
    .map((line) => withoutTrailing(line, ' \t'))
    .join('\n')
    .replace(/\n{4,}/g, '\n\n\n');
}
