// What the marks of Markdown mean in Chinese texts with sums in them, for all who read it: the page and the worker.
import { Hooks, type MarkedOptions, Tokenizer, type Tokens } from 'marked';

/** Behind these a single star multiplies: 本金*年利率*天数, 本金*（1+利率）. */
const FACTOR_END = String.raw`[\p{L}\p{N}%‰)）\]】]`;
const BEHIND_FACTOR = new RegExp(`${FACTOR_END}$`, 'u');
const SUM = String.raw`[(（][^()（）]{0,80}(?:[+*×÷%]|[-/]\D|\D[-/])`;
const TIMES = String.raw`(?<=${FACTOR_END})\*(?=[\p{L}\p{N}]|${SUM})`;
/** Those of sums, of masked numbers such as 138****5678 and 京A***88, and of blanks to fill in. */
const PLAIN_SIGNS = new RegExp(String.raw`${TIMES}|(?<=[\dA-Za-z])\*+(?=\d)|\*{4,}|_{3,}`, 'gu');
const STARS = /(?<=([^\s*]?))\*+(?=([^\s*]?))/gu;
const WORD = /[\p{L}\p{N}]/u;
/** No words that are marked begin with these. */
const SEPARATOR = /[，。；：、？！…,.;:?!）)》〉”’】」\]]/;
/** But not the ” of **“*甲*”**, without which the single star would open anew. */
const PUNCTUATION_BEFORE_END = /(?<!(?<!\*)\*)[^\s*_~\p{L}\p{N}](?=\*\*|~~)/gu;
const END_OF_ADDRESS = /[，。；：！？、（）《》〈〉【】「」“”‘’…]/;

export class TextTokenizer extends Tokenizer {
  override emStrong(source: string, masked: string, previous = '') {
    if (masked[masked.length - source.length] !== source[0]) return;
    if (!source.startsWith('*')) return super.emStrong(source, masked, previous);
    // Chinese has no blank before bold words, not even where they begin with a quotation mark.
    return super.emStrong(source, masked, previous === '*' ? previous : '');
  }

  /** 3~5万元，10~20万元 is two spans of money. */
  override del(source: string, masked: string) {
    return source.startsWith('~~') ? super.del(source, masked) : undefined;
  }

  /** Only the host numbers sources. A link that looks like such a number could lead anywhere, so it stays as written. */
  override link(source: string) {
    const token = super.link(source);
    if (token?.type !== 'link' || !isLikeSourceNumber(token.text)) return token;
    const asWritten: Tokens.Generic = { type: 'text', raw: token.raw, text: token.raw };
    return asWritten as Tokens.Link;
  }

  /** "[1]" is the number of a source, whatever the text says it leads to. */
  override def(): undefined {}

  /** Chinese has no space after an address. */
  override url(source: string) {
    const token = super.url(source);
    const end = token ? token.raw.search(END_OF_ADDRESS) : -1;
    return end === -1 ? token : super.url(source.slice(0, end));
  }
}

/** Signs may also be written by their names or numbers: &#91;3&#93;. */
function isLikeSourceNumber(words: string): boolean {
  const text = words.normalize('NFKC');
  return /[\d&]/.test(text) && /^\d{0,3}$/.test(text.replace(/&#?\w+;|[^\p{L}\p{N}]/gu, ''));
}

const hidden = (text: string) => 'x'.repeat(text.length);

class TextHooks extends Hooks {
  /** Where bold and slanted words may begin and end. Chinese has no blank behind them either: **原告：**张三. */
  override emStrongMask(masked: string): string {
    return withoutLoneStars(masked.replace(PLAIN_SIGNS, hidden)).replace(PUNCTUATION_BEFORE_END, hidden);
  }
}

/**
 * Marks come in pairs. Stars that can neither begin marked words nor end any belong to a masked name, as in 张**，男. Behind
 * such a name, those that follow a word belong to another one.
 */
function withoutLoneStars(masked: string): string {
  /** Where words begin that are marked with one star, and with two. Three stars are both. */
  const begun: readonly number[][] = [[], []];
  const lone = new Set<number>();
  let hasNames = false;
  for (const { 0: stars, 1: before = '', 2: next = '', index } of masked.matchAll(STARS)) {
    const isSingle = stars.length === 1;
    const marks = begun.filter((_, place) => stars.length === 3 || stars.length === place + 1);
    const canOnlyBegin = before === '' || (isSingle && !WORD.test(before) && WORD.test(next));
    const canOnlyEnd = next === '' || SEPARATOR.test(next);
    const isPartOfWord = (isSingle || hasNames) && BEHIND_FACTOR.test(before);
    if (!canOnlyBegin && marks.some(({ length }) => length > 0)) {
      for (const places of marks) places.pop();
    } else if (!canOnlyEnd && !isPartOfWord) {
      for (const places of marks) places.push(index);
    } else {
      lone.add(index);
      hasNames ||= !isSingle;
    }
  }
  for (const index of begun.flat()) lone.add(index);
  return masked.replace(STARS, (stars: string, _before, _next, index: number) =>
    lone.has(index) ? hidden(stars) : stars,
  );
}

export const textReading = () =>
  ({ gfm: true, tokenizer: new TextTokenizer(), hooks: new TextHooks() }) satisfies MarkedOptions;

/** Each clause keeps the number that is written. Where all have the same, as in 1. 1. 1., the list counts on from it. */
export function numbersIn({ items, start }: Tokens.List): readonly number[] {
  const written = items.map(({ raw }) => Number.parseInt(raw, 10));
  const isCounting = written.every((number) => number === start);
  return isCounting ? written.map((first, index) => first + index) : written;
}
