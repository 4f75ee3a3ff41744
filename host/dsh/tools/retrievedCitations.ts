// Reads the passages in the backend's answer to a search. In the text for the model, replaces the backend's numbers for
// the passages by the page's numbers.
import { normalizeLawName } from '#shared/citationGate/normalize.ts';
import { isFilled, isRecord, textOrEmpty } from '#shared/simpleValues.ts';

const MAX_CITATIONS = 10;
const DEFAULT_TOP_K = 5;

/** Optional fields of a passage, which are copied from the backend's answer. The title is required. */
const CITATION_ALLOWED_KEYS = [
  'chunk_text',
  'doc_id',
  'category',
  'score',
  'publish_date',
  'effective_status',
  'source_url',
  'metadata',
] as const;

type CitationContent = { readonly document_title: string } & {
  readonly [Key in (typeof CITATION_ALLOWED_KEYS)[number]]?: unknown;
};

/** The backend's values are unchecked, except the title: it is a string and isn't empty. */
export type RetrievalCitation = CitationContent & {
  /**
   * For example `lc-1`. The letters stand for the kind of search. The numbers start at 1 in each answer of the backend.
   */
  readonly citation_id: string;
  readonly source_type: string;
};

export interface RetrievalCitationsNotice {
  readonly sessionId: string;
  /** The request id of the tool call. For the host's own search for missing sources, the id of that search. */
  readonly callId: string;
  readonly citations: readonly RetrievalCitation[];
}

export interface CitationKind {
  readonly prefix: string;
  readonly sourceType: string;
}

export function citationsOf(
  answer: Readonly<Record<string, unknown>>,
  kind: CitationKind,
): RetrievalCitation[] {
  return projectCitationsWithIds(sanitizeCitations(answer.citations), kind);
}

/**
 * Replaces the backend's numbers in the text for the model by the page's numbers. In this text, a line `[n] title`
 * begins the n-th result. If the page doesn't show the result, its number is removed. Other lines that begin with a
 * number in brackets are quotations and stay unchanged.
 */
export function replaceCitationNumbers(
  text: string,
  rawCitations: unknown,
  numbersOfCitations: readonly (number | null)[],
): string {
  const numbers = [...numbersOfCitations];
  const allResults = (Array.isArray(rawCitations) ? rawCitations : []).map((result) => {
    const title = isRecord(result) ? textOrEmpty(result.document_title) : '';
    return { title, number: title === '' ? null : numbers.shift() };
  });
  // The text may leave out results without a title. Its highest number is then lower than the number of results.
  const includesUntitled = new RegExp(`^\\[${allResults.length}\\]`, 'm').test(text);
  const results = includesUntitled ? allResults : allResults.filter(({ title }) => title !== '');
  // 200 characters are enough to compare titles. Comparing some longer texts would take seconds.
  return text.replace(/^\[(\d+)\](.{0,200})/gm, (line, position: string, heading: string) => {
    const result = results[Number(position) - 1];
    if (!result || !isSameTitle(heading, result.title.slice(0, 200))) return line;
    return result.number ? `[${result.number}]${heading}` : heading.trimStart();
  });
}

/** True if one text contains the other: the line may be longer than the title, or contain only a part of the title. */
function isSameTitle(heading: string, title: string): boolean {
  const [one, other] = [heading, title].map(normalizeLawName);
  return one.includes(other) || other.includes(one);
}

export function topKOf({ top_k: topK }: Readonly<Record<string, unknown>>): number {
  return typeof topK === 'number' ? topK : DEFAULT_TOP_K;
}

function sanitizeCitations(rawCitations: unknown): CitationContent[] {
  if (!Array.isArray(rawCitations)) return [];
  return rawCitations.slice(0, MAX_CITATIONS).flatMap((entry) => {
    if (!isRecord(entry) || !isFilled(entry.document_title)) return [];
    const keys = CITATION_ALLOWED_KEYS.filter((key) => Object.hasOwn(entry, key));
    const content = Object.fromEntries(keys.map((key) => [key, entry[key]]));
    return [{ document_title: entry.document_title, ...content }];
  });
}

/** Adds to each citation its id and the kind of search. */
function projectCitationsWithIds(
  citations: readonly CitationContent[],
  { prefix, sourceType }: CitationKind,
): RetrievalCitation[] {
  return citations.map((citation, index) => ({
    ...citation,
    citation_id: `${prefix}-${index + 1}`,
    source_type: sourceType,
  }));
}
