import type { CitationDto } from '../../../src/services/dsh/protocol/projectedEvents.ts';

/** For places that show nothing else of a source. A web page may be titled like a statute. */
export const sourceName = ({ document_title: title, category }: CitationDto): string =>
  category ? `${title}（${category}）` : title;
