// Patterns that show what a prompt asks for: legal help, files of the workspace, or recent information from the web.
import { DSH_CAPABILITY_RULES } from './capabilities.ts';
import { compileKeywordRules, GAP_IN_LINE, GAP_IN_SENTENCE } from './keywordRules.ts';

/** Words that show that a question is about the law. Each line groups related words. */
export const DSH_LEGAL_DOMAIN_PATTERNS = compileKeywordRules(
  [
    '法律/法条/法规/法典/法案/法庭/司法解释/司法鉴定',
    '判决/裁定/裁判文书/诉讼/仲裁/官司/起诉/上诉/再审/立案/管辖/答辩/反诉/申诉/开庭/庭审',
    '原告/被告/法院/检察院/律师/当事人',
    '刑事/量刑/罪名/判刑/缓刑/拘留/逮捕/取保候审/犯罪/违法',
    '民事/侵权/违约/赔偿/合同/条款/债权/债务/担保/抵押/质押',
    '行政 处罚/诉讼/复议/机关/拘留',
    '劳动 争议/仲裁/关系 | 工伤',
    '婚姻/离婚/抚养/赡养/继承',
    '交通肇事 | 交通事故 责任/赔偿/认定',
    '知识产权/专利/商标/著作权/版权/公司法/股东/股权',
    '证据 | 时效 !性',
    '强制/申请/拒不/恢复/终止 执行 | 执行 异议/程序/案件/法官',
    '租赁 | 物业 费/纠纷',
    '维权/借条/欠条',
  ],
  GAP_IN_LINE,
);

/** The user asks what files the workspace holds. */
export const DSH_WORKSPACE_LIST_INTENT_PATTERNS = compileKeywordRules(
  [
    '工作空间/工作区/空间里/空间中/文件夹 ≤16 有什么/有哪些/哪些/几个/多少个/多少份/列举/列出/看看 ≤10 文件/文档/资料/材料',
    '列出/列举/展示/看看 ≤8 工作空间/工作区/文件夹 ≤8 文件/文档/资料/清单/列表',
    '文件/文档 清单/列表/目录',
    '工作空间/工作区 ≤10 文件/文档 ≤8 情况/概况/都有什么',
  ],
  GAP_IN_SENTENCE,
);

/** The user asks to read or analyse a file. */
export const DSH_WORKSPACE_READ_INTENT_PATTERNS = compileKeywordRules(
  [
    '读取/读一下/读读/打开/查看/看一下/帮我看看 ≤16 [那份/那个/这个/这份/一下/工作空间里的] ≤20 文件/文档/合同/协议/判决书/起诉状/答辩状/证据/材料/卷宗',
    '合同/协议/判决书/起诉状/文件/文档/材料 ≤6 内容/写的是什么/说的是什么/讲了什么/要点/重点',
    '总结/摘要/归纳/分析/解读/提炼 ≤8 [一下] ≤6 [这份/那个/这个/工作空间里的] ≤10 合同/文件/文档/材料/判决书',
    '在工作空间 ≤12 找/搜索/检索 ≤16 文件/文档/合同',
  ],
  GAP_IN_SENTENCE,
);

/** The user asks for a text that is based on files of the workspace. */
export const DSH_WORKSPACE_SYNTHESIS_INTENT_PATTERNS = compileKeywordRules(
  [
    '结合/基于/根据/参考/利用/依据 ≤14 工作空间/工作区/空间里/空间中/文件夹/本地 ≤12 [的] ≤10 文件/文档/资料/材料/内容',
    '工作空间/工作区/空间里/空间中 ≤14 文件/文档/资料/材料 ≤18 写/总结/对比/分析/生成/整理/提纲/报告/要点/清单',
    '用/使用 ≤8 工作空间/工作区/空间里 ≤14 文件/文档/资料/材料 ≤20 写/做/生成/整理/输出',
  ],
  GAP_IN_SENTENCE,
);

/** The user asks for recent or online information. */
export const DSH_WEB_SEARCH_INTENT_PATTERNS = compileKeywordRules(
  [
    '最近/最新/今日/近期/今年/目前现在/当前 ≤16 动态/进展/新闻/政策/消息/变化/更新/立法/法规/规定',
    '上网/联网/在线 ≤6 查/搜/检索/搜索/了解',
    '查一下/搜一下/搜索/检索一下 ≤20 最新/最近/动态/进展/新闻',
  ],
  GAP_IN_SENTENCE,
);

/** The user asks a legal question. Contains the patterns of the capabilities that search for laws and cases. */
export const DSH_AGENT_LEGAL_INTENT_PATTERNS: readonly RegExp[] = Object.freeze([
  ...DSH_CAPABILITY_RULES.filter(({ capabilityId }) =>
    ['legal.law.search', 'legal.case.search'].includes(capabilityId),
  ).flatMap((rule) => rule.patterns),
  ...compileKeywordRules(
    [
      '法律 问题/咨询/依据/规定/条款/风险',
      '民法典/刑法/民事诉讼法/刑事诉讼法/行政诉讼法/劳动法/劳动合同法/公司法/行政处罚法',
      '法条/法规/条文/法典/判例/判决/裁定/量刑/管辖/诉讼时效',
    ],
    GAP_IN_LINE,
  ),
]);
