// Only names for the package of the document writing tools in the engine's profile. What they stand for is set in its row of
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
