// Second names for the profile layer of the web search tools, an export each. The host itself goes by the row in
// tools/toolFaces.ts.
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
