// Exports the functions and names for installing the contract review tool in the engine. Programs outside this project
// may use them. The host itself installs all tools by the table in tools/toolFaces.ts. The code that handles the tool's
// calls is in documentReading/.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: CONTRACT_REVIEW_PACKAGE_NAME,
  fingerprintFile: CONTRACT_REVIEW_FINGERPRINT_FILE,
  rowId: CONTRACT_REVIEW_ROW_ID,
  ensure: ensureContractReviewProfileLayer,
  remove: removeContractReviewProfileLayer,
  computeFingerprint: computeContractReviewFingerprint,
  patchRow: contractReviewPatchRow,
} = profileLayer('contractReviewTools');
