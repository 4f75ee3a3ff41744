// Only names for the package of the spawn agent tools in the engine's profile. What they stand for is set in its row of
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
