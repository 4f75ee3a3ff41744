// The forms by which the sensitive parts of a text are known: web tokens, mobile and other numbers, and where a path or a
// URI begins.

/**
 * A signed web token, or one dot-separated segment of it. "{10}" and "*" stand apart because "{10,}" overflows the
 * engine's stack on a run of some million letters.
 */
export const TOKEN_LIKE_RUN = /eyJ[A-Za-z0-9_-]{10}[A-Za-z0-9_-]*/g;
/** Stands free of other digits, in one run or as people write it: 3, 4 and 4 digits. Two years after a figure are none. */
const MOBILE_NUMBER =
  /(?:\+86|(?<!\d))1[3-9]\d(?:\d{8}|([ -])(?!(?:19|20)\d{2}\1(?:19|20)\d{2})\d{4}\1\d{4})(?!\d)/g;

export const maskMobileNumbers = (text: string, mask: () => string): string =>
  maskNumbers(text, MOBILE_NUMBER, mask);

/** Digits, and what may stand between them, as wide as a Chinese character; and the blank at which no line ends. */
const WIDE_CHARACTERS = /[０-９Ｘｘ＋－\u3000\u00a0]/g;

const toNarrow = (character: string) => character.normalize('NFKC');

/** Masks what the pattern finds, however wide its digits are. What `mask` gives null for stays as it is. */
export function maskNumbers(text: string, pattern: RegExp, mask: (match: string) => string | null): string {
  let masked = '';
  let copied = 0;
  // Each character keeps its place.
  for (const { 0: match, index } of text.replace(WIDE_CHARACTERS, toNarrow).matchAll(pattern)) {
    const replacement = mask(match);
    if (replacement === null) continue;
    masked += text.slice(copied, index) + replacement;
    copied = index + match.length;
  }
  return masked + text.slice(copied);
}

/** Where a path or a URI begins in a text without white space; -1 where none does. */
export function pathOrUriStart(word: string): number {
  const sign = word.search(/~\/|[A-Za-z]:\\|\\\\|\//);
  const colon = sign - 1;
  const scheme = word.startsWith('://', colon) ? uriSchemeStart(word, colon) : colon;
  return scheme < colon ? scheme : sign;
}

/**
 * Where the URI scheme that ends before the colon at `colon` begins; `colon` itself where none does. Asked
 * at each "://", because a pattern that looks for whole schemes takes quadratic time on a long run of letters.
 */
function uriSchemeStart(text: string, colon: number): number {
  let start = colon;
  for (let index = colon - 1; index >= 0 && /[A-Za-z0-9+.-]/.test(text[index]); index -= 1)
    if (/[A-Za-z]/.test(text[index])) start = index;
  return start;
}
