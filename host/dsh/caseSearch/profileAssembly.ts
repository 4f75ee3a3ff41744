// Exports the functions and names for installing the case search tool in the engine. Programs outside this project may
// use them. The host itself installs all tools by the table in tools/toolFaces.ts.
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
