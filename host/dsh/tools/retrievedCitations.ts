// The passages that a search has found, as the backend sends them and as the citation gate and the page get them.
import { normalizeLawName } from '../../../src/services/dsh/citationGate/normalize.ts';
import { isFilled, isRecord, textOrEmpty } from '../../../src/services/dsh/text.ts';

const MAX_CITATIONS = 10;
const DEFAULT_TOP_K = 5;

/** Besides the title, without which a passage is worth nothing. */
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

/** Its values are as the backend sent them; only the title is known to be a text. */
export type RetrievalCitation = CitationContent & {
  /** Counts from 1 within one answer of the backend; the letters before the number tell the kind of search. */
  readonly citation_id: string;
  readonly source_type: string;
};

export interface RetrievalCitationsNotice {
  readonly sessionId: string;
  /** The request id of the tool call, or of the query that repairs an answer. */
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
 * The text for the model, in which a line `[n] title` begins the n-th find, with the page's numbers of the citations. Finds
 * that the page doesn't show have none. Other lines that begin so are quoted, and stay as they are.
 */
export function withPageNumbers(
  text: string,
  rawCitations: unknown,
  numbersOfCitations: readonly (number | null)[],
): string {
  const numbers = [...numbersOfCitations];
  const allResults = (Array.isArray(rawCitations) ? rawCitations : []).map((result) => {
    const title = isRecord(result) ? textOrEmpty(result.document_title) : '';
    return { title, number: title === '' ? null : numbers.shift() };
  });
  // The text may pass over finds without a title, and then ends with a smaller number.
  const includesUntitled = new RegExp(`^\\[${allResults.length}\\]`, 'm').test(text);
  const results = includesUntitled ? allResults : allResults.filter(({ title }) => title !== '');
  // Longer beginnings tell no more, and some would take seconds to compare.
  return text.replace(/^\[(\d+)\](.{0,200})/gm, (line, position: string, heading: string) => {
    const result = results[Number(position) - 1];
    if (!result || !isSameTitle(heading, result.title.slice(0, 200))) return line;
    return result.number ? `[${result.number}]${heading}` : heading.trimStart();
  });
}

/** The line may go on after the title, or have only its beginning. */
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
