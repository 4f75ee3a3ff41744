// Second names for the profile layer of the skill tools, an export each. The host itself goes by the row in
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
