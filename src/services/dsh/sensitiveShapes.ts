// The forms by which the sensitive parts of a text are known: web tokens, mobile numbers, and where a path or a URI
// begins.

/**
 * A signed web token, or one dot-separated segment of it. "{10}" and "*" stand apart because "{10,}" overflows the
 * engine's stack on a run of some million letters.
 */
export const TOKEN_LIKE_RUN = /eyJ[A-Za-z0-9_-]{10}[A-Za-z0-9_-]*/g;
/** A mobile telephone number that stands free of other digits. */
export const MOBILE_NUMBER = /(?<![0-9])1[3-9][0-9]{9}(?![0-9])/g;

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
