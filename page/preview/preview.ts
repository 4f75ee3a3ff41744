// The props of the components that show PDF and Word files.
import type { PagedContent } from '../files/documentContent.ts';
import type { OpenDocument } from '../files/openDocument.ts';

export interface PreviewProps {
  readonly document: OpenDocument;
  /** Changes when the file changes. The component then has to keep the reading position. */
  readonly content: PagedContent;
}
