// Second names for the profile layer of the cloud agent tools, an export each. The host itself goes by the row in
// tools/toolFaces.ts.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: CLOUD_AGENT_TOOLS_PACKAGE_NAME,
  fingerprintFile: CLOUD_AGENT_TOOLS_FINGERPRINT_FILE,
  rowId: CLOUD_AGENT_TOOLS_ROW_ID,
  ensure: ensureCloudAgentToolsProfileLayer,
  remove: removeCloudAgentToolsProfileLayer,
  computeFingerprint: computeCloudAgentToolsFingerprint,
  patchRow: cloudAgentToolsPatchRow,
} = profileLayer('cloudTools');
