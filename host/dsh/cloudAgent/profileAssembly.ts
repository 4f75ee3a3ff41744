// Only names for the package of the cloud agent tools in the engine's profile. What they stand for is set in its row of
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
