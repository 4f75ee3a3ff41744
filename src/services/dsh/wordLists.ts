// Lists of words: one rule for those that a user types or pastes and those that a model gives.

/** Blanks part Chinese names and numbers, but belong to names such as "Li Na". The comma of 50,000元 parts nothing. */
const BETWEEN_WORDS =
  /[\t\r\n，、；;。]|(?<!\d),|,(?!\d{3}(?!\d))|(?<=[\p{Script=Han}\d]) | (?=\p{Script=Han}|[（(]?\d)|(?<=["”」]) ?(?=["“「])/u;
/** Whoever writes 北京 ABC 公司 or "ABC Co., Ltd." as one entry of a list has parted it from the others. */
const WITHIN_ENTRY = /[\t\r\n，、；;。]|(?<=\p{Script=Han})[, ]+(?=\p{Script=Han})/u;

const DIGIT = '[一二三四五六七八九]';
/** As lists are numbered. 三一 is none, and may be a firm's name. */
const NUMERAL = `(?:[\\d０-９]{1,2}|${DIGIT}?十${DIGIT}?|${DIGIT})`;
const NUMBER = new RegExp(`^${NUMERAL}$`);
/** Before a word: （2） 2） 2. ② and dashes. 1.5万元 and 58.com have none. */
const MARKS = new RegExp(`^(?:(?:[（(]?${NUMERAL}(?:[）)]|[.．](?!\\d|com))|\\p{No}|[-*•●·])\\s*)+`, 'u');
/** 甲方（盖章）：张三 stands so in the heading only. 张三：北京市朝阳区 tells two things, and stays whole. */
const LABELS =
  /^(?:[^：:]*(?:[告方人名称址]|单位)["”）)\d一二三四五六七八九]*(?:[（(][^（()）：:]*[)）]\d?)?[：:])+(?=[^\d)）]{2})/;
/** So does 张三（原告）. What else stands in brackets may be a name, too. */
const ROLE = /(?<=..)[（(][^（()）]*[告方人][\d一二三四五六七八九]?[)）]$/;
/** 远山公司（以下简称“甲方”） tells no other word. Before 等 it stays: alone, 等 would go from the whole text. */
const SHORT_NAME = /[（(](?:以下|[下简合统]称)[^（()）]*[)）](?![：:\p{L}])/gu;
/**
 * 原告：张三（电话：1） tells two words. 合同（编号：1） stays whole, or 合同 would go from the whole text. Surely a name is what
 * stands behind a colon, 远山公司, and whoever has another name or, unlike 甲方, an identity number.
 */
const BEFORE_SECOND =
  /(?=[（(][^（()）：:]+[：:])(?<=[：:][^：:]*|..公司)|(?<![告方人])(?=[（(](?:曾用名|原名|别名|身份|公民))/;
/** From 公司（负责人：张三） the first part goes as a label. This is the bracket that it leaves behind 张三. */
const CLOSING = /[)）]$(?<=[（(][^（()）：:]*[告方人名称址][：:]\D{2}.*.)/;
/** Around a word, but not inside. Some models put square brackets around the whole list. */
const QUOTED = ['"“”「」『』', "'‘’", '\\[\\]'].map(
  (signs) => new RegExp(`^[${signs}]?([^${signs}]*)[${signs}]?$`),
);

/** Each once. Joined by Chinese commas, they give the same words again. */
export function wordsOf(list: string | readonly string[]): string[] {
  const between = typeof list === 'string' ? BETWEEN_WORDS : WITHIN_ENTRY;
  const parts = [list]
    .flat()
    .flatMap((text) => withNamesJoined(text.replace(SHORT_NAME, '、')).split(between))
    .flatMap((part) => part.split(BEFORE_SECOND));
  const bare = parts.map((part) => bareWord(part.trim().replace(ROLE, '').replace(CLOSING, '')));
  const words = [...new Set(bare)].filter((word) => /[\p{L}\p{N}]/u.test(word));
  // Numbers that only count the others would go from every sum.
  const isNumbered = words.some((word) => /^(?:0?1|１|一)$/.test(word));
  return isNumbered ? words.filter((word) => !NUMBER.test(word)) : words;
}

/** 王　五 is one name, set as wide as one of three letters. */
const withNamesJoined = (text: string): string =>
  text
    .replace(/[^\S\t\r\n]+/g, ' ')
    .replace(/(?<![\p{L}\d])(\p{Script=Han}) (\p{Script=Han})(?![\p{L}\d])/gu, '$1$2');

/** Without marks and labels before it, and quotation marks around it. */
function bareWord(word: string): string {
  const bare = QUOTED.reduce(
    (text, quoted) => text.replace(quoted, '$1').trim(),
    word.trim().replace(MARKS, '').replace(LABELS, ''),
  );
  return bare === word ? word : bareWord(bare);
}
