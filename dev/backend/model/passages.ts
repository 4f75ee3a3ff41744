// How the scripted model finds and quotes the passages of a text that are about certain points, such as payment.

interface ReviewPoint {
  readonly name: string;
  readonly words: RegExp;
}

export const REVIEW_POINTS: readonly ReviewPoint[] = [
  { name: '付款', words: /^(?:(?!逾期|迟延|违约|未按).)*(?:付款|支付|付清|结算|价款|租金)/ },
  { name: '验收', words: /验收|检验/ },
  { name: '违约', words: /违约|逾期|赔偿/ },
  { name: '争议解决', words: /争议|仲裁|管辖|协商不成/ },
];
/** A short line may be a heading, such as 第三条 付款方式. The text below a heading ends at the next short line. */
const SHORT_LINE = /^[^，。；：|]{1,20}$/;
const HEADING =
  /^(?:第.{1,4}条|[（(]?[一二三四五六七八九十\d]+[）)、.．])|(?:方式|期限|条款|责任|标准|解决)$/;
const LONG_LINE_LENGTH = 150;
const MAX_QUOTE_LENGTH = 300;
const MAX_LINES_PER_HEADING = 3;
const MAX_QUOTES = 9;

/** Returns the points that the question names: articles such as 第三条, and points of a review. */
export function pointsNamedIn(task: string): readonly ReviewPoint[] {
  const articles = task.match(/第[一二三四五六七八九十百\d]{1,5}条/g) ?? [];
  return [
    ...articles.map((name) => ({ name, words: new RegExp(`^${name}`) })),
    ...REVIEW_POINTS.filter(({ name }) => task.includes(name.slice(0, 2))),
  ];
}

/** Returns a paragraph for each point. Returns nothing if the text says nothing about any of the points. */
export function passagesOn(points: readonly ReviewPoint[], lines: readonly string[]): string[] {
  const parts = lines
    .flatMap((line) => (line.length > LONG_LINE_LENGTH ? line.split(/(?<=[。；])/) : [line]))
    .map((line) => line.trim())
    // Leaves out lines that end with an empty field, such as 甲方（盖章）：
    .filter((line) => line !== '' && !line.endsWith('：'));
  const passages = points.map(({ name, words }) => ({ name, found: linesAbout(words, parts) }));
  if (passages.every(({ found }) => found.length === 0)) return [];
  return passages.map(({ name, found }) => `**${name}**：${found.map(quote).join('') || '没有找到。'}\n\n`);
}

function linesAbout(words: RegExp, parts: readonly string[]): readonly string[] {
  let linesLeft = 0;
  const linesBelowHeadings = parts.filter((part) => {
    if (!SHORT_LINE.test(part)) return linesLeft-- > 0;
    linesLeft = HEADING.test(part) && words.test(part) ? MAX_LINES_PER_HEADING : 0;
    return false;
  });
  return linesBelowHeadings.length > 0
    ? linesBelowHeadings.slice(0, MAX_QUOTES)
    : parts.filter((part) => words.test(part)).slice(0, MAX_LINES_PER_HEADING);
}

/** Quotes a text. If the text is too long, it is cut, and a note after the quotation says so. */
export function quote(text: string): string {
  const cut = text.slice(0, MAX_QUOTE_LENGTH);
  return `“${cut}”${cut === text ? '' : '（下略）'}`;
}
