// Exports the functions and names for installing the sub-agent tool in the engine. Programs outside this project may
// use them. The host itself installs all tools by the table in tools/toolFaces.ts.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: SPAWN_AGENT_TOOLS_PACKAGE_NAME,
  fingerprintFile: SPAWN_AGENT_TOOLS_FINGERPRINT_FILE,
  rowId: SPAWN_AGENT_TOOLS_ROW_ID,
  ensure: ensureSpawnAgentProfileLayer,
  remove: removeSpawnAgentProfileLayer,
  computeFingerprint: computeSpawnAgentFingerprint,
  patchRow: spawnAgentToolsPatchRow,
} = profileLayer('spawnAgentTools');
