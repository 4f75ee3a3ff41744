// Exports the marker store of the document tools under separate names, which programs outside this project may use. The
// host itself uses `MARKER_TOKENS`.
import { MARKER_TOKENS } from '../tools/markerTokenStore.ts';

export { substituteDocumentToolMarkersInText } from '../resourceContext/modelCalls/modelCallRewriting.ts';

export const {
  tag: DOCUMENT_TOOL_MARKER_TAG,
  tokenPattern: DOCUMENT_TOOL_TOKEN_PATTERN,
  markerPattern: DOCUMENT_TOOL_MARKER_PATTERN,
  stalePlaceholder: DOCUMENT_TOOL_STALE_PLACEHOLDER,
  formatMarker: formatDocumentToolMarker,
  createStore: createDocumentToolTokenStore,
  getSharedStore: getSharedDocumentToolTokenStore,
} = MARKER_TOKENS.documentTool;
