// Second names for the profile layer of the workspace tools, an export each. The host itself goes by the row in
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
