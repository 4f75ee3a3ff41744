// The numbers of identity and bank cards. People, forms and the ends of lines part them anywhere, so their check digits
// tell them from figures that happen to stand beside each other.
import {
  areRoundFigures,
  behindName,
  NOT_A_DATE,
  type NumberShape,
  parted,
} from '../../../../src/services/dsh/sensitiveShapes.ts';

const ID_DIGITS =
  '[1-9](?: \\d){5} (?:1 9|2 0) \\d \\d (?:0 [1-9]|1 [0-2]) (?:0 [1-9]|[12] \\d|3 [01])(?: \\d){3} [\\dXx]';

export const ID_NUMBER_SHAPES: readonly NumberShape[] = [
  behindName('身份证?|证件', ID_DIGITS),
  { pattern: new RegExp(`(?<![\\dXx])${parted(ID_DIGITS)}(?![\\dXx])`, 'g'), isNumber: isIdNumber },
];

/** In one piece its shape is enough, also where a line ends within it. More pieces could be a sum, a day and a sum. */
function isIdNumber(match: string): boolean {
  const pieces = match.match(/[\dXx]+/g) ?? [];
  if (pieces.length <= 2 && gapsOf(match).length === 0) return true;
  const digits = pieces.join('');
  return (
    REGION_DIGITS.test(digits) && hasIdCheckDigit(digits) && !hasMixedGaps(match) && !hasDayOfPayment(match)
  );
}

const LINE_END = /(?<!\n)[^\S\n]*\n(?!\n)[^\S\n]*/;

/** What parts the digits, but for the end of a line. It doesn't matter how many blanks there are. */
const gapsOf = (match: string) =>
  (match.match(/[^\dXx]+/g) ?? []).map((gap) => gap.replace(LINE_END, '').replace(/ +/, ' ')).filter(Boolean);

/** As in a row of a table. Who writes a number with hyphens does so throughout. */
const hasMixedGaps = (match: string) => new Set(gapsOf(match)).size > 1;

const DAY_PATTERN = /(?<!\d)(?:19|20)\d\d([ -]?)(?:0[1-9]|1[0-2])\1(?:0[1-9]|[12]\d|3[01])(?!\d)/;

/** Six digits stand before the day of birth. */
function hasDayOfPayment(match: string): boolean {
  const day = match.search(DAY_PATTERN);
  return day >= 0 && match.slice(0, day).replace(/\D/g, '').length !== 6;
}

/** The digits of a province, and of a city in it. */
const REGION_DIGITS = /^(?:1[1-5]|2[1-3]|3[1-7]|4[1-6]|5[0-4]|6[1-5]|71|8[1-3])(?!00)/;

function hasIdCheckDigit(digits: string): boolean {
  let remainder = 0;
  for (const digit of digits) remainder = (remainder * 2 + (/x/i.test(digit) ? 10 : Number(digit))) % 11;
  return remainder === 1;
}

/** A comma behind four digits, or behind a number that follows one, begins the next cell of a CSV file. */
const NEXT_CELL = '(?:\\d{4}|,[\\d\\s-]{18,24}),';
/** Not within a sum such as 520,000 or 520.00 */
const NOT_WITHIN_SUM = `(?!\\d|,(?<!${NEXT_CELL})\\d{3}(?!\\d)|\\.\\d\\d)`;
/** Behind another group of four, the next one is a figure. */
const NO_GROUP_BEFORE = '(?<!\\d|(?<!\\d)\\d{4}[ -])';
const FIRST_GROUP = '[34569]\\d{3}';
/** Files of Windows end their lines with two characters. */
const GROUP_SEPARATOR = '(?:[ \\n-]|\\r\\n)';
/** A sum may stand before the next card, also at the end of the line above. */
const NOT_BEFORE_CARD = `(?!${GROUP_SEPARATOR}62)`;
/** "2024年" or "2024-05" behind sixteen digits, whose year would otherwise pass for a fifth group. */
const BEFORE_DATE = '(?=[ -](?:19|20)\\d{2}(?: ?年|[-/.](?:0?[1-9]|1[0-2])(?!\\d)))';

export const CARD_NUMBER_SHAPES: readonly NumberShape[] = [
  // In groups of four, as on the card itself. Before two more groups these are figures.
  ...createCheckedShapes(
    [
      `${NO_GROUP_BEFORE}${FIRST_GROUP}${NOT_BEFORE_CARD}(?:${GROUP_SEPARATOR}${NOT_A_DATE}\\d{4}){3}`,
      `(?!${GROUP_SEPARATOR}\\d{4}${NOT_BEFORE_CARD}${GROUP_SEPARATOR}\\d{4}(?!\\d))`,
    ].join(''),
  ),
  // One that begins with 62 may be parted anywhere. Later, as a group within another may begin so.
  ...createCheckedShapes(`(?<!\\d)${parted(`6 2(?: ${NOT_A_DATE}\\d){14}`)}`),
  // One that is mistyped, or read wrongly from a scan. With hyphens it may begin with any digit.
  {
    pattern: new RegExp(
      [
        `${NO_GROUP_BEFORE}(?:${FIRST_GROUP}|\\d{4}(?=-))`,
        `(?:(?:[ -]\\d{4}){3}${BEFORE_DATE}|(?:[ -]${NOT_A_DATE}\\d{4}){2,4}(?:[ -]${NOT_A_DATE}\\d{1,7})?${NOT_WITHIN_SUM})`,
      ].join(''),
      'g',
    ),
    isNumber: isCardInGroups,
  },
];

/** Of nineteen digits or sixteen: the check digit tells where the number ends and a sum begins. */
function createCheckedShapes(sixteenDigits: string): NumberShape[] {
  return [parted('(?: \\d){3}'), ''].map((lastDigits) => ({
    pattern: new RegExp(sixteenDigits + lastDigits + NOT_WITHIN_SUM, 'g'),
    isNumber: isCheckedCard,
  }));
}

/** A number in one run may be anything, and one with a day in it is a row of a table. */
function isCheckedCard(match: string): boolean {
  const isRow = () => hasMixedGaps(match) || DAY_PATTERN.test(match) || areRoundFigures(match);
  return /\D/.test(match) && hasCardCheckDigit(match) && !isRow();
}

/** One that begins with 62 rarely is anything else. Others could be figures or years in a row, with blanks also columns. */
function isCardInGroups(groups: string): boolean {
  const { length } = groups.replace(/\D/g, '');
  if (length > 19) return false;
  if (groups.startsWith('62')) return length >= 13 && !areRoundFigures(groups);
  const areColumns = groups.includes(' ') && (length < 16 || !/^[34569]/.test(groups));
  return length >= 13 && !areColumns && !hasTwoSums(groups) && !/^(?:19|20)\d\d-(?:19|20)/.test(groups);
}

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
