// Removes from a citation report what the log must not contain: names of laws, quotations, and the URLs in the answer.
import type { CitationGateReport } from './verifier.ts';

export function redactReportForLog(report: CitationGateReport) {
  const { turn_id, citations, verdict, attempts, web_source_check: webCheck } = report;
  return {
    turn_id,
    citations: citations.map(({ citation_id, article_no, article_branch, source_matched, openable }) => ({
      citation_id,
      article_no,
      article_branch,
      source_matched,
      openable,
    })),
    verdict,
    attempts,
    web_source_check: webCheck && {
      ...webCheck,
      urls_in_answer: webCheck.urls_in_answer.length,
      unmatched_urls: webCheck.unmatched_urls.length,
    },
  };
}
