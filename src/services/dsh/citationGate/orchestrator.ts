// Checks the citations of a finished answer. If some can't be verified, searches for the missing articles or, if
// nothing is found, has the answer rewritten. The result is then checked once more.
import { type GateCitation, passageKey } from './gateCitation.ts';
import { isLawTitle } from './sourceTitles.ts';
import {
  type CitationGateReport,
  type CitationVerificationItem,
  normalizedRefLawKey,
  verifyCitations,
} from './verifier.ts';
import { verifyWebSources, type WebSourceCheck } from './webSourceGate.ts';

export interface CitationGateInput {
  readonly turnId: string;
  readonly answerText: string;
  /** The passages of laws that the searches of this turn have found. */
  readonly retrieved: readonly GateCitation[];
  readonly webRetrieved?: readonly GateCitation[];
  /** Returns a corrected answer, or null if there is none. */
  rewrite(report: CitationGateReport): Promise<string | null>;
  /** Searches for the articles that could not be verified. */
  supplementRetrieval?(request: {
    readonly turnId: string;
    readonly queries: readonly string[];
  }): Promise<readonly GateCitation[] | null>;
}

export interface CitationGateResult {
  /** The report of the last check. */
  readonly report: CitationGateReport;
  /** "fixed" if the first check failed and the second one passed. */
  readonly outcome: 'pass' | 'fixed' | 'fail';
  readonly terminalState: 'completed' | 'partial';
  readonly unverifiableCount: number;
}

export const CITATION_REPAIR_MAX_QUERIES = 4;

export async function runCitationGatePipeline(input: CitationGateInput): Promise<CitationGateResult> {
  const { turnId, retrieved, webRetrieved = [] } = input;
  const verify = (answerText: string, legalCitations: readonly GateCitation[], attempts: 1 | 2) =>
    withWebSourceCheck(
      verifyCitations({ turnId, answerText, retrieved: legalCitations, attempts }),
      verifyWebSources({ answerText, webCitations: webRetrieved, legalCitations }),
    );

  const report = verify(input.answerText, retrieved, 1);
  if (report.verdict === 'pass') return buildResult(report);
  const queries = buildCitationRepairQueries(report);
  const supplement =
    queries.length > 0
      ? await nullIfFails(async () => input.supplementRetrieval?.({ turnId, queries }))
      : null;
  if (supplement?.length)
    return buildResult(verify(input.answerText, mergeRetrievedCitations(retrieved, supplement), 2));
  const rewritten = await nullIfFails(async () => input.rewrite(report));
  return buildResult(rewritten ? verify(rewritten, retrieved, 2) : report);
}

/** Returns the result of the repair. A repair that throws counts as one that found nothing: the result is null. */
async function nullIfFails<T>(repair: () => Promise<T>): Promise<T | null> {
  try {
    return await repair();
  } catch {
    return null;
  }
}

function buildResult(report: CitationGateReport): CitationGateResult {
  if (report.verdict === 'fail')
    return { report, outcome: 'fail', terminalState: 'partial', unverifiableCount: countUnverified(report) };
  const outcome = report.attempts === 1 ? 'pass' : 'fixed';
  return { report, outcome, terminalState: 'completed', unverifiableCount: 0 };
}

export function withWebSourceCheck(report: CitationGateReport, check: WebSourceCheck): CitationGateReport {
  return { ...report, verdict: check.ok ? report.verdict : 'fail', web_source_check: check };
}

export function countUnverified({ citations, web_source_check: webCheck }: CitationGateReport): number {
  return citations.filter((item) => !item.source_matched).length + (webCheck && !webCheck.ok ? 1 : 0);
}

/**
 * Builds search queries for the unverified articles: one for each law, but at most four. Titles that don't belong to a
 * law are left out: they may be names of the user's files.
 */
export function buildCitationRepairQueries({ citations }: CitationGateReport): string[] {
  const unverified = citations.filter(
    (item) => !item.source_matched && isLawTitle(item.law_name) && item.article_no >= 1,
  );
  const itemsByLaw = Map.groupBy(unverified, (item) => normalizedRefLawKey(item.law_name));
  itemsByLaw.delete('');
  return [...new Set(itemsByLaw.values().map(buildRepairQuery))].slice(0, CITATION_REPAIR_MAX_QUERIES);
}

/** Builds a query without the text that the answer quotes: this text may contain a client's words. */
function buildRepairQuery(items: readonly CitationVerificationItem[]): string {
  return [`《${items[0].law_name.trim()}》`, ...new Set(items.map(articleLabel))].join(' ');
}

function articleLabel({ article_no: articleNo, article_branch: branch }: CitationVerificationItem): string {
  return `第${articleNo}条${branch === undefined ? '' : `之${branch}`}`;
}

/** Returns all citations of `base`, then those of `supplement` whose passages aren't in `base`. */
export function mergeRetrievedCitations(
  base: readonly GateCitation[],
  supplement: readonly GateCitation[],
): GateCitation[] {
  const knownPassages = new Set(base.map(passageKey));
  const newCitations = supplement.filter((citation) => {
    const isNew = !knownPassages.has(passageKey(citation));
    knownPassages.add(passageKey(citation));
    return isNew;
  });
  return [...base, ...newCitations];
}
