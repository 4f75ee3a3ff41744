// Settings for the Markdown parser, used by the page and the document worker. In Chinese legal texts, many stars and
// underscores aren't Markdown: they belong to calculations, masked names or blanks to fill in.
import { Hooks, Lexer, type MarkedOptions, Tokenizer, type Tokens } from 'marked';

/** A star after one of these characters may be a multiplication sign: 本金*年利率*天数, （本金+利息）*3%. */
const FACTOR_END = String.raw`[\p{L}\p{N}%‰)）\]】]`;
const ENDS_WITH_FACTOR = new RegExp(`${FACTOR_END}$`, 'u');
const BRACKETED_SUM = `[(（][^()（）*]{0,80}[+×÷]`;
/**
 * Matches italic text without its closing star. In *注*（见下）, the second star closes the italics, so it isn't a
 * multiplication sign.
 */
const OPEN_ITALICS = String.raw`(?<!${FACTOR_END}|\*)\*[^\s*=][^*=]{0,80}`;
const MULTIPLICATION_STAR = String.raw`(?<=${FACTOR_END})(?:\*(?=[\p{L}\p{N}]|${BRACKETED_SUM})|(?<!${OPEN_ITALICS})\*(?=[(（]))`;
/** Matches common surnames that rarely end another word. Doesn't match in exceptions such as 主张, 每周, 外孙 and 小王. */
const COMMON_SURNAME = String.raw`(?:(?<![小老])(?:(?<![主扩紧夸外每上下本几多两一二三四五六七八九十\d])[张周孙]|[王李刘陈杨赵黄吴徐胡朱郭罗宋郑韩唐冯曹袁邓傅沈彭吕卢蒋蔡贾魏薛潘杜姜谭廖邹郝崔邱秦邵孟]))`;
/** Matches stars of a masked name, such as the star in 张*, or the first two of the last four in **甲诉张****. */
const MASKED_NAME_STARS = String.raw`(?<=${COMMON_SURNAME})(?:\*(?!\*)|(?<!\*{3}[^*]{1,80})\*(?=\*\*(?!\*))|\*\*(?=\*\*(?!\*)))`;
/**
 * Matches stars and underscores that are shown as written: in calculations, masked names, masked numbers such as
 * 138**5678 and 京A***88, and blanks to fill in.
 */
const LITERAL_CHARACTERS = new RegExp(
  String.raw`${MULTIPLICATION_STAR}|${MASKED_NAME_STARS}|(?<=\d)\*\*(?=\d)|(?<=[\dA-Za-z])\*{3,}(?=\d)|\*{4,}|_{2,}`,
  'gu',
);
/** Stars before one of these characters don't begin bold or italic text: 原告**，男. */
const STARS_BEFORE_PUNCTUATION = /^\*+[，。；：、？！,;:?!）)》〉”’】」\]]/;
/**
 * Matches the punctuation that is hidden from the parser: the character before ** or ~~. Doesn't match the ” in
 * **“*甲*”**: the parser needs it to see that the star before it closes the italics.
 */
const PUNCTUATION_BEFORE_MARKS = /(?<!(?<!\*)\*)[^\s*_~\p{L}\p{N}](?=\*\*|~~)/gu;
/**
 * The maximum length of bold or italic text. Without a limit, texts with many thousands of stars would take too long.
 */
const MAX_MARKED_LENGTH = 1000;
const LINE_BREAK_TAG = /^<br *\/?>(?: *\n)?/i;
const END_OF_URL = /[，。；：！？、（）《》〈〉【】「」“”‘’…]/;

