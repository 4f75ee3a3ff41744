// Only names for the package of the document reading tools in the engine's profile. What they stand for is set in its row of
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
