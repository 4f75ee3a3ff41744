// Exports the marker store of legal retrieval under separate names, which programs outside this project may use. The
// host itself uses `MARKER_TOKENS`.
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
