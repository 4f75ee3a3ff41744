// Second names for the profile layer of the document writing tools, an export each. The host itself goes by the row in
// tools/toolFaces.ts. Their calls are served by documentReading/.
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
