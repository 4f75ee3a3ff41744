// Second names for the marker store of the skill tools, an export each. The host itself goes by the row in
// tools/markerTokenStore.ts.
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
