// What the scripted model quotes of a contract: what that says on the points which every review asks about. Each line is
// quoted by itself, as it stands there.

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
/** Such as 第三条 付款方式: what that says stands in the lines after it, up to the next short one. */
const SHORT_LINE = /^[^，。；：|]{1,20}$/;
const HEADING =
  /^(?:第.{1,4}条|[（(]?[一二三四五六七八九十\d]+[）)、.．])|(?:方式|期限|条款|责任|标准|解决)$/;
const LONG_LINE_LENGTH = 150;
const MAX_QUOTE_LENGTH = 300;
/** Below each heading. */
const MAX_LINES_PER_HEADING = 3;
const MAX_QUOTES = 9;

/** An article by its number as well. */
export function pointsNamedIn(task: string): readonly ReviewPoint[] {
  const articles = task.match(/第[一二三四五六七八九十百\d]{1,5}条/g) ?? [];
  return [
    ...articles.map((name) => ({ name, words: new RegExp(`^${name}`) })),
    ...REVIEW_POINTS.filter(({ name }) => task.includes(name.slice(0, 2))),
  ];
}

/** A paragraph for each point; none at all where the text says nothing on any. */
export function passagesOn(points: readonly ReviewPoint[], lines: readonly string[]): string[] {
  const parts = lines
    .flatMap((line) => (line.length > LONG_LINE_LENGTH ? line.split(/(?<=[。；])/) : [line]))
    .map((line) => line.trim())
    // Nothing stands behind 甲方（盖章）： yet.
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

/** That a long text is cut is said outside the quotation. */
export function quote(text: string): string {
  const cut = text.slice(0, MAX_QUOTE_LENGTH);
  return `“${cut}”${cut === text ? '' : '（下略）'}`;
}
