// Exports the marker store of the web search under separate names, which programs outside this project may use. The
// host itself uses `MARKER_TOKENS`.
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
