// Second names for the profile layer of the legal retrieval tools, an export each. The host itself goes by the row in
// tools/toolFaces.ts.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: LEGAL_RETRIEVAL_TOOLS_PACKAGE_NAME,
  fingerprintFile: LEGAL_RETRIEVAL_TOOLS_FINGERPRINT_FILE,
  rowId: LEGAL_RETRIEVAL_TOOLS_ROW_ID,
  ensure: ensureLegalRetrievalProfileLayer,
  remove: removeLegalRetrievalProfileLayer,
  computeFingerprint: computeLegalRetrievalFingerprint,
  patchRow: legalRetrievalToolsPatchRow,
} = profileLayer('legalRetrievalTools');
