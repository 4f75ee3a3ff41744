// The professional capabilities, such as the review of contracts: their names, their risk, and the words by which a
// prompt asks for them.
import { compileKeywordRules, GAP_IN_LINE } from './keywordRules.ts';

/** "high" is for formal legal analysis and drafting, "low" for everything else, such as searches. */
export type DshCapabilityRisk = 'high' | 'low';

/**
 * One row of the capability table. createCapability builds and freezes it when the module loads,
 * and the lookup functions at the end hand out only its name and risk.
 */
export interface DshCapabilityRule {
  /**
   * Must be unique: capabilityOf returns the first row with an id, so a later duplicate would
   * never be looked up.
   */
  readonly capabilityId: string;
  /** The name that users see. */
  readonly name: string;
  readonly risk: DshCapabilityRisk;
  /**
   * createCapability gives each row the same value.
   */
  readonly version: string;
  /**
   * A finished sentence for display, not a number: "0-20" becomes "0-20 积分（…）".
   */
  readonly estimatedPoints: string;
  /** What the capability does, in a few words. */
  readonly trigger: string;
  /**
   * Alternatives: one match is enough. Because they aren't anchored, the words may stand anywhere
   * in the prompt.
   */
  readonly patterns: readonly RegExp[];
}

/**
 * Compiles the keyword rules once, so a rule that yields invalid regular expression syntax throws
 * while the module loads, not when a prompt arrives. For example, "合同 ≤8 审核/审查" becomes
 * (?:合同).{0,8}(?:审核|审查). With GAP_IN_LINE a gap may cross a full stop but not a line break.
 */
function createCapability(
  capabilityId: string,
  name: string,
  risk: DshCapabilityRisk,
  points: string,
  trigger: string,
  keywordRules: readonly string[],
): DshCapabilityRule {
  // Object.freeze is shallow. The patterns array stays fixed as well because compileKeywordRules
  // freezes it itself.
  return Object.freeze({
    capabilityId,
    name,
    risk,
    version: '1.0.0',
    estimatedPoints: `${points} 积分（按实际资产引用与模型用量结算）`,
    trigger,
    patterns: compileKeywordRules(keywordRules, GAP_IN_LINE),
  });
}

/**
 * Rows may overlap, and a prompt can match several: 查一下民法典和类案 matches both the law and the case
 * search. The order shows in DSH_CAPABILITY_IDS and in filtered results. The patterns of
 * legal.law.search and legal.case.search are also part of DSH_AGENT_LEGAL_INTENT_PATTERNS, so a
 * new keyword there also changes which prompts count as legal questions.
 */
export const DSH_CAPABILITY_RULES: readonly DshCapabilityRule[] = Object.freeze([
  createCapability('legal.contract.review', '合同审核', 'high', '0-20', '审查合同出意见', [
    '合同 ≤8 审核/审查/把关/体检/风险/隐患/漏洞/条款分析',
    '审核/审查/把关/分析 ≤8 合同',
  ]),
  createCapability('legal.element.indictment', '要素式起诉状', 'high', '0-15', '起草起诉状', [
    '起诉状',
    '要素式',
  ]),
  createCapability('legal.document.write', '文书代笔', 'high', '0-20', '起草律师函等正式文书', [
    '文书 ≤4 代笔/代写/起草/撰写/写作',
    '代写/起草/撰写/草拟 ≤6 [法律] 文书',
    '律师函/答辩状/法律意见书/代理词 ≤6 怎么写/帮我写/起草/代写/草拟',
    '写/起草/代写/草拟 ≤4 律师函/答辩状/法律意见书/代理词/合同',
    '写/出/拟/起草/代写 ≤10 [催款/催收/法律] 文书',
    '催款文书/催款函/催收函',
  ]),
  createCapability('legal.case.prediction', '案件预测', 'high', '0-15', '预测案件胜诉率', [
    '案件预测',
    '胜诉/败诉/赢面/胜算 ≤6 率/可能/概率/把握/大不大/如何/评估',
    '案件/官司/诉讼/这个案子/本案 ≤8 预测/走向/前景/胜算/结果会',
  ]),
  createCapability('legal.case.retrospective', '案件复盘', 'high', '0-10', '复盘已结案件', [
    '案 [件] 复盘',
    '复盘/回顾/总结 ≤8 案件/官司/诉讼/案子/庭审',
    '案件/官司/诉讼/案子/庭审 ≤8 复盘/回顾',
  ]),
  createCapability('legal.evidence.organization', '证据梳理', 'high', '0-20', '整理证据清单', [
    '证据 ≤6 梳理/整理/编排/组织/清单/链',
    '梳理/整理 ≤6 证据',
  ]),
  createCapability('legal.lawsuit.due-diligence', '涉诉尽调', 'high', '0-10', '排查涉诉风险', [
    '涉诉 ≤6 尽调/查询/排查/核查/检索/情况/记录',
    '尽调/尽职调查/背调 ≤8 涉诉/诉讼/纠纷/风险',
    '诉讼/涉诉/官司 ≤4 风 [险] 排查',
  ]),
  createCapability('legal.document.read', '文档阅读', 'low', '0-10', '解读文档要点', [
    '文档阅读',
    '文档/文件/材料/PDF/pdf/这份合同 ≤8 要点/摘要/总结/解读/阅读/读一读/讲讲/说的是什么',
    '读/总结/摘要 ≤4 [这份/那个/这个] 文档/文件/材料',
  ]),
  createCapability('legal.law.search', 'AI查法律', 'low', '0-5', '查法条出系统检索报告', [
    '查/搜/检索/找/查一下 ≤4 法律/法条/法规/条文',
    '法律/法条/法规/条文 ≤6 是什么/怎么规定/有哪些/规定是什么',
    '民法典/刑法/民事诉讼法/刑事诉讼法/行政诉讼法/劳动法/劳动合同法/公司法/行政法',
  ]),
  createCapability('legal.case.search', 'AI查案例', 'low', '0-5', '检索类案判例', [
    '查/搜/检索/找/查一下 ≤4 案例/判例/类案/裁判文书/判决',
    '类案/案例 ≤6 检索/搜索/有哪些',
    '类似 ≤4 案件/案子/判例/判决',
  ]),
  createCapability('legal.file.desensitization', '文件脱敏', 'low', '0-10', '文件去标识匿名化', [
    '脱敏',
    '文件/文档/材料 ≤6 去标识/匿名化/去隐私',
  ]),
  createCapability('legal.general.qa', '通用问答', 'low', '0-5', '兜底专业咨询', []),
]);

