// Exports the functions that install the cloud agent tool into the engine. The host itself doesn't import them: it
// installs all tools from the table in tools/toolFaces.ts.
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
