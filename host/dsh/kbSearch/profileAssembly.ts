// Exports the functions and names for installing the knowledge base search in the engine. Programs outside this project
// may use them. The host itself installs all tools by the table in tools/toolFaces.ts.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: KB_SEARCH_TOOLS_PACKAGE_NAME,
  fingerprintFile: KB_SEARCH_TOOLS_FINGERPRINT_FILE,
  rowId: KB_SEARCH_TOOLS_ROW_ID,
  ensure: ensureKbSearchProfileLayer,
  remove: removeKbSearchProfileLayer,
  computeFingerprint: computeKbSearchFingerprint,
  patchRow: kbSearchToolsPatchRow,
} = profileLayer('kbSearchTools');
