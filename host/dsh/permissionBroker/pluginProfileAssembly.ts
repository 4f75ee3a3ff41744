// Exports the parts of the pre-execute guard's profile layer as constants, for tests outside this project. The host
// itself uses the guard's entry in tools/toolFaces.ts.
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
