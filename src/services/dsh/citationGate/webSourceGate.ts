// Checks that all web sources named in an answer were found in the same turn.
import { withoutTrailing } from '../simpleValues.ts';
import { type GateCitation, textOf } from './gateCitation.ts';

export interface WebSourceCheck {
  readonly urls_in_answer: readonly string[];
  readonly unmatched_urls: readonly string[];
  readonly external_reference_claimed: boolean;
  readonly web_citations_available: boolean;
  readonly ok: boolean;
}

export interface WebSourceInput {
  readonly answerText: string;
  readonly webCitations: readonly GateCitation[];
  readonly legalCitations: readonly GateCitation[];
}

/** Phrases with which an answer claims to be based on press reports or web pages. */
export const EXTERNAL_REFERENCE_PHRASES: readonly string[] = Object.freeze([
  '据公开报道',
  '公开报道',
  '网络资料',
  '网上资料',
  '公开资料',
  '互联网资料',
  '外部参考',
  '新闻披露',
  '媒体报道',
]);

const URL_PATTERN = /https?:\/\/[^\s"'）)】》<>。，；、！？]+/g;
const CLOSING_PUNCTUATION = '.,;，。；）)】》';

export function verifyWebSources({
  answerText,
  webCitations,
  legalCitations,
}: WebSourceInput): WebSourceCheck {
  const sourceUrls = [...webCitations, ...legalCitations].map((citation) => textOf(citation, 'source_url'));
  const allowedUrls = new Set(sourceUrls.filter((url) => url !== '').map(normalizeUrl));
  const urls = answerText.match(URL_PATTERN) ?? [];
  const unmatchedUrls = urls.filter((url) => !allowedUrls.has(normalizeUrl(url)));
  const claimsExternalSource = EXTERNAL_REFERENCE_PHRASES.some((phrase) => answerText.includes(phrase));
  const hasWebCitations = webCitations.some((citation) => textOf(citation, 'citation_id') !== '');
  return {
    urls_in_answer: urls,
    unmatched_urls: unmatchedUrls,
    external_reference_claimed: claimsExternalSource,
    web_citations_available: hasWebCitations,
    ok: unmatchedUrls.length === 0 && (!claimsExternalSource || hasWebCitations),
  };
}

/** Converts the URL to lower case and removes the sentence's punctuation at its end. */
export function normalizeUrl(url: string): string {
  return withoutTrailing(url.trim(), CLOSING_PUNCTUATION).toLowerCase();
}
