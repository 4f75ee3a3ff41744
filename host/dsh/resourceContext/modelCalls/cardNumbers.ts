// The numbers of identity and bank cards. People, forms and the ends of lines part them anywhere, so their check digits
// tell them from figures that happen to stand beside each other.
import { behindName, type NumberShape, parted } from '../../../../src/services/dsh/sensitiveShapes.ts';

const ID_DIGITS =
  '[1-9](?: \\d){5} (?:1 9|2 0) \\d \\d (?:0 [1-9]|1 [0-2]) (?:0 [1-9]|[12] \\d|3 [01])(?: \\d){3} [\\dXx]';
/** With a group that is there only behind the number's name. Asking for the first digit first speeds up the search. */
const ID_PATTERN = new RegExp(
  `(?=[1-9])(?:(${behindName('身份证?|证件')})|(?<![\\dXx]))${parted(ID_DIGITS)}(?![\\dXx])`,
  'g',
);
/** The digits of a province, and of a city in it: a number, a date and a sum beside each other rarely have them. */
const REGION = /^(?:1[1-5]|2[1-3]|3[1-7]|4[1-6]|5[0-4]|6[1-5]|71|8[1-3])(?!00)/;

export const ID_NUMBER: NumberShape = { pattern: ID_PATTERN, isNumber: isIdNumber };

/** In two pieces its shape is enough: a line ends there. */
function isIdNumber(match: string, called?: string): boolean {
  const pieces = match.match(/[\dXx]+/g) ?? [];
  const digits = pieces.join('');
  return (
    called !== undefined ||
    pieces.length === 1 ||
    (REGION.test(digits) && (pieces.length === 2 || hasIdCheckDigit(digits)))
  );
}

function hasIdCheckDigit(digits: string): boolean {
  let rest = 0;
  for (const digit of digits) rest = (rest * 2 + (/x/i.test(digit) ? 10 : Number(digit))) % 11;
  return rest === 1;
}

/** One that begins with 62 may be parted anywhere, but in one run it stays. */
const PARTED_CARD = `(?<!\\d)(?!\\d{16}(?:\\d{3})?(?!\\d))${parted('6 2(?: \\d){14}')}`;
/** Others stand in groups of four, as on the card itself. Behind another such group, or before two, these are figures. */
const FIRST_GROUP = '(?<!\\d|(?<!\\d)\\d{4}[ -])[34569]\\d{3}';
const CARD_IN_GROUPS = `${FIRST_GROUP}(?:[ \\n-]\\d{4}){3}(?!(?:[ \\n-]\\d{4}(?!\\d)){2})`;
/** With nineteen digits, and with sixteen. Neither ends within a sum such as 520,000 or 520.00 */
const CHECKED_CARDS = [parted('(?: \\d){3}'), ''].map(
  (lastDigits) =>
    new RegExp(`(?=[34569])(?:${PARTED_CARD}|${CARD_IN_GROUPS})${lastDigits}(?!\\d|,\\d{3}|\\.\\d\\d)`, 'g'),
);
/** "2024年" or "2024-05" behind sixteen digits, whose year would otherwise pass for a fifth group. */
const BEFORE_DATE = '(?=[ -](?:19|20)\\d{2}(?: ?年|[-/.](?:0?[1-9]|1[0-2])(?!\\d)))';
const CARD_GROUPS = new RegExp(
  `${FIRST_GROUP}(?:(?:[ -]\\d{4}){3}${BEFORE_DATE}|(?:[ -]\\d{4}){2,4}(?:[ -]\\d{1,7})?(?!\\d))`,
  'g',
);

/** First those with a right check digit: it tells where a card number ends and a sum begins. */
export const CARD_NUMBERS: readonly NumberShape[] = [
  ...CHECKED_CARDS.map((pattern) => ({ pattern, isNumber: isCheckedCard })),
  { pattern: CARD_GROUPS, isNumber: isCardInGroups },
];

function isCheckedCard(match: string): boolean {
  return !hasSums(match) && hasCardCheckDigit(match);
}

/** It may be mistyped, or read wrongly from a scan. */
function isCardInGroups(groups: string): boolean {
  const { length } = groups.replace(/\D/g, '');
  if (length < 13 || length > 19 || areSums(groups)) return false;
  return groups.startsWith('62') || !hasSums(groups) || hasCardCheckDigit(groups);
}

/** Three or more figures in a row that all end in 0. */
const areSums = (figures: string) => /^(?:\d*0(?:\D+|$)){3,}$/.test(figures);

/** Two figures that end in 0 are sums more often than parts of a number. */
const hasSums = (figures: string) => /\d0\D.*\d0(?!\d)/s.test(figures);

function hasCardCheckDigit(match: string): boolean {
  const digits = match.replace(/\D/g, '');
  let sum = 0;
  for (let index = 0; index < digits.length; index += 1) {
    const digit = Number(digits.at(-1 - index)) * (1 + (index % 2));
    sum += digit > 9 ? digit - 9 : digit;
  }
  return sum % 10 === 0;
}
