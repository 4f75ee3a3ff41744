// Exports the functions and names for installing the element indictment tool in the engine. The host itself doesn't
// import them: it loops over the table in tools/toolFaces.ts. documentReading/ handles the tool's calls.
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
