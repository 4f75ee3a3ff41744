// What the scripted model does with which words. The first row that fits counts, so the order is part of the table:
// a question often holds the words of several.

import { formalOpinion } from './delegation.ts';
import { askFirst, readDraft, writeDraft } from './drafts.ts';
import { type Row, search } from './row.ts';

export const ROWS: readonly Row[] = [
  // 分头查
  // 凭记忆
  formalOpinion,
  // 整理成…文件
  // 转成PDF
  // 写成Word
  // 审核合同
  // 脱敏
  // 起诉状
  // 梳理证据
  writeDraft,
  readDraft,
  askFirst,
  search('web_search', /联网|最新消息/),
  search('case_search', /类案|判例/),
  // 知识库
  // 技能
  // 《…》
  search('legal_retrieval', /法条|法律规定|第.{1,6}条/),
];
