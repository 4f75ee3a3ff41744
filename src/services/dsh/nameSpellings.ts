// One name is written in many ways: 买买提·吐尔逊 with any of several dots, O'Neill with either apostrophe, and macOS stores
// "Ánh" as other letters than Windows. Whoever looks for a name or compares two of them asks here.
import { cutText } from './text.ts';

const DOTS = '·•・‧･∙⋅.．';
const APOSTROPHES = "'’‘ʼ＇`´";
/** A dot or hyphen, except between two digits: 3.5 isn't 35. */
const SKIPPED = String.raw`(?<!\p{Nd}(?=.\p{Nd}))[${DOTS}－-]`;

/** Further on no two names differ, and a long text of nothing but accents takes seconds to compose. */
const MAX_COMPARED_LENGTH = 1000;

/**
 * Two names are the same where these texts are. Blanks, widths and capitals don't count, nor which of several signs
 * stands for a dot, an apostrophe or a letter with an accent.
 */
export function normalizeName(name: string): string {
  return cutText(name, MAX_COMPARED_LENGTH)
    .replace(anyCharacterOf(DOTS), '·')
    .replace(anyCharacterOf(APOSTROPHES), "'")
    .normalize('NFKC')
    .toLowerCase()
    .replace(/\s+/g, '');
}

/**
 * Finds the name in a text of any length, in each of its spellings and also where a line ends within it. Dots and
 * hyphens may be missing or added. A name in Latin letters isn't found within a longer word. A name without any letter is
 * found nowhere.
 */
export function createNamePattern(name: string): RegExp {
  const text = normalizeName(name).normalize('NFC').replace(new RegExp(SKIPPED, 'gu'), '');
  // The dot of 3.5 stays with the 3. If it could be any dot of 3..5, the search would take exponential time.
  const letters = text.match(/\d[·.-](?=\d)|./gsu);
  if (letters === null) return /(?!)/gu;
  const [first = '', last = ''] = [letters[0], letters.at(-1)];
  return new RegExp(
    [
      WORD_LETTER.test(first) ? `(?<!${WORD_LETTER.source})` : '',
      letters
        .map((letter) => Array.from(letter, createLetterPattern).join('\\s{0,3}'))
        .join(`(?:\\s|${SKIPPED}){0,3}`),
      WORD_LETTER.test(last) ? `(?!${WORD_LETTER.source})` : '',
    ].join(''),
    'giu',
  );
}

/** Also where something was added behind a sign or blank: "案件甲-backup" is named after "案件甲", but 张三丰 not after 张三. */
export function isNamedAfter(text: string, name: string): boolean {
  const found = createNamePattern(name).exec(text);
  return found?.index === 0 && !/^[\p{L}\p{N}]/u.test(text.slice(found[0].length));
}

/** For programs that look for a text as it stands: the name as given, then its other spellings. */
export function spellingsOf(name: string): string[] {
  const spellings = [
    name,
    ...replaceWithEach(name, DOTS),
    ...replaceWithEach(name, APOSTROPHES),
    name.replace(/[（）]/g, (bracket) => bracket.normalize('NFKC')),
    name.replaceAll('(', '（').replaceAll(')', '）'),
  ];
  // Lists and signatures stretch a name of two characters to the length of three.
  if (/^\p{Script=Han}{2}$/u.test(name))
    spellings.push(...['\u3000', ' ', '  '].map((gap) => [...name].join(gap)));
  return [
    ...new Set([
      ...spellings,
      ...spellings.map((text) => text.normalize('NFC')),
      ...spellings.map((text) => text.normalize('NFD')),
      ...spellings.map(capitalizeWords),
      ...spellings.map((text) => text.toUpperCase()),
    ]),
  ];
}

/** "li na" and "LI NA" stand in most texts as "Li Na". */
const capitalizeWords = (name: string) =>
  name.toLowerCase().replace(/(?<![\p{L}\p{M}])\p{L}/gu, (letter) => letter.toUpperCase());

const WORD_LETTER = /[\p{Script=Latin}\p{M}0-9]/u;

const anyCharacterOf = (characters: string) => new RegExp(`[${characters}]`, 'g');

const replaceWithEach = (name: string, characters: string) =>
  anyCharacterOf(characters).test(name)
    ? Array.from(characters, (sign) => name.replace(anyCharacterOf(characters), sign))
    : [];

function createLetterPattern(letter: string): string {
  if (letter === '·') return `[${DOTS}]`;
  if (letter === "'") return `[${APOSTROPHES}]`;
  const decomposed = letter.normalize('NFD');
  const fullWidth = /^[!-~]$/.test(letter) ? String.fromCharCode(letter.charCodeAt(0) + 0xfee0) : letter;
  return `(?:${[...new Set([letter, decomposed, fullWidth])].map((text) => text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')).join('|')})`;
}
