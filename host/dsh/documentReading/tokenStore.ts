// Exports the marker store of the document reading tools under separate names, which programs outside this project may
// use. The host itself uses `MARKER_TOKENS`.
import { MARKER_TOKENS } from '../tools/markerTokenStore.ts';

export { substituteDocumentReadingMarkersInText } from '../resourceContext/modelCalls/modelCallRewriting.ts';

export const {
  tag: DOCUMENT_READING_MARKER_TAG,
  tokenPattern: DOCUMENT_READING_TOKEN_PATTERN,
  markerPattern: DOCUMENT_READING_MARKER_PATTERN,
  stalePlaceholder: DOCUMENT_READING_STALE_PLACEHOLDER,
  formatMarker: formatDocumentReadingMarker,
  createStore: createDocumentReadingTokenStore,
  getSharedStore: getSharedDocumentReadingTokenStore,
} = MARKER_TOKENS.documentReading;
