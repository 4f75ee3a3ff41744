// What the marks of Markdown mean in Chinese texts with sums in them, for all who read it: the page and the worker.
import { Hooks, Lexer, type MarkedOptions, Tokenizer, type Tokens } from 'marked';

/** Behind these a single star multiplies: 本金*年利率*天数, 本金*（1+利率）. */
const FACTOR_END = String.raw`[\p{L}\p{N}%‰)）\]】]`;
const ENDS_WITH_FACTOR = new RegExp(`${FACTOR_END}$`, 'u');
const BRACKETED_SUM = `[(（][^()（）*]{0,80}[+×÷]`;
/** Slanted words up to their last star, which multiplies no bracket unless that holds a sum: *注*（见下）. */
const OPEN_ITALICS = String.raw`(?<!${FACTOR_END}|\*)\*[^\s*=][^*=]{0,80}`;
const MULTIPLICATION_STAR = String.raw`(?<=${FACTOR_END})(?:\*(?=[\p{L}\p{N}]|${BRACKETED_SUM})|(?<!${OPEN_ITALICS})\*(?=[(（]))`;
/** Common ones that hardly end another word, but for 主张, 三张借条, 每周, 外孙 and **小王**. */
const COMMON_SURNAME = String.raw`(?:(?<![小老])(?:(?<![主扩紧夸外每上下本几多两一二三四五六七八九十\d])[张周孙]|[王李刘陈杨赵黄吴徐胡朱郭罗宋郑韩唐冯曹袁邓傅沈彭吕卢蒋蔡贾魏薛潘杜姜谭廖邹郝崔邱秦邵孟]))`;
/** The rest of a masked name where nothing else can be meant, 张*, also before the end of bold words: **甲诉张****. */
const MASKED_NAME_STARS = String.raw`(?<=${COMMON_SURNAME})(?:\*(?!\*)|(?<!\*{3}[^*]{1,80})\*(?=\*\*(?!\*))|\*\*(?=\*\*(?!\*)))`;
/** These stars, those of sums and of masked numbers such as 138**5678 and 京A***88, and blanks to fill in. */
const LITERAL_CHARACTERS = new RegExp(
  String.raw`${MULTIPLICATION_STAR}|${MASKED_NAME_STARS}|(?<=\d)\*\*(?=\d)|(?<=[\dA-Za-z])\*{3,}(?=\d)|\*{4,}|_{3,}`,
  'gu',
);
/** No marked words begin with these: 原告**，男. */
const STARS_BEFORE_PUNCTUATION = /^\*+[，。；：、？！,;:?!）)》〉”’】」\]]/;
/** But not the ” of **“*甲*”**, without which the single star would open anew. */
const PUNCTUATION_BEFORE_MARKS = /(?<!(?<!\*)\*)[^\s*_~\p{L}\p{N}](?=\*\*|~~)/gu;
/** Letters. Without a limit each of thousands of stars that mark nothing would be compared with all others. */
const MAX_MARKED_LENGTH = 1000;
const LINE_BREAK_TAG = /^<br *\/?>(?: *\n)?/i;
const END_OF_URL = /[，。；：！？、（）《》〈〉【】「」“”‘’…]/;

