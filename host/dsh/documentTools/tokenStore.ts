// Second names for the marker store of the document tools, an export each. The host itself goes by the row in
// tools/markerTokenStore.ts.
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
