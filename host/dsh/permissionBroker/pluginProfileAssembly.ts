// Exports the functions and names for installing the plug-in that asks the host before tool calls. The host itself
// doesn't import them: it loops over the table in tools/toolFaces.ts.
import { profileLayer } from '../engineProfile/profileLayer.ts';
import { toolFace } from '../tools/toolFaces.ts';

export const {
  packageName: PRE_EXECUTE_GUARD_PACKAGE_NAME,
  fingerprintFile: PRE_EXECUTE_GUARD_FINGERPRINT_FILE,
  rowId: PRE_EXECUTE_GUARD_ROW_ID,
  ensure: ensurePreExecuteGuardProfileLayer,
  remove: removePreExecuteGuardProfileLayer,
  computeFingerprint: computePreExecuteGuardFingerprint,
  patchRow: preExecuteGuardPatchRow,
} = profileLayer('preExecuteGuard');

/** Environment variable that overrides the folder from which the package is installed. */
export const PRE_EXECUTE_GUARD_SOURCE_ENV = toolFace('preExecuteGuard').sourceEnv;
