// Second names for the profile layer of the case retrospective tools, an export each. The host itself goes by the row
// in tools/toolFaces.ts. Their calls are served by documentReading/.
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
