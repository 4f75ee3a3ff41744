// Compares and finds names that can be spelled in several ways: 买买提·吐尔逊 with different dots, O'Neill with different
// apostrophes, and "Ánh", for which macOS and Windows use different Unicode characters.
import { cutText } from './simpleValues.ts';

const DOTS = '·•・‧･∙⋅.．';
const APOSTROPHES = "'’‘ʼ＇`´";
/** A dot or hyphen that a search for a name ignores. Between two digits, it isn't ignored: 3.5 isn't 35. */
const IGNORED_PUNCTUATION = String.raw`(?<!\p{Nd}(?=.\p{Nd}))[${DOTS}－-]`;

/** Names are compared only up to this length: normalizing a long row of accents would take seconds. */
const MAX_COMPARED_LENGTH = 1000;

/**
 * Returns the same text for names that differ only in spaces, character width, letter case, or the Unicode characters
 * for dots, apostrophes and accents.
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
 * Returns a pattern that finds the name in all its spellings, even if a line break divides it. Dots and hyphens may be
 * missing or added. A name in Latin letters isn't found inside a longer word. If the name consists only of spaces, dots
 * and hyphens, the pattern matches nothing.
 */
export function createNamePattern(name: string): RegExp {
  const text = normalizeName(name).normalize('NFC').replace(new RegExp(IGNORED_PUNCTUATION, 'gu'), '');
  // Keep a dot or hyphen between two digits together with the digit before it, as in 3.5. On its own, it would make the
  // search exponentially slow.
  const letters = text.match(/\d[·.-](?=\d)|./gsu);
  if (letters === null) return /(?!)/gu;
  const [first = '', last = ''] = [letters[0], letters.at(-1)];
  return new RegExp(
    [
      WORD_LETTER.test(first) ? `(?<!${WORD_LETTER.source})` : '',
      letters
        .map((letter) => Array.from(letter, createLetterPattern).join('\\s{0,3}'))
        .join(`(?:\\s|${IGNORED_PUNCTUATION}){0,3}`),
      WORD_LETTER.test(last) ? `(?!${WORD_LETTER.source})` : '',
    ].join(''),
    'giu',
  );
}

/**
 * True if the text begins with the name, and no letter or digit follows: 案件甲-backup is named after 案件甲, but 张三丰 isn't
 * named after 张三.
 */
export function isNamedAfter(text: string, name: string): boolean {
  const found = createNamePattern(name).exec(text);
  return found?.index === 0 && !/^[\p{L}\p{N}]/u.test(text.slice(found[0].length));
}

/** Lists the name as given and then its other spellings, for programs that can only search for exact texts. */
export function spellingsOf(name: string): string[] {
  const spellings = [
    name,
    ...variantsWithEachMark(name, DOTS),
    ...variantsWithEachMark(name, APOSTROPHES),
    name.replace(/[（）]/g, (bracket) => bracket.normalize('NFKC')),
    name.replaceAll('(', '（').replaceAll(')', '）'),
  ];
  // In lists and signatures, a name of two characters is often spaced out to the width of three.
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

/** Returns "li na" and "LI NA" as "Li Na", the usual spelling. */
const capitalizeWords = (name: string) =>
  name.toLowerCase().replace(/(?<![\p{L}\p{M}])\p{L}/gu, (letter) => letter.toUpperCase());

const WORD_LETTER = /[\p{Script=Latin}\p{M}0-9]/u;

const anyCharacterOf = (characters: string) => new RegExp(`[${characters}]`, 'g');

const variantsWithEachMark = (name: string, characters: string) =>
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
