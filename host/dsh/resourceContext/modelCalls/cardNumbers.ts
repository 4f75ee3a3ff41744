// Patterns for the numbers of identity cards and bank cards. Spaces, hyphens and line breaks may divide a number. Check
// digits help to distinguish card numbers from other figures that stand side by side.
import {
  areRoundFigures,
  behindName,
  NOT_A_DATE,
  type NumberShape,
  parted,
} from '#shared/sensitiveShapes.ts';

const ID_DIGITS =
  '[1-9](?: \\d){5} (?:1 9|2 0) \\d \\d (?:0 [1-9]|1 [0-2]) (?:0 [1-9]|[12] \\d|3 [01])(?: \\d){3} [\\dXx]';

export const ID_NUMBER_SHAPES: readonly NumberShape[] = [
  behindName('身份证?|证件', ID_DIGITS),
  { pattern: new RegExp(`(?<![\\dXx])${parted(ID_DIGITS)}(?![\\dXx])`, 'g'), isSensitive: isIdNumber },
];

/**
 * Accepts a number that is undivided, or divided only by one line break. Other gaps may separate an amount from a date,
 * so a number with gaps must pass further checks.
 */
function isIdNumber(match: string): boolean {
  const pieces = match.match(/[\dXx]+/g) ?? [];
  if (pieces.length <= 2 && gapsOf(match).length === 0) return true;
  const digits = pieces.join('');
  return (
    REGION_DIGITS.test(digits) && hasIdCheckDigit(digits) && !hasMixedGaps(match) && !hasNonBirthDate(match)
  );
}

const LINE_END = /(?<!\n)[^\S\n]*\n(?!\n)[^\S\n]*/;

/** Returns what separates the digits. Ignores single line breaks, and treats several spaces as one. */
const gapsOf = (match: string) =>
  (match.match(/[^\dXx]+/g) ?? []).map((gap) => gap.replace(LINE_END, '').replace(/ +/, ' ')).filter(Boolean);

/**
 * True if the digits are separated in different ways, as in a row of a table. Within one number, people use the same
 * separator everywhere.
 */
const hasMixedGaps = (match: string) => new Set(gapsOf(match)).size > 1;

const DATE_PATTERN = /(?<!\d)(?:19|20)\d\d([ -]?)(?:0[1-9]|1[0-2])\1(?:0[1-9]|[12]\d|3[01])(?!\d)/;

/**
 * True if the digits contain a date that isn't a date of birth. In an ID number, six digits come before the date of
 * birth.
 */
function hasNonBirthDate(match: string): boolean {
  const day = match.search(DATE_PATTERN);
  return day >= 0 && match.slice(0, day).replace(/\D/g, '').length !== 6;
}

/**
 * An ID number begins with two digits for the province and two for the city, which aren't 00. Only the numbers of people
 * from Hong Kong, Macao and Taiwan begin with 810000, 820000 or 830000.
 */
const REGION_DIGITS = /^(?:(?:1[1-5]|2[1-3]|3[1-7]|4[1-6]|5[0-4]|6[1-5]|71|8[1-3])(?!00)|8[1-3]0000)/;

function hasIdCheckDigit(digits: string): boolean {
  let remainder = 0;
  for (const digit of digits) remainder = (remainder * 2 + (/x/i.test(digit) ? 10 : Number(digit))) % 11;
  return remainder === 1;
}

/** The comma between two cells of a CSV file, after four digits or after a cell that contains only a card number. */
const COMMA_BETWEEN_CELLS = '(?:\\d{4}|,[\\d\\s-]{18,24}),';
/** A card number must not end inside an amount such as 520,000 or 520.00. */
const NOT_WITHIN_SUM = `(?!\\d|,(?<!${COMMA_BETWEEN_CELLS})\\d{3}(?!\\d)|\\.\\d\\d)`;
/**
 * Matches only if no digit and no other group of four digits comes directly before. After such a group, the digits are
 * probably amounts in a table row and not a card number.
 */
