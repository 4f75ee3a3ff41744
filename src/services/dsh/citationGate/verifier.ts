// Checks that each article cited in an answer was retrieved in the same turn and contains the quoted text.
import { isBlank } from '../simpleValues.ts';
import { type CitedArticleRef, extractCitedArticles } from './extract.ts';
import { type GateCitation, isLegalCitation, textOf } from './gateCitation.ts';
import { type Article, normalizeForCitationCompare, parseCitationTitle } from './normalize.ts';
import type { WebSourceCheck } from './webSourceGate.ts';

export interface CitationCandidate extends Article {
  readonly citation: GateCitation;
  readonly lawKey: string;
  readonly normalizedChunk: string;
}

export interface CitationVerificationItem {
  /** Null if this article was not retrieved. */
  readonly citation_id: string | null;
  readonly law_name: string;
  /** -1 if the number isn't valid, such as 第1百条. */
  readonly article_no: number;
  readonly article_branch?: number;
  readonly quote_normalized: string | null;
  readonly source_matched: boolean;
  /** True if the citation is verified and its source has a link or text to show. */
  readonly openable: boolean;
}

export interface CitationGateReport {
  readonly turn_id: string;
  readonly citations: readonly CitationVerificationItem[];
  readonly verdict: 'pass' | 'fail';
  /** 1 for the first check, 2 for the check after a repair. */
  readonly attempts: 1 | 2;
  readonly web_source_check?: WebSourceCheck;
}

export interface CitationVerificationInput {
  readonly turnId: string;
  readonly answerText: string;
  readonly retrieved: readonly GateCitation[];
  readonly attempts: 1 | 2;
}

export function verifyCitations(input: CitationVerificationInput): CitationGateReport {
  const candidates = buildCandidates(input.retrieved);
  const citations = extractCitedArticles(input.answerText).map((ref) => verifyArticle(ref, candidates));
  return {
    turn_id: input.turnId,
    citations,
    verdict: citations.every((item) => item.source_matched) ? 'pass' : 'fail',
    attempts: input.attempts,
  };
}

export function buildCandidates(retrieved: readonly GateCitation[]): CitationCandidate[] {
  return retrieved.filter(isLegalCitation).map((citation) => ({
    citation,
    ...parseCitationTitle(textOf(citation, 'document_title')),
    normalizedChunk: normalizeForCitationCompare(textOf(citation, 'chunk_text')),
  }));
}

/**
 * Returns the key by which laws are compared. An article at the end of the name is ignored: 民法典第五条 has the key of 民法典.
 */
export function normalizedRefLawKey(lawName: string): string {
  return parseCitationTitle(`《${lawName}》`).lawKey;
}

function verifyArticle(
  ref: CitedArticleRef,
  candidates: readonly CitationCandidate[],
): CitationVerificationItem {
  const lawKey = normalizedRefLawKey(ref.law_name);
  const quote = ref.quote === null ? null : normalizeForCitationCompare(ref.quote);
  const source = candidates.find(
    (candidate) =>
      lawKey !== '' &&
      candidate.lawKey === lawKey &&
      ref.article_no !== null &&
      candidate.articleNo === ref.article_no &&
      candidate.articleBranch === ref.article_branch,
  );
  const isMatched =
    source !== undefined && (quote === null || (quote !== '' && source.normalizedChunk.includes(quote)));
  return {
    citation_id: source ? textOf(source.citation, 'citation_id') : null,
    law_name: ref.law_name,
    article_no: ref.article_no ?? -1,
    ...(ref.article_branch !== undefined && { article_branch: ref.article_branch }),
    quote_normalized: quote,
    source_matched: isMatched,
    openable: isMatched && isOpenable(source.citation),
  };
}

function isOpenable(citation: GateCitation): boolean {
  return textOf(citation, 'source_url') !== '' || !isBlank(textOf(citation, 'chunk_text'));
}
