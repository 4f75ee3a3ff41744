// Only names for the package of the web search tools in the engine's profile. What they stand for is set in its row of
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
