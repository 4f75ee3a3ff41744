// Finds places where a text can be cut. Phone numbers and the like are masked later, in each part separately. Half a
// number wouldn't be recognised and masked, so no cut may split a number.
import { redactSensitiveContent } from '../modelCalls/contentRedaction.ts';

/** The maximum length of a number or address, in characters. Longer pieces of text may be cut anywhere. */
const MAX_NUMBER_LENGTH = 100;
/**
 * Matches a piece that must not be split: an amount such as -1,200,000.00, a word, a number, an email address, or any
 * other single character.
 */
const UNBREAKABLE_PIECE = /-?\d{1,3}(?:,\d{3})+(?!\d)(?:\.\d+)?|[\w.%+@-]+|./gsu;

/**
 * Returns where to end a part of the text that begins at `start` and may go up to `end`. If a cut at `end` would split
 * a number or word, the part ends after a complete line shortly before `end`, or else between two words.
 */
export function findSafeEnd(text: string, start: number, end: number): number {
  if (end === text.length) return end;
  const { cutPositions, isSafeCut } = findCutsNear(text, start, end);
  const earlierCuts = cutPositions.filter((place) => place <= end).reverse();
  const [lastCut] = earlierCuts;
  if (lastCut === undefined || (lastCut === end && isSafeCut(end))) return end;
  const isLineEnd = (place: number) => text[place - 1] === '\n';
  return (
    earlierCuts.find((place) => isLineEnd(place) && isSafeCut(place)) ??
    earlierCuts.find(isSafeCut) ??
    lastCut
  );
}

/**
 * Returns where the last part of a text should begin: at `start`, or a little later if that would split a number or
 * word.
 */
export function findSafeStart(text: string, start: number): number {
  const { cutPositions, isSafeCut } = findCutsNear(text, 0, start);
  return cutPositions.find((place) => place >= start && isSafeCut(place)) ?? start;
}

/** Removes the end of a text that was read only in part: a number there may be incomplete. */
export const removeIncompleteEnd = (text: string): string =>
  text.slice(0, findSafeEnd(text, 0, Math.max(text.length - MAX_NUMBER_LENGTH, 0)));

/**
 * Returns the places between words near `place`, and a function that checks a cut. A cut is safe if everything that is
 * masked in the uncut text is also masked in the two parts.
 */
function findCutsNear(text: string, start: number, place: number) {
  const nearbyStart = Math.max(start, place - MAX_NUMBER_LENGTH);
  const nearbyText = text.slice(nearbyStart, place + MAX_NUMBER_LENGTH);
  const maskText = (part: string) => redactSensitiveContent(part).text;
  const maskedText = maskText(nearbyText);
  return {
    cutPositions: Array.from(
      nearbyText.matchAll(UNBREAKABLE_PIECE),
      ({ index }) => nearbyStart + index,
    ).filter((found) => found > nearbyStart),
    isSafeCut: (cut: number) =>
      maskText(nearbyText.slice(0, cut - nearbyStart)) + maskText(nearbyText.slice(cut - nearbyStart)) ===
      maskedText,
  };
}
