// Exports the functions and names for installing the element indictment tool in the engine. Programs outside this
// project may use them. The host itself installs all tools by the table in tools/toolFaces.ts. The code that handles
// the tool's calls is in documentReading/.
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
