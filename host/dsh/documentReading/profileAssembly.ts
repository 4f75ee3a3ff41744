// Exports the functions and names for installing the document reading tools in the engine. Programs outside this
// project may use them. The host itself installs all tools by the table in tools/toolFaces.ts.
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
