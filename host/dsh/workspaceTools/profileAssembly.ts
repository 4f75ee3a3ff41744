// Exports the functions and names for installing the workspace tools in the engine. Programs outside this project may
// use them. The host itself installs all tools by the table in tools/toolFaces.ts.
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
