// Patterns for sensitive parts of a text: web tokens, phone numbers and other numbers, paths and URIs.

/**
 * A part of a signed web token (JWT). Don't write "{10,}" instead: it would overflow the stack on a run of several
 * million letters.
 */
export const TOKEN_LIKE_RUN = /eyJ[A-Za-z0-9_-]{10}[A-Za-z0-9_-]*/g;

/** One way of writing a sensitive number, such as a phone number. */
export interface NumberShape {
  readonly pattern: RegExp;
  /** Checks what the pattern can't check. Returns false if the match isn't a sensitive number. */
  readonly isSensitive?: (match: string) => boolean;
}

/** The number before each paragraph in case materials for the model: "[段12] ". */
const PARAGRAPH_NUMBER = /\[段\d+\] /g;
/** What may separate the digits of a number: spaces, hyphens, a line break, or the boxes of a form (|). */
const DIGIT_GAP = `[\\s|-]{0,3}(?:${PARAGRAPH_NUMBER.source})?`;

/** Replaces each space in the pattern with `DIGIT_GAP`, so that the digits may be separated there. */
export const parted = (digits: string): string => digits.replaceAll(' ', DIGIT_GAP);

/**
 * A number directly after its label, such as 电话：138 0013 8000. Markdown may strike it out: ~~138 0013 8000~~. In a
 * table, the number is in the next cell, and the label's own cell may cover up to three columns: 电话： |  |  | 138 0013 8000.
 */
export const behindName = (names: string, digits: string): NumberShape => ({
  pattern: new RegExp(`(?<!\\d)(?<=(?:${names})(?:号码?)?[：:（(|\\s~]{0,10})${parted(digits)}(?!\\d)`, 'g'),
});

/** Matches if no date such as 2017-04-28 begins here. */
export const NOT_A_DATE = '(?!(?<!\\d)(?:19|20)\\d\\d[-/.]\\d\\d?[-/.]\\d)';

/** True if the text consists of three or more numbers that all end in 0, such as 1500 2000 3000. */
export const areRoundFigures = (figures: string): boolean => /^(?:\d*0(?:\D+|$)){3,}$/.test(figures);

/**
 * True for a quantity, a price and the total: 13 1000 13000. False if the price has one digit: the digits are then
 * probably a phone number in the boxes of a form.
 */
function isPurchase(figures: string): boolean {
  const [pieces = 0, price = 0, cost] = (figures.match(/\d+/g) ?? []).map(Number);
  return price > 9 && pieces * price === cost;
}

/** Matches what follows an amount of eleven digits. In doubt, the digits are a phone number. */
const END_OF_AMOUNT = [
  // Decimals. Not a date, another phone number or the next item of a list: 13800138000.2、李四.
  '\\.\\d(?:\\d{1,3}(?![\\d./年月日-])|(?![\\d./年月日、-]))',
  // A unit. Not the beginning of a name or of another word: 元芳, 元旦, 股东. 元整 and 股普通股 still begin with units.
  ' ?[（(]?(?:[美港]?元|股)(?:(?=[整正人及的和普股份])|(?!\\p{Script=Han}))',
].join('|');

export const MOBILE_NUMBER_SHAPES: readonly NumberShape[] = [
  // A phone number after a label, which may contain spaces (电  话). Not a purchase of phones: 电话 13 1000 13000.
  {
    ...behindName('电\\s{0,4}话|手\\s{0,4}机|联系方式', `1 [3-9](?: ${NOT_A_DATE}\\d){9}`),
    isSensitive: (match) => !isPurchase(match),
  },
  // A phone number without a label: 11 digits, or groups of 3, 4 and 4. Not a number and two years: 138 2019 2020.
  {
    pattern: new RegExp(
      `(?:\\+86|(?<!\\d))1[3-9]\\d(?:\\d{8}(?!${END_OF_AMOUNT})|([ -])(?!(?:19|20)\\d\\d\\1(?:19|20))\\d{4}\\1${NOT_A_DATE}\\d{4})(?!\\d)`,
      'gu',
    ),
    isSensitive: (match) => !areRoundFigures(match),
  },
];

export const maskMobileNumbers = (text: string, mask: () => string): string =>
  maskNumbers(text, mask, MOBILE_NUMBER_SHAPES);

/** Full-width digits, X, plus, hyphen and space, and the no-break space. */
const WIDE_CHARACTERS = /[０-９Ｘｘ＋－\u3000\u00a0]+/g;

/** Replaces wide characters with normal ones. Every character stays at its index. */
const narrowWideCharacters = (text: string) =>
  text.replace(WIDE_CHARACTERS, (wide) => wide.normalize('NFKC'));

/**
 * Replaces the numbers that match one of the shapes with masks, even if they have full-width digits. Each shape is
 * applied to the text that the previous ones have already masked.
 */
export function maskNumbers(
  text: string,
  mask: (length: number) => string,
  shapes: Iterable<NumberShape>,
): string {
  let maskedText = text;
  let narrowText: string | undefined;
  for (const { pattern, isSensitive = () => true } of shapes) {
    narrowText ??= narrowWideCharacters(maskedText);
    const numbers: MaskedNumber[] = [];
    // If an error interrupted the last search with this pattern, `lastIndex` isn't 0.
    pattern.lastIndex = 0;
    for (let found = pattern.exec(narrowText); found; found = pattern.exec(narrowText)) {
      if (isSensitive(found[0].replace(PARAGRAPH_NUMBER, '')))
        numbers.push({ start: found.index, end: pattern.lastIndex, mask: mask(found[0].length) });
      // This match isn't a number to mask, but one may begin inside it. So continue at the next character.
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

/** Returns the index at which a path or URI begins in a text without white space, or -1. */
export function pathOrUriStart(word: string): number {
  const pathStart = word.search(/~\/|[A-Za-z]:\\|\\\\|\//);
  const colon = pathStart - 1;
  const schemeStart = word.startsWith('://', colon) ? uriSchemeStart(word, colon) : colon;
  return schemeStart < colon ? schemeStart : pathStart;
}

/**
 * Returns the start of the URI scheme before the colon, or the colon's index if there is no scheme. A regular
 * expression for whole schemes would take quadratic time on a long run of letters.
 */
function uriSchemeStart(text: string, colon: number): number {
  let start = colon;
  for (let index = colon - 1; index >= 0 && /[A-Za-z0-9+.-]/.test(text[index]); index -= 1)
    if (/[A-Za-z]/.test(text[index])) start = index;
  return start;
}
