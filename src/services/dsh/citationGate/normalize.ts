// Normalizes law names, article numbers and quoted passages, so that different spellings compare equal.
import { ownValue } from '../simpleValues.ts';

/** Chinese digits in their everyday and financial forms. The position in the list is the value. */
export const CN_DIGIT: Readonly<Record<string, number>> = Object.freeze(
  Object.fromEntries(
    ['零〇', '一壹', '二贰两', '三叁', '四肆', '五伍', '六陆', '七柒', '八捌', '九玖'].flatMap(
      (forms, value) => [...forms].map((form) => [form, value]),
    ),
  ),
);

export const CN_UNIT: Readonly<Record<string, number>> = Object.freeze({
  十: 10,
  拾: 10,
  百: 100,
  佰: 100,
  千: 1000,
  仟: 1000,
});

const MAX_CN_ARTICLE = 9999;
const CN_NUMERALS = '零〇一二三四五六七八九十百千两';
const NUMERAL = `([${CN_NUMERALS}0-9]+)`;

/**
 * Matches an article number: 第五条, 第 120 条, or 第一百二十条之一 (a separate article that was inserted after the 120th). The
 * words 之一般 and 之一切 after an article aren't part of its number.
 */
export const ARTICLE_NO_PATTERN = new RegExp(
  String.raw`第\s*${NUMERAL}\s*条(?:之(?!一[般切])${NUMERAL})?`,
  'g',
);

export interface Article {
  /** Null if the number isn't valid, such as 第1百条. */
  readonly articleNo: number | null;
  /** The number after 之: 1 in 第一百二十条之一. */
  readonly articleBranch?: number;
}

/** Reads the article from a match of `ARTICLE_NO_PATTERN`. */
export function articleOf([, numeral, branchNumeral]: RegExpMatchArray): Article {
  const articleNo = parseArticleNumber(numeral);
  if (branchNumeral === undefined) return { articleNo };
  const articleBranch = parseArticleNumber(branchNumeral);
  return articleBranch === null ? { articleNo: null } : { articleNo, articleBranch };
}

export function parseArticleNumber(numeral: string): number | null {
  const text = numeral.trim();
  if (/^[0-9]{1,5}$/.test(text)) return Number(text);
  let total = 0;
  let pendingDigits = 0;
  let hasDigit = false;
  for (const character of text) {
    const digit = ownValue(CN_DIGIT, character);
    const unit = ownValue(CN_UNIT, character);
    if (digit !== undefined) {
      pendingDigits = pendingDigits * 10 + digit;
      hasDigit = true;
    } else if (unit !== undefined) {
      total += (hasDigit ? pendingDigits : 1) * unit;
      pendingDigits = 0;
      hasDigit = false;
    } else return null;
  }
  total += pendingDigits;
  return total >= 1 && total <= MAX_CN_ARTICLE ? total : null;
}

/** Removes white space and common punctuation, and converts letters to lower case and normal width. */
export function normalizeForCitationCompare(text: string): string {
  return text
    .normalize('NFKC')
    .replace(/[\s.,;:!?"'()[\]\-~。、「」『』《》〈〉“”‘’·—–]+/g, '')
    .toLowerCase();
}

/**
 * A remark in brackets, such as （2020年修正）. A Chinese number alone isn't a remark: 解释（一） and 解释（二） are different laws.
 */
const WIDE_BRACKET_REMARK = new RegExp(`（(?![${CN_NUMERALS}]+）)[^（）]*）`, 'g');
const NARROW_BRACKET_REMARK = new RegExp(`\\((?![${CN_NUMERALS}]+\\))[^()]*\\)`, 'g');

/** Returns the same key for different spellings of a law's name: 《中华人民共和国民法典》, 民法典（2020年）, 民法典. */
export function normalizeLawName(name: string): string {
  return normalizeForCitationCompare(
    name
      .replace(/[《》\s]+/g, '')
      .replace(WIDE_BRACKET_REMARK, '')
      .replace(NARROW_BRACKET_REMARK, '')
      .replace(/^中华人民共和国/, ''),
  );
}

/** Replaces 《》 around a name inside a law's name by 〈〉, which are the correct marks there. */
export const withInnerMarks = (name: string): string => name.replace(/《([^《》]*)》/g, '〈$1〉');

/** Reads the law and the article from the title of a retrieved passage. */
export function parseCitationTitle(title: string): Article & { readonly lawKey: string } {
  const text = title.trim();
  const nameStart = text.startsWith('《') ? 1 : 0;
  // Search for the article from the second character on: the first character must belong to the law's name.
  const searchStart = nameStart + 1;
  const [article] = text.slice(searchStart).matchAll(ARTICLE_NO_PATTERN).take(1);
  const name = article && withInnerMarks(text.slice(nameStart, searchStart + article.index));
  if (name && /^[^《》]+(?:》\s*)?$/.test(name))
    return { lawKey: normalizeLawName(name), ...articleOf(article) };
  return { lawKey: normalizeLawName(text), articleNo: null };
}
