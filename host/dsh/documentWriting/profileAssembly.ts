// Exports the functions and names for installing the document writing tool in the engine. Programs outside this project
// may use them. The host itself installs all tools by the table in tools/toolFaces.ts. The code that handles the tool's
// calls is in documentReading/.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: DOCUMENT_WRITING_PACKAGE_NAME,
  fingerprintFile: DOCUMENT_WRITING_FINGERPRINT_FILE,
  rowId: DOCUMENT_WRITING_ROW_ID,
  ensure: ensureDocumentWritingProfileLayer,
  remove: removeDocumentWritingProfileLayer,
  computeFingerprint: computeDocumentWritingFingerprint,
  patchRow: documentWritingPatchRow,
} = profileLayer('documentWritingTools');
