// Where a text can be cut. Numbers are masked after that, each part by itself, and half a number isn't known for one.
import { redactSensitiveContent } from '../modelCalls/contentRedaction.ts';

/** In characters; a longer run is no number or address. */
const LONGEST_NUMBER = 100;
/** An amount such as 1,200,000.00, a word, a number or an address, or any other character. */
const PIECE = /\d{1,3}(?:,\d{3})+(?!\d)(?:\.\d+)?|[\w.%+@-]+|./gsu;

/**
 * For a part from `start` on that would end at `end`. Where that is within a number or word, it ends with the last
 * line, or else at the last place at which nothing is parted.
 */
export function wholeEnd(text: string, start: number, end: number): number {
  if (end === text.length) return end;
  const { places, isWhole } = cutsAround(text, start, end);
  const earlier = places.filter((place) => place <= end).reverse();
  const [last] = earlier;
  if (last === undefined || (last === end && isWhole(end))) return end;
  const isLineEnd = (place: number) => text[place - 1] === '\n';
  return earlier.find((place) => isLineEnd(place) && isWhole(place)) ?? earlier.find(isWhole) ?? last;
}

/** For the last part of a text, which would begin at `start`. */
export function wholeStart(text: string, start: number): number {
  const { places, isWhole } = cutsAround(text, 0, start);
  return places.find((place) => place >= start && isWhole(place)) ?? start;
}

/** For a text that goes on behind its end: its last characters may be part of anything. */
export const withoutOpenEnd = (text: string): string =>
  text.slice(0, wholeEnd(text, 0, Math.max(text.length - LONGEST_NUMBER, 0)));

/** The places between the words around this one, and whether a cut there leaves all masked that is masked now. */
function cutsAround(text: string, start: number, place: number) {
  const from = Math.max(start, place - LONGEST_NUMBER);
  const around = text.slice(from, place + LONGEST_NUMBER);
  const masked = (part: string) => redactSensitiveContent(part).text;
  const whole = masked(around);
  return {
    places: Array.from(around.matchAll(PIECE), ({ index }) => from + index).filter((found) => found > from),
    isWhole: (cut: number) =>
      masked(around.slice(0, cut - from)) + masked(around.slice(cut - from)) === whole,
  };
}
