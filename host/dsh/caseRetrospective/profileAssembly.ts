// Only names for the package of the case retrospective tools in the engine's profile. What they stand for is set in its row of
// tools/toolFaces.ts. Their calls are served by documentReading/.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: CASE_RETROSPECTIVE_PACKAGE_NAME,
  fingerprintFile: CASE_RETROSPECTIVE_FINGERPRINT_FILE,
  rowId: CASE_RETROSPECTIVE_ROW_ID,
  ensure: ensureCaseRetrospectiveProfileLayer,
  remove: removeCaseRetrospectiveProfileLayer,
  computeFingerprint: computeCaseRetrospectiveFingerprint,
  patchRow: caseRetrospectivePatchRow,
} = profileLayer('caseRetrospectiveTools');
