// The fields of a retrieved passage that the citation gate reads. The gate checks the citations in an answer.
import { textOrEmpty } from '../simpleValues.ts';

/** The backend's values may have any type. Read them with `textOf`: it returns '' for anything but a string. */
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

/** Returns a key that is the same whenever a search returns this passage of this document. */
export function passageKey(citation: GateCitation): string {
  return `${textOf(citation, 'document_title')}|${textOf(citation, 'chunk_text').slice(0, PASSAGE_KEY_CHUNK_LENGTH)}`;
}

export function isLegalCitation(citation: GateCitation): boolean {
  return textOf(citation, 'citation_id').startsWith(`${LEGAL_CITATION_ID_PREFIX}-`);
}
