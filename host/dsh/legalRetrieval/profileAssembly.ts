// Only names for the package of the legal retrieval tools in the engine's profile. What they stand for is set in its row of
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
