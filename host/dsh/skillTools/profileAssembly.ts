// Exports the functions and names for installing the skill tool in the engine. Programs outside this project may use
// them. The host itself installs all tools by the table in tools/toolFaces.ts.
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
