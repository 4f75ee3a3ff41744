// Only names for the package of the workspace tools in the engine's profile. What they stand for is set in its row of
// tools/toolFaces.ts.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: WORKSPACE_TOOLS_PACKAGE_NAME,
  fingerprintFile: WORKSPACE_TOOLS_FINGERPRINT_FILE,
  rowId: WORKSPACE_TOOLS_ROW_ID,
  ensure: ensureWorkspaceToolsProfileLayer,
  remove: removeWorkspaceToolsProfileLayer,
  computeFingerprint: computeWorkspaceToolsFingerprint,
  patchRow: workspaceToolsPatchRow,
} = profileLayer('workspaceTools');
