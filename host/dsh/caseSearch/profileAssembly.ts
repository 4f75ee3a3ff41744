// Second names for the profile layer of the case search tools, an export each. The host itself goes by the row in
// tools/toolFaces.ts.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: CASE_SEARCH_PACKAGE_NAME,
  fingerprintFile: CASE_SEARCH_FINGERPRINT_FILE,
  rowId: CASE_SEARCH_ROW_ID,
  ensure: ensureCaseSearchProfileLayer,
  remove: removeCaseSearchProfileLayer,
  computeFingerprint: computeCaseSearchFingerprint,
  patchRow: caseSearchPatchRow,
} = profileLayer('caseSearchTools');
