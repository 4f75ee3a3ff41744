// Second names for the profile layer of the kb search tools, an export each. The host itself goes by the row in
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