/** No prompt matches this capability, because it has no patterns. */
export const DSH_GENERAL_QA_CAPABILITY_ID = 'legal.general.qa';

/**
 * Derived from the table, so a new row appears here by itself, and legal.general.qa is included
 * although it has no patterns.
 */
export const DSH_CAPABILITY_IDS: readonly string[] = Object.freeze(
  DSH_CAPABILITY_RULES.map((rule) => rule.capabilityId),
);

/**
 * Kept by hand: a new row in the table isn't added here, and the type string[] lets a misspelt id
 * compile. Of the ids in the table, legal.case.search and legal.general.qa are absent.
 */
export const DSH_LOCAL_TOOL_CAPABILITY_IDS: readonly string[] = Object.freeze([
  'legal.document.read',
  'legal.document.write',
  'legal.contract.review',
  'legal.case.retrospective',
  'legal.case.prediction',
  'legal.evidence.organization',
  'legal.element.indictment',
  'legal.file.desensitization',
  'legal.law.search',
  'legal.lawsuit.due-diligence',
]);

/** The capability that each quick action of the page starts. */
export const DSH_QUICK_ACTION_CAPABILITY_MAP: Readonly<Record<string, string>> = Object.freeze({
  'contract-review': 'legal.contract.review',
  'result-predict': 'legal.case.prediction',
  'judicial-monitor': 'legal.case.retrospective',
  'evidence-organize': 'legal.evidence.organization',
  'element-complaint': 'legal.element.indictment',
  'lawsuit-query': 'legal.lawsuit.due-diligence',
  'document-read': 'legal.document.read',
  'document-agent': 'legal.document.write',
  desensitize: 'legal.file.desensitization',
  'ai-law-search': 'legal.law.search',
  'ai-case-search': 'legal.case.search',
});

/**
 * Accepts unknown, so callers can pass unchecked input: strict equality makes null, numbers and
 * other types simply find nothing. Searching the array instead of indexing an object also keeps
 * inherited names such as "constructor" from matching.
 */
function capabilityOf(capabilityId: unknown): DshCapabilityRule | undefined {
  return DSH_CAPABILITY_RULES.find((rule) => rule.capabilityId === capabilityId);
}

/** Returns the name that users see, or an empty string if the id is unknown. */
export function dshCapabilityNameOf(capabilityId: unknown): string {
  return capabilityOf(capabilityId)?.name ?? '';
}

/**
 * Returns null for an unknown id, so that callers can tell it apart from a known capability with
 * low risk.
 */
export function dshCapabilityRiskOf(capabilityId: unknown): DshCapabilityRisk | null {
  return capabilityOf(capabilityId)?.risk ?? null;
}
