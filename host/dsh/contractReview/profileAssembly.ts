// Exports the functions and names for installing the contract review tool in the engine. The host doesn't use these
// exports: it installs all tools by the table in tools/toolFaces.ts. documentReading/ handles the tool's calls.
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
