// What each view of a file that has pages is given.
import type { PagedContent } from '../files/documentContent.ts';
import type { OpenDocument } from '../files/openDocument.ts';

export interface PreviewProps {
  readonly document: OpenDocument;
  /** Another one once the file has changed; the reader's place stays. */
  readonly content: PagedContent;
}
