// What the title of a source tells of it: whether it is a law, or a paper of the case itself. Papers stay in the case.

const CASE_PAPERS = [
  '合同',
  '协议',
  '条款',
  '章程',
  '制度',
  '手册',
  '规约',
  '备忘录',
  '计划',
  '遗嘱',
  '借条',
  '欠条',
  '书',
  '状',
  '函',
  '单',
];
const LAWS = ['法', '法典', '条例', '规定', '解释', '细则', '规则', '通则', '总则', '修正案'];
const OPENING_BRACKETS = '（(【［[〔';
const CLOSING_BRACKETS = '）)】］]〕';

/** For use in patterns. */
export const CASE_PAPER = `(?:${CASE_PAPERS.join('|')})`;

export function isCasePaper(title: string): boolean {
  const name = withoutBracketed(title)
    .trimEnd()
    .replace(/\.[0-9A-Za-z]{1,5}$/, '');
  return endsWithOneOf(name, CASE_PAPERS);
}

export function isLawTitle(title: string): boolean {
  return endsWithOneOf(withoutBracketed(title), LAWS);
}

function endsWithOneOf(name: string, endings: readonly string[]): boolean {
  const end = name.trimEnd();
  return endings.some((ending) => end.endsWith(ending));
}

function withoutBracketed(name: string): string {
  let kept = '';
  let depth = 0;
  for (const character of name) {
    if (OPENING_BRACKETS.includes(character)) depth += 1;
    else if (CLOSING_BRACKETS.includes(character)) depth = Math.max(0, depth - 1);
    else if (depth === 0) kept += character;
  }
  return kept;
}
