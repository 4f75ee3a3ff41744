// The forms by which the sensitive parts of a text are known: web tokens, mobile and other numbers, and where a path or a
// URI begins.

/**
 * A signed web token, or one dot-separated segment of it. "{10}" and "*" stand apart because "{10,}" overflows the
 * engine's stack on a run of some million letters.
 */
export const TOKEN_LIKE_RUN = /eyJ[A-Za-z0-9_-]{10}[A-Za-z0-9_-]*/g;

/** Stands before each paragraph of case materials: "[段12] ". */
const PARAGRAPH_NUMBER = /\[段\d+\] /g;
/** What may part the digits of one number: a blank or a hyphen, the end of a line, the boxes of a form. */
const GAP = `[\\s|-]{0,3}(?:${PARAGRAPH_NUMBER.source})?`;

/** The pattern of a number whose digits may be parted wherever it has a blank. */
export const parted = (pattern: string): string => pattern.replaceAll(' ', GAP);

/** Directly behind such a name a number is known however it is parted. */
export const behindName = (names: string): string => `(?<=(?:${names})(?:号码?)?[：:（(|\\s]{0,3})`;

/** As people write it: 3, 4 and 4 digits. A figure before two years is no number, nor are three round sums. */
const MOBILE_GROUPS = '([ -])(?!(?:19|20)\\d\\d\\1(?:19|20)|(?<=0.)\\d{3}0\\1\\d{3}0)\\d{4}\\1\\d{4}';
export const MOBILE_NUMBER: NumberShape = {
  pattern: new RegExp(
    `(?:${behindName('电话|手机|联系方式')}${parted('1 [3-9](?: \\d){9}')}|(?:\\+86|(?<!\\d))1[3-9]\\d(?:\\d{8}|${MOBILE_GROUPS}))(?!\\d)`,
    'g',
  ),
};

export const maskMobileNumbers = (text: string, mask: () => string): string =>
  maskNumbers(text, mask, [MOBILE_NUMBER]);

/** Digits, and what may stand between them, as wide as a Chinese character; and the blank at which no line ends. */
const WIDE_CHARACTERS = /[０-９Ｘｘ＋－\u3000\u00a0]+/g;

/** Each character keeps its place. */
const toNarrow = (text: string) => text.replace(WIDE_CHARACTERS, (wide) => wide.normalize('NFKC'));

export interface NumberShape {
  readonly pattern: RegExp;
  /** What the pattern can't tell of a match and its first group. */
  readonly isNumber?: (match: string, group?: string) => boolean;
}

/** Masks the numbers of each shape in what the ones before have left, however wide their digits are. */
export function maskNumbers(text: string, mask: () => string, shapes: Iterable<NumberShape>): string {
  let left = text;
  let narrow: string | undefined;
  for (const { pattern, isNumber = () => true } of shapes) {
    narrow ??= toNarrow(left);
    let masked = '';
    let copied = 0;
    // A fault may have ended the last search before its end.
    pattern.lastIndex = 0;
    for (let found = pattern.exec(narrow); found; found = pattern.exec(narrow)) {
      if (isNumber(found[0].replace(PARAGRAPH_NUMBER, ''), found[1])) {
        masked += left.slice(copied, found.index) + mask();
        copied = pattern.lastIndex;
      } else {
        // A row of figures may have the number further on.
        pattern.lastIndex = found.index + 1;
      }
    }
    if (copied === 0) continue;
    left = masked + left.slice(copied);
    narrow = undefined;
  }
  return left;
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
