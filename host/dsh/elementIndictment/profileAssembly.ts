// Second names for the profile layer of the element indictment tools, an export each. The host itself goes by the row
// in tools/toolFaces.ts. Their calls are served by documentReading/.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: ELEMENT_INDICTMENT_PACKAGE_NAME,
  fingerprintFile: ELEMENT_INDICTMENT_FINGERPRINT_FILE,
  rowId: ELEMENT_INDICTMENT_ROW_ID,
  ensure: ensureElementIndictmentProfileLayer,
  remove: removeElementIndictmentProfileLayer,
  computeFingerprint: computeElementIndictmentFingerprint,
  patchRow: elementIndictmentPatchRow,
} = profileLayer('elementIndictmentTools');
