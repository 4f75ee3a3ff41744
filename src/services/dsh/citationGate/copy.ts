// What the user reads when citations of an answer could not be verified.
import { countUnverified } from './orchestrator.ts';
import type { CitationGateReport } from './verifier.ts';

/** The failure code of a turn whose citations could not be verified. */
export const CITATION_GATE_PARTIAL_CODE = 'citation-gate-partial';

export const CITATION_GATE_RETRIEVAL_FAILED_NOTICE =
  '法条检索本次未成功，回答基于联网等其它资料，法条引用未能核验，可点击重新生成重试';

export function citationGatePartialNotice(input: {
  readonly report: CitationGateReport;
  readonly legalRetrievalFailed: boolean;
}): string {
  const unverified = input.report.citations.filter((item) => !item.source_matched);
  const missingSourceCount = unverified.filter((item) => item.citation_id === null).length;
  const differingTextCount = unverified.length - missingSourceCount;
  if (input.legalRetrievalFailed && missingSourceCount > 0) return CITATION_GATE_RETRIEVAL_FAILED_NOTICE;
  if (differingTextCount > 0 && missingSourceCount > 0)
    return `有 ${differingTextCount} 处法条引用与权威检索结果不一致，另有 ${missingSourceCount} 处未能在本轮检索结果中核验，回答仅供参考，可重新生成获取更完整检索`;
  if (differingTextCount > 0)
    return `有 ${differingTextCount} 处法条引用与权威检索结果不一致，已按未通过处理`;
  if (missingSourceCount > 0)
    return `有 ${missingSourceCount} 处法条引用未能在本轮检索结果中核验，回答仅供参考，可重新生成获取更完整检索`;
  return `本轮有 ${countUnverified(input.report)} 处引用未通过核验，请谨慎参考`;
}
