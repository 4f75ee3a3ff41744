// A retrieved passage as the citation gate reads it.

/** The values come from a backend as they are and may be anything; whatever is no text counts as empty. */
export interface GateCitation {
  readonly citation_id?: unknown;
  readonly document_title?: unknown;
  readonly chunk_text?: unknown;
  readonly source_url?: unknown;
}

export const LEGAL_CITATION_ID_PREFIX = 'lc';

export function textOf(citation: GateCitation, member: keyof GateCitation): string {
  const value = citation[member];
  return typeof value === 'string' ? value : '';
}

export function isLegalCitation(citation: GateCitation): boolean {
  return textOf(citation, 'citation_id').startsWith(`${LEGAL_CITATION_ID_PREFIX}-`);
}
