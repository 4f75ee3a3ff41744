import type { CitationDto } from '#shared/protocol/projectedEvents.ts';

/** Returns the title and category of a source. A web page may have the same title as a law. */
export const sourceName = ({ document_title: title, category }: CitationDto): string =>
  category ? `${title}（${category}）` : title;
