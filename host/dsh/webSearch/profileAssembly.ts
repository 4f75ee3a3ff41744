// Exports the functions and names for installing the web search tool in the engine. Programs outside this project may
// use them. The host itself installs all tools by the table in tools/toolFaces.ts.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: WEB_SEARCH_TOOLS_PACKAGE_NAME,
  fingerprintFile: WEB_SEARCH_TOOLS_FINGERPRINT_FILE,
  rowId: WEB_SEARCH_TOOLS_ROW_ID,
  ensure: ensureWebSearchProfileLayer,
  remove: removeWebSearchProfileLayer,
  computeFingerprint: computeWebSearchFingerprint,
  patchRow: webSearchToolsPatchRow,
} = profileLayer('webSearchTools');
