// What the marks of Markdown mean in Chinese texts with sums in them, for all who read it: the page and the worker.
import { Hooks, type MarkedOptions, Tokenizer, type Tokens } from 'marked';

/** Behind these a single star multiplies: 本金*年利率*天数. */
const FACTOR_END = String.raw`[\p{L}\p{N}%‰)）\]】]`;
const BEHIND_FACTOR = new RegExp(`${FACTOR_END}$`, 'u');
const TIMES = new RegExp(String.raw`(?<=${FACTOR_END})\*(?=[\p{L}\p{N}])`, 'gu');
/** But not the ” of **“*甲*”**, without which the single star would open anew. */
const PUNCTUATION_BEFORE_END = /(?<!(?<!\*)\*)[^\s*_~\p{L}\p{N}](?=\*\*|~~)/gu;
const END_OF_ADDRESS = /[，。；：！？、（）《》〈〉【】「」“”‘’…]/;

export class TextTokenizer extends Tokenizer {
  override emStrong(source: string, masked: string, previous = '') {
    if (!source.startsWith('*')) return super.emStrong(source, masked, previous);
    if (source[1] !== '*' && BEHIND_FACTOR.test(previous)) return;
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

class TextHooks extends Hooks {
  /** Where bold and slanted words may end. Chinese has no blank behind them either: **原告：**张三. */
  override emStrongMask(masked: string): string {
    return masked.replace(TIMES, 'x').replace(PUNCTUATION_BEFORE_END, (sign) => 'x'.repeat(sign.length));
  }
}

export const textReading = () =>
  ({ gfm: true, tokenizer: new TextTokenizer(), hooks: new TextHooks() }) satisfies MarkedOptions;
