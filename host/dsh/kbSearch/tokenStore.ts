// Second names for the marker store of the knowledge-base search, an export each. The host itself goes by the row in
// tools/markerTokenStore.ts.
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
