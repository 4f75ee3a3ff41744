// Exports the marker store of the workspace tools under separate names, which programs outside this project may use.
// The host itself uses `MARKER_TOKENS`.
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
