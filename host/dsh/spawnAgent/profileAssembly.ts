// Exports the functions that install the sub-agent tool into the engine. The host itself doesn't import them: it
// installs all tools by the table in tools/toolFaces.ts.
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
