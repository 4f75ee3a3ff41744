// Second names for the marker store of web search, an export each. The host itself goes by the row in
// tools/markerTokenStore.ts.
import { MARKER_TOKENS } from '../tools/markerTokenStore.ts';

export { substituteWebSearchMarkersInText } from '../resourceContext/modelCalls/modelCallRewriting.ts';

export const {
  tag: WEB_SEARCH_MARKER_TAG,
  tokenPattern: WEB_SEARCH_TOKEN_PATTERN,
  markerPattern: WEB_SEARCH_MARKER_PATTERN,
  stalePlaceholder: WEB_SEARCH_STALE_PLACEHOLDER,
  formatMarker: formatWebSearchMarker,
  createStore: createWebSearchTokenStore,
  getSharedStore: getSharedWebSearchTokenStore,
} = MARKER_TOKENS.webSearch;
