// Recognizes by its title whether a document is a law or belongs to a case, such as a contract. Titles of case
// documents must not be sent to a search.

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
  '单(?!行本)', // but not 民法典单行本, an edition of a law
];
const LAW_TITLE_ENDINGS = ['法', '法典', '条例', '规定', '解释', '细则', '规则', '通则', '总则', '修正案'];
/** The title of a law that begins with one of these institutions may have any ending, such as 决定 or 批复. */
const ISSUED_BY_LAWMAKER =
  /^(?:中华人民共和国)?(?:全国人民代表大会|全国人大|国务院|最高人民法院|最高人民检察院|全国法院|联合国)/;
const ORGANISATION = /公司|集团|银行|医院|学校|大学|中学|小学|厂|事务所|合作社/;
/**
 * Words that may stand before 公司, 银行 and so on in the title of a law, such as 上市 or 商业. Any other word there is taken
 * for the name of one organisation.
 */
const GENERIC_WORDS = [
  '上市 公众 国有 独资 股份 有限 责任 控股 参股 企业 地方 外资 外商 外国 非 子 再 性',
  '证券 基金 期货 保险 养老 信托 理财 担保 租赁 小额 贷款 货币 经纪 财务 商业 村镇 中国人民 人民币 电子',
  '金融 融资 投资 资产 消费 汽车 管理 设立 规范 加强 适用 审理',
  '公立 民办 普通 高等 职业 中 工 核电 律师 会计师 农民专业 农村 信用 和',
].flatMap((words) => words.split(' '));
const ONLY_GENERIC_WORDS = new RegExp(`^(?:${GENERIC_WORDS.join('|')})*$`);
const OPENING_BRACKETS = '（(【［[〔';
const CLOSING_BRACKETS = '）)】］]〕';

export const CASE_PAPER_ENDING = `(?:${CASE_PAPER_ENDINGS.join('|')})`;

/** Excludes characters that follow 合同 or 函 in official titles: 劳动合同法, 民法典合同编, 合同示范文本, 国税函〔2009〕98号. */
const NON_LAW_CHARACTER = '[^法编规条则解指示号]';
/** The state of a document at the end of its title: 送审稿, 签署版, 复印件, 副本, 模板, 已签字, 已盖章. */
const DRAFT_STATE = `${NON_LAW_CHARACTER}{0,4}(?:[稿版件本板终签订改]|签字|盖章)`;
/** Text added to the end of a title: v3, 2024修订版, -张三. */
const APPENDED_NOTE = `[-.\\s\\w]${NON_LAW_CHARACTER}{0,30}`;
/** A title with a file extension counts as a case document, even 公司法.pdf. */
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

/**
 * True if the title names one organisation, as a client's own rules do: 远山公司奖惩办法. Titles of laws usually name only a
 * kind of organisation: 上市公司收购管理办法.
 */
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
