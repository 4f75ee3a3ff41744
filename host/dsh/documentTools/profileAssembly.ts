// Exports the functions and names for installing the document tools in the engine. The host itself doesn't import them:
// it loops over the table in tools/toolFaces.ts.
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
