// Second names for the marker store of cloud delegation, an export each. The host itself goes by the row in
// tools/markerTokenStore.ts.
import { MARKER_TOKENS } from '../tools/markerTokenStore.ts';

export { substituteCloudDelegateMarkersInText } from '../resourceContext/modelCalls/modelCallRewriting.ts';

export const {
  tag: CLOUD_DELEGATE_MARKER_TAG,
  tokenPattern: CLOUD_DELEGATE_TOKEN_PATTERN,
  markerPattern: CLOUD_DELEGATE_MARKER_PATTERN,
  stalePlaceholder: CLOUD_DELEGATE_STALE_PLACEHOLDER,
  formatMarker: formatCloudDelegateMarker,
  createStore: createCloudDelegateTokenStore,
  getSharedStore: getSharedCloudDelegateTokenStore,
} = MARKER_TOKENS.cloudDelegate;
