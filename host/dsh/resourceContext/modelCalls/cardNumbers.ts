// The numbers of identity and bank cards. People, forms and the ends of lines part them anywhere, so their check digits
// tell them from figures that happen to stand beside each other.
import {
  areSums,
  behindName,
  type NumberShape,
  parted,
} from '../../../../src/services/dsh/sensitiveShapes.ts';

const ID_DIGITS =
  '[1-9](?: \\d){5} (?:1 9|2 0) \\d \\d (?:0 [1-9]|1 [0-2]) (?:0 [1-9]|[12] \\d|3 [01])(?: \\d){3} [\\dXx]';

export const ID_NUMBERS: readonly NumberShape[] = [
  behindName('身份证?|证件', ID_DIGITS),
  { pattern: new RegExp(`(?<![\\dXx])${parted(ID_DIGITS)}(?![\\dXx])`, 'g'), isNumber: isIdNumber },
];

/** In two pieces its shape is enough: a line ends there. More could be a number, a date and a sum. */
function isIdNumber(match: string): boolean {
  const pieces = match.match(/[\dXx]+/g) ?? [];
  const digits = pieces.join('');
  return pieces.length <= 2 || (REGION.test(digits) && hasIdCheckDigit(digits));
}

/** The digits of a province, and of a city in it. */
const REGION = /^(?:1[1-5]|2[1-3]|3[1-7]|4[1-6]|5[0-4]|6[1-5]|71|8[1-3])(?!00)/;

function hasIdCheckDigit(digits: string): boolean {
  let rest = 0;
  for (const digit of digits) rest = (rest * 2 + (/x/i.test(digit) ? 10 : Number(digit))) % 11;
  return rest === 1;
}

/** Not within a sum such as 520,000 or 520.00 */
const END = '(?!\\d|,\\d{3}|\\.\\d\\d)';
/** Behind another group of four, this one is a figure. */
const FIRST_GROUP = '(?<!\\d|(?<!\\d)\\d{4}[ -])[34569]\\d{3}';
/** Files of Windows end their lines with two characters. */
const BETWEEN = '(?:[ \\n-]|\\r\\n)';
/** "2024年" or "2024-05" behind sixteen digits, whose year would otherwise pass for a fifth group. */
const BEFORE_DATE = '(?=[ -](?:19|20)\\d{2}(?: ?年|[-/.](?:0?[1-9]|1[0-2])(?!\\d)))';

export const CARD_NUMBERS: readonly NumberShape[] = [
  // One that begins with 62 may be parted anywhere.
  ...withCheckDigit(`(?<!\\d)${parted('6 2(?: \\d){14}')}`),
  // Others stand in groups of four, as on the card itself. Before two more groups these are figures.
  ...withCheckDigit(`${FIRST_GROUP}(?:${BETWEEN}\\d{4}){3}(?!(?:${BETWEEN}\\d{4}(?!\\d)){2})`),
  // One that is mistyped, or read wrongly from a scan.
  {
    pattern: new RegExp(
      `${FIRST_GROUP}(?:(?:[ -]\\d{4}){3}${BEFORE_DATE}|(?:[ -]\\d{4}){2,4}(?:[ -]\\d{1,7})?${END})`,
      'g',
    ),
    isNumber: isCardInGroups,
  },
];

/** Of nineteen digits or sixteen: the check digit tells where the number ends and a sum begins. */
function withCheckDigit(sixteenDigits: string): NumberShape[] {
  return [parted('(?: \\d){3}'), ''].map((rest) => ({
    pattern: new RegExp(sixteenDigits + rest + END, 'g'),
    isNumber: isCheckedCard,
  }));
}

const DAY = /(?<!\d)(?:19|20)\d\d(-?)(?:0[1-9]|1[0-2])\1\d\d(?!\d)/;

/** A number in one run may be anything, and one with a day in it is a row of a table. */
function isCheckedCard(match: string): boolean {
  return /\D/.test(match) && !DAY.test(match) && !areSums(match) && hasCardCheckDigit(match);
}

/** One that begins with 62 rarely is anything else. Others could be figures that stand in a row. */
function isCardInGroups(groups: string): boolean {
  const { length } = groups.replace(/\D/g, '');
  if (groups.startsWith('62')) return length >= 13 && length <= 19 && !areSums(groups);
  return length >= 16 && length <= 19 && !hasTwoSums(groups);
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