const { gfm } = Lexer.rules.block;
/** Without what lets lines of HTML end it. */
const PARAGRAPH = gfm.paragraph.source.replace(/\| \{0,3}\(\?:<.*?CDATA\\\[\)/, '');
/**
 * Lines that look like HTML don't end a paragraph, and the words of a list's item are read as one, too. Otherwise
 * thousands of lines would be joined one by one, which takes many seconds.
 */
const BLOCK_RULES = {
  ...gfm,
  paragraph: new RegExp(PARAGRAPH),
  // But for indented lines, which lose their indentation, and a last blank one.
  text: new RegExp(PARAGRAPH.replace('(?!', '(?! {4}| {0,3}\\t| +$|')),
};

export class TextTokenizer extends Tokenizer {
  override emStrong(source: string, masked: string, previous = '') {
    const position = masked.length - source.length;
    // `TextHooks` has hidden what marks nothing.
    if (masked[position] !== source[0]) return;
    if (!source.startsWith('*')) return super.emStrong(source, masked, previous);
    if (STARS_BEFORE_PUNCTUATION.test(source) || (source[1] !== '*' && ENDS_WITH_FACTOR.test(previous)))
      return;
    // What stands right before the mark counts, too.
    const nearby = masked.slice(Math.max(0, position - 3), position + MAX_MARKED_LENGTH);
    // Chinese has no blank before bold words, not even where they begin with a quotation mark.
    return super.emStrong(source.slice(0, MAX_MARKED_LENGTH), nearby, previous === '*' ? previous : '');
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

  /** What looks like HTML stays as written: it may be a blank to fill in, <YYYY>年. Only <br> is meant, in tables above all. */
  override tag(source: string) {
    const [lineBreak] = LINE_BREAK_TAG.exec(source) ?? [];
    if (lineBreak) return { type: 'br', raw: lineBreak } as Tokens.Generic as Tokens.Tag;
    const [raw] = this.rules.inline.tag.exec(source) ?? [];
    return raw ? ({ type: 'escape', raw, text: raw } as Tokens.Generic as Tokens.Tag) : undefined;
  }

  /** Nor does it take whole lines out of the text. */
  override html(): undefined {
    // The rules are there only once a text is read, and this is asked before each paragraph.
    this.rules.block = BLOCK_RULES;
  }

  /** "[1]" is the number of a source, whatever the text says it leads to. */
  override def(): undefined {}

  /** Chinese has no space after an address. */
  override url(source: string) {
    const token = super.url(source);
    const end = token ? token.raw.search(END_OF_URL) : -1;
    return end === -1 ? token : super.url(source.slice(0, end));
  }
}

/** Signs may also be written by their names or numbers: &#91;3&#93;. */
function isLikeSourceNumber(words: string): boolean {
  const text = words.normalize('NFKC');
  return /[\d&]/.test(text) && /^\d{0,3}$/.test(text.replace(/&#?\w+;|[^\p{L}\p{N}]/gu, ''));
}

const hideMarks = (text: string) => 'x'.repeat(text.length);

/** Many other words end in these, so stars behind them may begin bold words, 提高**违约金**, but none up to a surname. */
const RARER_SURNAME =
  '[高马林何梁谢许曾肖萧田董余叶程苏丁卢姚钟陆范汪石韦夏熊侯尹闫段雷龙黎史陶贺毛顾龚覃武钱戴严莫孔汤康乔赖任常易金文白江万]';
/** A surname behind another one is a whole name: 李杨**应当**付款. */
const TWO_STARS = new RegExp(
  String.raw`(?<!\*)(?:(?<=(?<!${COMMON_SURNAME})(?<surname>${COMMON_SURNAME}))|(?<=(?<rarer>${RARER_SURNAME}))|)\*\*(?!\*)`,
  'gu',
);
/**
 * A letter for each two stars: S behind a surname, R behind a rarer one, W behind other words. Bold words end at the
 * first S, **王师傅**, unless the last mark would then be left alone: **张**与李**的合同**有效. The limit keeps this fast.
 */
const BOLD_SPAN_KINDS = /WS(?!(?:S|[RW]{2}){0,99}[RW]$)|[RW]S*[RW]/g;

/** Two stars behind a surname belong to a masked name, 张**, unless bold words end there. */
function hideMaskedNameStars(sentence: string): string {
  const kinds = Array.from(sentence.matchAll(TWO_STARS), ({ groups }) => {
    if (groups?.surname) return 'S';
    return groups?.rarer ? 'R' : 'W';
  });
  const resolvedKinds = kinds.join('').replace(BOLD_SPAN_KINDS, (words) => (words === 'WS' ? 'WW' : words));
  let next = 0;
  return sentence.replace(TWO_STARS, (stars) => (resolvedKinds[next++] === 'S' ? hideMarks(stars) : stars));
}

class TextHooks extends Hooks {
  /** Where bold and slanted words may begin and end. Chinese has no blank behind them either: **原告：**张三. */
  override emStrongMask(masked: string): string {
    return (
      masked
        .replace(LITERAL_CHARACTERS, hideMarks)
        // Sentence by sentence: a masked name in one says nothing about the stars in the next.
        .replace(/[^。\n]+/g, hideMaskedNameStars)
        .replace(PUNCTUATION_BEFORE_MARKS, hideMarks)
    );
  }
}

export const textReading = () =>
  ({ gfm: true, tokenizer: new TextTokenizer(), hooks: new TextHooks() }) satisfies MarkedOptions;

/** Each clause keeps the number that is written, which may be a year. Only where it is 1. 1. 1. the list counts. */
export function numbersIn({ items }: Tokens.List): readonly number[] {
  const written = items.map(({ raw }) => Number.parseInt(raw, 10));
  return written.every((number) => number === 1) ? written.map((_, index) => index + 1) : written;
}
