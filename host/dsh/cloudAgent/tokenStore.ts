// Exports the marker store of the cloud agent tool under separate names, which programs outside this project may use.
// The host itself uses `MARKER_TOKENS`.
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
