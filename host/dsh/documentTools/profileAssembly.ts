// Second names for the profile layer of the document tools, an export each. The host itself goes by the row in
// tools/toolFaces.ts.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: DOCUMENT_TOOLS_PACKAGE_NAME,
  fingerprintFile: DOCUMENT_TOOLS_FINGERPRINT_FILE,
  rowId: DOCUMENT_TOOLS_ROW_ID,
  ensure: ensureDocumentToolsProfileLayer,
  remove: removeDocumentToolsProfileLayer,
  computeFingerprint: computeDocumentToolsFingerprint,
  patchRow: documentToolsPatchRow,
} = profileLayer('docTools');