const NO_GROUP_BEFORE = '(?<!\\d|(?<!\\d)\\d{4}[ -])';
const FIRST_GROUP = '[34569]\\d{3}';
const GROUP_SEPARATOR = '(?:[ \\n-]|\\r\\n)';
/** If the next group begins with 62, a card number probably starts there, and the first group is an amount. */
const NOT_BEFORE_CARD = `(?!${GROUP_SEPARATOR}62)`;
/**
 * Matches before a date such as 2024年 or 2024-05. After 16 digits, the year would look like a fifth group of the card
 * number.
 */
const BEFORE_DATE = '(?=[ -](?:19|20)\\d{2}(?: ?年|[-/.](?:0?[1-9]|1[0-2])(?!\\d)))';

export const CARD_NUMBER_SHAPES: readonly NumberShape[] = [
  // Four groups of four digits, as printed on a card. If two more groups follow, the digits are probably amounts in a
  // table row.
  ...createCheckedShapes(
    [
      `${NO_GROUP_BEFORE}${FIRST_GROUP}${NOT_BEFORE_CARD}(?:${GROUP_SEPARATOR}${NOT_A_DATE}\\d{4}){3}`,
      `(?!${GROUP_SEPARATOR}\\d{4}${NOT_BEFORE_CARD}${GROUP_SEPARATOR}\\d{4}(?!\\d))`,
    ].join(''),
  ),
  // A number that begins with 62 may have gaps anywhere. This shape comes second, because a group inside another card
  // number may also begin with 62.
  ...createCheckedShapes(`(?<!\\d)${parted(`6 2(?: ${NOT_A_DATE}\\d){14}`)}`),
  // A number with a wrong check digit, from a typing mistake or a bad scan. With hyphens, it may begin with any digit.
  {
    pattern: new RegExp(
      [
        `${NO_GROUP_BEFORE}(?:${FIRST_GROUP}|\\d{4}(?=-))`,
        `(?:(?:[ -]\\d{4}){3}${BEFORE_DATE}|(?:[ -]${NOT_A_DATE}\\d{4}){2,4}(?:[ -]${NOT_A_DATE}\\d{1,7})?${NOT_WITHIN_SUM})`,
      ].join(''),
      'g',
    ),
    isSensitive: isCardInGroups,
  },
];

/**
 * Creates shapes for numbers of 19 and 16 digits. The check digit shows whether the last three digits belong to the
 * card number or to an amount after it.
 */
function createCheckedShapes(sixteenDigits: string): NumberShape[] {
  return [parted('(?: \\d){3}'), ''].map((lastDigits) => ({
    pattern: new RegExp(sixteenDigits + lastDigits + NOT_WITHIN_SUM, 'g'),
    isSensitive: isPlausibleCardNumber,
  }));
}

/** Checks the check digit. Returns false for digits without gaps, which may be any number, and for rows of a table. */
function isPlausibleCardNumber(match: string): boolean {
  const isRow = () => hasMixedGaps(match) || DATE_PATTERN.test(match) || areRoundFigures(match);
  return /\D/.test(match) && hasCardCheckDigit(match) && !isRow();
}

/**
 * Decides without the check digit whether groups of digits are a card number. Digits that begin with 62 almost always
 * are. Other digits may be amounts, years or columns of a table.
 */
function isCardInGroups(groups: string): boolean {
  const { length } = groups.replace(/\D/g, '');
  if (length > 19) return false;
  if (groups.startsWith('62')) return length >= 13 && !areRoundFigures(groups);
  const areColumns = groups.includes(' ') && (length < 16 || !/^[34569]/.test(groups));
  return length >= 13 && !areColumns && !hasTwoSums(groups) && !/^(?:19|20)\d\d-(?:19|20)/.test(groups);
}

/** True if two of the numbers end in 0, as amounts often do. */
const hasTwoSums = (figures: string) => /\d0\D.*\d0(?!\d)/s.test(figures);

function hasCardCheckDigit(match: string): boolean {
  const digits = match.replace(/\D/g, '');
  let sum = 0;
  for (let index = 0; index < digits.length; index += 1) {
    const digit = Number(digits.at(-1 - index)) * (1 + (index % 2));
    sum += digit > 9 ? digit - 9 : digit;
  }
  return sum % 10 === 0;
}
