// Only names for the package of the case search tools in the engine's profile. What they stand for is set in its row of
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
