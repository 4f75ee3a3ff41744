// Second names for the profile layer of the spawn agent tools, an export each. The host itself goes by the row in
// tools/toolFaces.ts.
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
