// Exports the functions and names for installing the document tools in the engine. Programs outside this project may
// use them. The host itself installs all tools by the table in tools/toolFaces.ts.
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
