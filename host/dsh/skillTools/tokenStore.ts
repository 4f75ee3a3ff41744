// Exports the marker store of the skill tool under separate names, which programs outside this project may use. The
// host itself uses `MARKER_TOKENS`.
import { MARKER_TOKENS } from '../tools/markerTokenStore.ts';

export { substituteSkillLoadMarkersInText } from '../resourceContext/modelCalls/modelCallRewriting.ts';

export const {
  tag: SKILL_LOAD_MARKER_TAG,
  tokenPattern: SKILL_TOKEN_PATTERN,
  markerPattern: SKILL_LOAD_MARKER_PATTERN,
  stalePlaceholder: SKILL_LOAD_STALE_PLACEHOLDER,
  formatMarker: formatSkillLoadMarker,
  createStore: createSkillToolTokenStore,
  getSharedStore: getSharedSkillToolTokenStore,
} = MARKER_TOKENS.skillLoad;