const { gfm } = Lexer.rules.block;
/** The parser's pattern for paragraphs, without the part that ends a paragraph at a line of HTML. */
const PARAGRAPH = gfm.paragraph.source.replace(/\| \{0,3}\(\?:<.*?CDATA\\\[\)/, '');
/**
 * The parser's patterns for blocks, with two changes. Lines that look like HTML don't end a paragraph, and the text in
 * a list item is read at once. Without these changes, thousands of such lines would take many seconds.
 */
const BLOCK_RULES = {
  ...gfm,
  paragraph: new RegExp(PARAGRAPH),
  // The match ends before an indented line, because the parser removes the indentation of such lines. It also ends
  // before a last line that has only spaces.
  text: new RegExp(PARAGRAPH.replace('(?!', '(?! {4}| {0,3}\\t| +$|')),
};

export class TextTokenizer extends Tokenizer {
  override emStrong(source: string, masked: string, previous = '') {
    const position = masked.length - source.length;
    // A character that is hidden in `masked` doesn't begin bold or italic text.
    if (masked[position] !== source[0]) return;
    if (!source.startsWith('*')) return super.emStrong(source, masked, previous);
    if (STARS_BEFORE_PUNCTUATION.test(source) || (source[1] !== '*' && ENDS_WITH_FACTOR.test(previous)))
      return;
    // Include a few characters before the star, because the parser also checks them.
    const nearby = masked.slice(Math.max(0, position - 3), position + MAX_MARKED_LENGTH);
    // Chinese has no space before bold text. If `previous` is empty, the parser accepts bold text without a space, even
    // if it begins with a quotation mark.
    return super.emStrong(source.slice(0, MAX_MARKED_LENGTH), nearby, previous === '*' ? previous : '');
  }

  /** Only double tildes strike out text. A single tilde means "to", as in 3~5万元. */
  override del(source: string, masked: string) {
    return source.startsWith('~~') ? super.del(source, masked) : undefined;
  }

  /** If the text of a link looks like the number of a source, shows the link as plain text: it could lead anywhere. */
  override link(source: string) {
    const token = super.link(source);
    if (token?.type !== 'link' || !isLikeSourceNumber(token.text)) return token;
    const asWritten: Tokens.Generic = { type: 'text', raw: token.raw, text: token.raw };
    return asWritten as Tokens.Link;
  }

  /** Shows HTML tags as written: <YYYY>年 is a blank to fill in. Only <br> works, because tables need it. */
  override tag(source: string) {
    const [lineBreak] = LINE_BREAK_TAG.exec(source) ?? [];
    if (lineBreak) return { type: 'br', raw: lineBreak } as Tokens.Generic as Tokens.Tag;
    const [raw] = this.rules.inline.tag.exec(source) ?? [];
    return raw ? ({ type: 'escape', raw, text: raw } as Tokens.Generic as Tokens.Tag) : undefined;
  }

  /** Finds no blocks of HTML, so that lines of HTML are read as normal text. */
  override html(): undefined {
    // Replace the parser's rules here: they are reset for each text, and the parser calls this method before it looks
    // for a paragraph.
    this.rules.block = BLOCK_RULES;
  }

  /** Ignores link definitions such as "[1]: https://…". They would turn the numbers of sources into other links. */
  override def(): undefined {}

  /** Ends a URL at the first Chinese punctuation mark, because Chinese has no space after a URL. */
  override url(source: string) {
    const token = super.url(source);
    const end = token ? token.raw.search(END_OF_URL) : -1;
    return end === -1 ? token : super.url(source.slice(0, end));
  }
}

/** Returns true for 3, [3], ³ and 【3】, even if their characters are written as codes: &#91;3&#93; is shown as [3]. */
function isLikeSourceNumber(words: string): boolean {
  const text = words.normalize('NFKC');
  return /[\d&]/.test(text) && /^\d{0,3}$/.test(text.replace(/&#?\w+;|[^\p{L}\p{N}]/gu, ''));
}

const replaceWithX = (text: string) => 'x'.repeat(text.length);

/** Surnames that are also the last character of many other words. Stars after them may begin bold text: 提高**违约金**. */
const RARER_SURNAME =
  '[高马林何梁谢许曾肖萧田董余叶程苏丁卢姚钟陆范汪石韦夏熊侯尹闫段雷龙黎史陶贺毛顾龚覃武钱戴严莫孔汤康乔赖任常易金文白江万]';
/**
 * Matches two stars. Its groups contain the surname before the stars, if there is one. In 李杨**, the 杨 doesn't count as
 * a surname: 李杨 is a full name.
 */
const TWO_STARS = new RegExp(
  String.raw`(?<!\*)(?:(?<=(?<!${COMMON_SURNAME})(?<surname>${COMMON_SURNAME}))|(?<=(?<rarer>${RARER_SURNAME}))|)\*\*(?!\*)`,
  'gu',
);
/**
 * Finds bold text. Each letter of the string stands for one `**`: S after a common surname, R after a rarer one, W
 * elsewhere. In **陈**律师 (WS), the second `**` ends the bold text. In **张**与李**的合同**有效 (WSSW), it doesn't, because the
 * last `**` would then be left over: 张** and 李** are masked names. The limit of 99 keeps this fast.
 */
const BOLD_STAR_KINDS = /WS(?!(?:S|[RW]{2}){0,99}[RW]$)|[RW]S*[RW]/g;

/**
 * Hides the stars of masked names such as 张**. Two stars after a common surname belong to the name, unless bold text
 * ends there.
 */
function hideMaskedNameStars(sentence: string): string {
  const starKinds = Array.from(sentence.matchAll(TWO_STARS), ({ groups }) => {
    if (groups?.surname) return 'S';
    return groups?.rarer ? 'R' : 'W';
  });
  const finalStarKinds = starKinds
    .join('')
    .replace(BOLD_STAR_KINDS, (words) => (words === 'WS' ? 'WW' : words));
  let next = 0;
  return sentence.replace(TWO_STARS, (stars) =>
    finalStarKinds[next++] === 'S' ? replaceWithX(stars) : stars,
  );
}

class TextHooks extends Hooks {
  /**
   * Hides characters that would mislead the parser when it looks for bold and italic text. This includes punctuation
   * before a closing mark, because Chinese has no space after the mark: **原告：**张三.
   */
  override emStrongMask(masked: string): string {
    return (
      masked
        .replace(LITERAL_CHARACTERS, replaceWithX)
        // Each sentence is read separately, because a masked name doesn't affect the stars in the next sentence.
        .replace(/[^。\n]+/g, hideMaskedNameStars)
        .replace(PUNCTUATION_BEFORE_MARKS, replaceWithX)
    );
  }
}

/** Returns the options for the parser that contain the settings above. */
export const textReading = () =>
  ({ gfm: true, tokenizer: new TextTokenizer(), hooks: new TextHooks() }) satisfies MarkedOptions;

/**
 * Returns the numbers of the list items as they are written, for example years. If all items have the number 1, counts
 * them instead.
 */
export function numbersIn({ items }: Tokens.List): readonly number[] {
  const writtenNumbers = items.map(({ raw }) => Number.parseInt(raw, 10));
  return writtenNumbers.every((number) => number === 1)
    ? writtenNumbers.map((_, index) => index + 1)
    : writtenNumbers;
}
