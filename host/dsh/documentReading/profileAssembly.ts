// Second names for the profile layer of the document reading tools, an export each. The host itself goes by the row in
// tools/toolFaces.ts.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: DOCUMENT_READING_PACKAGE_NAME,
  fingerprintFile: DOCUMENT_READING_FINGERPRINT_FILE,
  rowId: DOCUMENT_READING_ROW_ID,
  ensure: ensureDocumentReadingProfileLayer,
  remove: removeDocumentReadingProfileLayer,
  computeFingerprint: computeDocumentReadingFingerprint,
  patchRow: documentReadingPatchRow,
} = profileLayer('documentReadingTools');
