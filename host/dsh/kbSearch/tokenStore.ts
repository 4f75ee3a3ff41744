// Exports the marker store of the knowledge base search under separate names, which programs outside this project may
// use. The host itself uses `MARKER_TOKENS`.
import { MARKER_TOKENS } from '../tools/markerTokenStore.ts';

export { substituteKbSearchMarkersInText } from '../resourceContext/modelCalls/modelCallRewriting.ts';

export const {
  tag: KB_SEARCH_MARKER_TAG,
  tokenPattern: KB_SEARCH_TOKEN_PATTERN,
  markerPattern: KB_SEARCH_MARKER_PATTERN,
  stalePlaceholder: KB_SEARCH_STALE_PLACEHOLDER,
  formatMarker: formatKbSearchMarker,
  createStore: createKbSearchTokenStore,
  getSharedStore: getSharedKbSearchTokenStore,
} = MARKER_TOKENS.kbSearch;
