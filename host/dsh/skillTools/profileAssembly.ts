// Only names for the package of the skill tools in the engine's profile. What they stand for is set in its row of
// tools/toolFaces.ts.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: SKILL_TOOLS_PACKAGE_NAME,
  fingerprintFile: SKILL_TOOLS_FINGERPRINT_FILE,
  rowId: SKILL_TOOLS_ROW_ID,
  ensure: ensureSkillToolsProfileLayer,
  remove: removeSkillToolsProfileLayer,
  computeFingerprint: computeSkillToolsFingerprint,
  patchRow: skillToolsPatchRow,
} = profileLayer('skillTools');
