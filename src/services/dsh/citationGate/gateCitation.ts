// A retrieved passage as the citation gate reads it.
import { textOrEmpty } from '../text.ts';

/** The values come from a backend as they are and may be anything; whatever is no text counts as empty. */
export interface GateCitation {
  readonly citation_id?: unknown;
  readonly document_title?: unknown;
  readonly chunk_text?: unknown;
  readonly source_url?: unknown;
}

export const LEGAL_CITATION_ID_PREFIX = 'lc';
const PASSAGE_KEY_CHUNK_LENGTH = 80;

export function textOf(citation: GateCitation, field: keyof GateCitation): string {
  return textOrEmpty(citation[field]);
}

/** The same for all citations of one passage of one document. */
export function passageKey(citation: GateCitation): string {
  return `${textOf(citation, 'document_title')}|${textOf(citation, 'chunk_text').slice(0, PASSAGE_KEY_CHUNK_LENGTH)}`;
}

export function isLegalCitation(citation: GateCitation): boolean {
  return textOf(citation, 'citation_id').startsWith(`${LEGAL_CITATION_ID_PREFIX}-`);
}
