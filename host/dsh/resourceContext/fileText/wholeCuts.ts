// Where a text can be cut. Numbers are masked after that, each part by itself, and half a number isn't known for one.
import { redactSensitiveContent } from '../modelCalls/contentRedaction.ts';

/** In characters; a longer run is no number or address. */
const MAX_NUMBER_LENGTH = 100;
/** An amount such as 1,200,000.00, a word, a number or an address, or any other character. */
const UNBREAKABLE_PIECE = /\d{1,3}(?:,\d{3})+(?!\d)(?:\.\d+)?|[\w.%+@-]+|./gsu;

/**
 * For a part from `start` on that would end at `end`. Where that is within a number or word, it ends with the last
 * line, or else at the last place at which nothing is parted.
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

/** For the last part of a text, which would begin at `start`. */
export function findSafeStart(text: string, start: number): number {
  const { cutPositions, isSafeCut } = findCutsNear(text, 0, start);
  return cutPositions.find((place) => place >= start && isSafeCut(place)) ?? start;
}

/** For a text that goes on behind its end: its last characters may be part of anything. */
export const removeOpenEnd = (text: string): string =>
  text.slice(0, findSafeEnd(text, 0, Math.max(text.length - MAX_NUMBER_LENGTH, 0)));

/** The places between the words around this one, and whether a cut there leaves all masked that is masked now. */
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
