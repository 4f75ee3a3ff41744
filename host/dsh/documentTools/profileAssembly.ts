// Only names for the package of the document tools in the engine's profile. What they stand for is set in its row of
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
