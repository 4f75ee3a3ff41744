// Exports the functions and names for installing the legal retrieval tool in the engine. Programs outside this project
// may use them. The host itself installs all tools by the table in tools/toolFaces.ts.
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
