// Exports the functions and names for installing the case retrospective tool in the engine. Programs outside this
// project may use them. The host itself installs all tools by the table in tools/toolFaces.ts. The code that handles
// the tool's calls is in documentReading/.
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
