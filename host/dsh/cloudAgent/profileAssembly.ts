// Exports the functions and names for installing the cloud agent tool in the engine. Programs outside this project may
// use them. The host itself installs all tools by the table in tools/toolFaces.ts.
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
