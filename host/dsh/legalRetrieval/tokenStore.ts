// Second names for the marker store of legal retrieval, an export each. The host itself goes by the row in
// tools/markerTokenStore.ts.
import { MARKER_TOKENS } from '../tools/markerTokenStore.ts';

export { substituteLegalRetrievalMarkersInText } from '../resourceContext/modelCalls/modelCallRewriting.ts';

export const {
  tag: LEGAL_RETRIEVAL_MARKER_TAG,
  tokenPattern: LEGAL_RETRIEVAL_TOKEN_PATTERN,
  markerPattern: LEGAL_RETRIEVAL_MARKER_PATTERN,
  stalePlaceholder: LEGAL_RETRIEVAL_STALE_PLACEHOLDER,
  formatMarker: formatLegalRetrievalMarker,
  createStore: createLegalRetrievalTokenStore,
  getSharedStore: getSharedLegalRetrievalTokenStore,
} = MARKER_TOKENS.legalRetrieval;
