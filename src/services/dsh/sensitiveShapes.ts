// The forms by which the sensitive parts of a text are known: web tokens, mobile and other numbers, and where a path or a
// URI begins.

/**
 * A signed web token, or one dot-separated segment of it. "{10}" and "*" stand apart because "{10,}" overflows the
 * engine's stack on a run of some million letters.
 */
export const TOKEN_LIKE_RUN = /eyJ[A-Za-z0-9_-]{10}[A-Za-z0-9_-]*/g;

/** One form in which people write a number. */
export interface NumberShape {
  readonly pattern: RegExp;
  /** What the pattern can't tell of a match. */
  readonly isNumber?: (match: string) => boolean;
}

/** Stands before each paragraph of case materials: "[段12] ". */
const PARAGRAPH_NUMBER = /\[段\d+\] /g;
/** What may part the digits of one number: a blank or a hyphen, the end of a line, the boxes of a form. */
const DIGIT_GAP = `[\\s|-]{0,3}(?:${PARAGRAPH_NUMBER.source})?`;

/** The pattern of a number whose digits may be parted wherever it has a blank. */
export const parted = (digits: string): string => digits.replaceAll(' ', DIGIT_GAP);

/** Directly behind its name a number is known however it is parted, also where a line goes through it: ~~138 0013 8000~~. */
export const behindName = (names: string, digits: string): NumberShape => ({
  pattern: new RegExp(`(?<!\\d)(?<=(?:${names})(?:号码?)?[：:（(|\\s~]{0,3})${parted(digits)}(?!\\d)`, 'g'),
});

/** Before a digit: no day such as 2017-04-28 begins here. */
export const NOT_A_DATE = '(?!(?<!\\d)(?:19|20)\\d\\d[-/.]\\d\\d?[-/.]\\d)';

/** Three or more figures in a row that all end in 0. */
export const areRoundFigures = (figures: string): boolean => /^(?:\d*0(?:\D+|$)){3,}$/.test(figures);

/** So many pieces at a price, and what they cost. The boxes of a form hold one digit each. */
function isPurchase(figures: string): boolean {
  const [pieces = 0, price = 0, cost] = (figures.match(/\d+/g) ?? []).map(Number);
  return price > 9 && pieces * price === cost;
}

export const MOBILE_NUMBER_SHAPES: readonly NumberShape[] = [
  // Forms stretch short names: "电  话". Telephones are also bought.
  {
    ...behindName('电\\s{0,4}话|手\\s{0,4}机|联系方式', `1 [3-9](?: ${NOT_A_DATE}\\d){9}`),
    isNumber: (match) => !isPurchase(match),
  },
  // Elsewhere in one run, or in 3, 4 and 4 digits. Two years after a figure are none.
  {
    pattern: new RegExp(
      `(?:\\+86|(?<!\\d))1[3-9]\\d(?:\\d{8}|([ -])(?!(?:19|20)\\d\\d\\1(?:19|20))\\d{4}\\1${NOT_A_DATE}\\d{4})(?!\\d)`,
      'g',
    ),
    isNumber: (match) => !areRoundFigures(match),
  },
];

export const maskMobileNumbers = (text: string, mask: () => string): string =>
  maskNumbers(text, mask, MOBILE_NUMBER_SHAPES);

/** Digits, and what may stand between them, as wide as a Chinese character; and the blank at which no line ends. */
const WIDE_CHARACTERS = /[０-９Ｘｘ＋－\u3000\u00a0]+/g;

/** Each character keeps its place. */
const narrowWideCharacters = (text: string) =>
  text.replace(WIDE_CHARACTERS, (wide) => wide.normalize('NFKC'));

/** Masks the numbers of each shape in what the ones before have left, however wide their digits are. */
export function maskNumbers(
  text: string,
  mask: (length: number) => string,
  shapes: Iterable<NumberShape>,
): string {
  let maskedText = text;
  let narrowText: string | undefined;
  for (const { pattern, isNumber = () => true } of shapes) {
    narrowText ??= narrowWideCharacters(maskedText);
    const numbers: MaskedNumber[] = [];
    // A fault may have ended the last search before its end.
    pattern.lastIndex = 0;
    for (let found = pattern.exec(narrowText); found; found = pattern.exec(narrowText)) {
      if (isNumber(found[0].replace(PARAGRAPH_NUMBER, '')))
        numbers.push({ start: found.index, end: pattern.lastIndex, mask: mask(found[0].length) });
      // A row of figures may have the number further on.
      else pattern.lastIndex = found.index + 1;
    }
    if (numbers.length === 0) continue;
    const hasNoWideCharacters = narrowText === maskedText;
    maskedText = insertMasks(maskedText, numbers);
    narrowText = hasNoWideCharacters ? maskedText : insertMasks(narrowText, numbers);
  }
  return maskedText;
}

interface MaskedNumber {
  readonly start: number;
  readonly end: number;
  readonly mask: string;
}

function insertMasks(text: string, numbers: readonly MaskedNumber[]): string {
  let masked = '';
  let copiedTo = 0;
  for (const { start, end, mask } of numbers) {
    masked += text.slice(copiedTo, start) + mask;
    copiedTo = end;
  }
  return masked + text.slice(copiedTo);
}

/** Where a path or a URI begins in a text without white space; -1 where none does. */
export function pathOrUriStart(word: string): number {
  const pathStart = word.search(/~\/|[A-Za-z]:\\|\\\\|\//);
  const colon = pathStart - 1;
  const schemeStart = word.startsWith('://', colon) ? uriSchemeStart(word, colon) : colon;
  return schemeStart < colon ? schemeStart : pathStart;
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
