// What the title of a source tells of it: whether it is a law, or a paper of the case itself. Papers stay in the case.

const CASE_PAPER_ENDINGS = [
  '合同',
  '协议',
  '条款',
  '章程',
  '制度',
  '手册',
  '守则',
  '须知',
  '规约',
  '备忘录',
  '计划',
  '遗嘱',
  '借条',
  '欠条',
  '判决',
  '裁定',
  '书',
  '状',
  '函',
  '单(?!行本)', // 民法典单行本
];
const LAW_TITLE_ENDINGS = ['法', '法典', '条例', '规定', '解释', '细则', '规则', '通则', '总则', '修正案'];
/** Whatever these have issued is law, whether it ends with 决定, 批复, 纪要 or 公约. */
const ISSUED_BY_LAWMAKER =
  /^(?:中华人民共和国)?(?:全国人民代表大会|全国人大|国务院|最高人民法院|最高人民检察院|全国法院|联合国)/;
const ORGANISATION = /公司|集团|银行|医院|学校|大学|中学|小学|厂|事务所|合作社/;
/** What laws call organisations by, and what may stand before that. */
const GENERIC_WORDS = [
  '上市 公众 国有 独资 股份 有限 责任 控股 参股 企业 地方 外资 外商 外国 非 子 再 性',
  '证券 基金 期货 保险 养老 信托 理财 担保 租赁 小额 贷款 货币 经纪 财务 商业 村镇 中国人民 人民币 电子',
  '金融 融资 投资 资产 消费 汽车 管理 设立 规范 加强 适用 审理',
  '公立 民办 普通 高等 职业 中 工 核电 律师 会计师 农民专业 农村 信用 和',
].flatMap((words) => words.split(' '));
const ONLY_GENERIC_WORDS = new RegExp(`^(?:${GENERIC_WORDS.join('|')})*$`);
const OPENING_BRACKETS = '（(【［[〔';
const CLOSING_BRACKETS = '）)】］]〕';

/** For use in patterns. */
export const CASE_PAPER_ENDING = `(?:${CASE_PAPER_ENDINGS.join('|')})`;

/** Laws on papers have one of these behind the paper's kind: 劳动合同法, 民法典合同编, 合同示范文本, 国税函〔2009〕98号. */
const NON_LAW_CHARACTER = '[^法编规条则解指示号]';
/** 送审稿, 签署版, 复印件, 副本, 模板, 已签字, 已盖章. */
const DRAFT_STATE = `${NON_LAW_CHARACTER}{0,4}(?:[稿版件本板终签订改]|签字|盖章)`;
/** Whatever begins with a sign or digit: v3, 2024修订版, -张三. */
const APPENDED_NOTE = `[-.\\s\\w]${NON_LAW_CHARACTER}{0,30}`;
/** Any file is a paper, also 公司法.pdf. */
const CASE_PAPER_TITLE = new RegExp(
  `(?:\\.[A-Za-z]\\w{1,7}\\s*|${CASE_PAPER_ENDING}(?:${DRAFT_STATE})?[一二三四五]?(?:${APPENDED_NOTE})?)$`,
);

export function isCasePaper(title: string): boolean {
  return CASE_PAPER_TITLE.test(removeBracketedParts(title));
}

export function isLawTitle(title: string): boolean {
  const isLaw =
    ISSUED_BY_LAWMAKER.test(title.trim()) || endsWithAny(removeBracketedParts(title), LAW_TITLE_ENDINGS);
  return isLaw && !hasOrganisationName(title);
}

/** Laws are about kinds of organisations (上市公司收购管理办法), a client's own rules about one with a name (远山公司奖惩办法). */
function hasOrganisationName(title: string): boolean {
  const [before = '', after] = title.split(ORGANISATION, 2);
  return after !== undefined && !ONLY_GENERIC_WORDS.test(before.replace(/^.*(?:关于|共和国|〈)/, ''));
}

function endsWithAny(name: string, endings: readonly string[]): boolean {
  const trimmedName = name.trimEnd();
  return endings.some((ending) => trimmedName.endsWith(ending));
}

function removeBracketedParts(name: string): string {
  let kept = '';
  let depth = 0;
  for (const character of name) {
    if (OPENING_BRACKETS.includes(character)) depth += 1;
    else if (CLOSING_BRACKETS.includes(character)) depth = Math.max(0, depth - 1);
    else if (depth === 0) kept += character;
  }
  return kept;
}
