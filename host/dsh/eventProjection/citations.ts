// Picks the fields of a citation that the page accepts. Other fields from the search services are left out.
import { isNonEmptyString } from '#shared/protocol/index.ts';
import type { CitationDto } from '#shared/protocol/projectedEvents.ts';
import { isText, type ValueRule } from '#shared/recordShape.ts';
import { cutText, isRecord, textOrEmpty } from '#shared/simpleValues.ts';

const MAX_TITLE_LENGTH = 200;

const CITATION_FIELD_RULES = Object.entries({
  document_title: isText,
  chunk_text: isText,
  doc_id: isText,
  category: isText,
  score: (value) => typeof value === 'number',
  publish_date: isText,
  effective_status: isText,
  source_url: isText,
  metadata: isRecord,
} satisfies Record<keyof CitationDto, ValueRule>);

/** Returns the title, shortened to the length that the page accepts. Returns an empty string if there is no title. */
export function trimTitle(title: unknown): string {
  return cutText(textOrEmpty(title).trim(), MAX_TITLE_LENGTH);
}

/** Leaves out unknown fields and fields with invalid values. */
export function pickCitationFields(entry: unknown): Partial<CitationDto> {
  if (!isRecord(entry)) return {};
  const members = CITATION_FIELD_RULES.filter(([key, isValid]) => isValid(entry[key]));
  return Object.fromEntries(members.map(([key]) => [key, entry[key]]));
}

/** Leaves out entries without a title, because they would tell the user nothing. */
export function readTitledCitations(entries: unknown): CitationDto[] {
  if (!Array.isArray(entries)) return [];
  return entries
    .map(pickCitationFields)
    .filter((citation): citation is CitationDto => isNonEmptyString(citation.document_title));
}
