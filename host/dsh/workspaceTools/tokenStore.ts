// Second names for the marker store of the workspace tools, an export each. The host itself goes by the row in
// tools/markerTokenStore.ts.
import { MARKER_TOKENS } from '../tools/markerTokenStore.ts';

export { substituteWorkspaceReadMarkersInText } from '../resourceContext/modelCalls/modelCallRewriting.ts';

export const {
  tag: WORKSPACE_READ_MARKER_TAG,
  tokenPattern: WORKSPACE_READ_TOKEN_PATTERN,
  markerPattern: WORKSPACE_READ_MARKER_PATTERN,
  stalePlaceholder: WORKSPACE_READ_STALE_PLACEHOLDER,
  formatMarker: formatWorkspaceReadMarker,
  createStore: createWorkspaceReadTokenStore,
  getSharedStore: getSharedWorkspaceReadTokenStore,
} = MARKER_TOKENS.workspaceRead;
