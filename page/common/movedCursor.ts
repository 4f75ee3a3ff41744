// Finds the place of the cursor after another program has changed the text.
import { diffArrays } from 'diff';

/**
 * Text up to the next space or punctuation mark, with the spaces and line breaks before it. The line break before an
 * empty line belongs to the phrase above, so that a cursor on the empty line stays below that phrase.
 */
const PHRASES = /\s*\S[^\p{P}\s]*\p{P}*(?:\n(?=\n))?|\s+/gu;
const CHARACTERS = /./gsu;
/** Shorter phrases, such as the number of a paragraph, aren't followed: they may belong to another paragraph now. */
const MIN_FOLLOWED_LENGTH = 4;
/** How long each of the two comparisons may take, in ms. */
const COMPARISON_LIMIT = 30;

/** A part of the old text, and what the new text has in its place. */
interface Part {
  oldStart: number;
  oldText: string;
  start: number;
  text: string;
}

/** Returns the cursor's new position: after the same character, or before the same character if a line begins there. */
export function movedCursor(text: string, oldText: string, cursor: number): number {
  const isAtLineStart = !cursor || (oldText[cursor - 1] === '\n' && /./.test(oldText.charAt(cursor)));
  const index = isAtLineStart ? cursor : cursor - 1;

  // A phrase that occurs only once is followed wherever it moves.
  const phrase = oldText.matchAll(PHRASES).find((match) => index < match.index + match[0].length);
  if (phrase && phrase[0].trim().length >= MIN_FOLLOWED_LENGTH) {
    const [before, ...others] = text.split(phrase[0]);
    if (others.length === 1 && oldText.split(phrase[0]).length === 2)
      return before.length + cursor - phrase.index;
  }

  const changedPhrases = findPart(index, { oldStart: 0, oldText, start: 0, text }, PHRASES);
  const part = findPart(index, changedPhrases, CHARACTERS);
  // If the characters were replaced, the cursor stays at the same share of their length.
  const share = part.oldText === '' ? 0 : (cursor - part.oldStart) / part.oldText.length;
  return part.start + Math.round(share * part.text.length);
}

/**
 * Compares the texts of a part piece by piece. Returns the unchanged or replaced pieces around the character with this
 * index, or the whole part if the comparison takes too long.
 */
function findPart(index: number, whole: Part, pieces: RegExp): Part {
  const [oldPieces, newPieces] = [whole.oldText, whole.text].map((text) => text.match(pieces) ?? []);
  const changes = diffArrays(oldPieces, newPieces, { timeout: COMPARISON_LIMIT }) ?? [];
  let { oldStart, start } = whole;
  for (const [number, { value, added, removed }] of changes.entries()) {
    const text = value.join('');
    if (!added && index < oldStart + text.length) {
      const next = changes[number + 1];
      const replacement = next?.added ? next.value.join('') : '';
      return { oldStart, oldText: text, start, text: removed ? replacement : text };
    }
    if (!added) oldStart += text.length;
    if (!removed) start += text.length;
  }
  return whole;
}
