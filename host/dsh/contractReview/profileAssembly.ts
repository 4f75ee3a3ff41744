// Second names for the profile layer of the contract review tools, an export each. The host itself goes by the row in
// tools/toolFaces.ts. Their calls are served by documentReading/.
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
