// Only names for the package of the kb search tools in the engine's profile. What they stand for is set in its row of
// tools/toolFaces.ts.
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
