// Second names for the profile layer of the case prediction tools, an export each. The host itself goes by the row in
// tools/toolFaces.ts. Their calls are served by documentReading/.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: CASE_PREDICTION_PACKAGE_NAME,
  fingerprintFile: CASE_PREDICTION_FINGERPRINT_FILE,
  rowId: CASE_PREDICTION_ROW_ID,
  ensure: ensureCasePredictionProfileLayer,
  remove: removeCasePredictionProfileLayer,
  computeFingerprint: computeCasePredictionFingerprint,
  patchRow: casePredictionPatchRow,
} = profileLayer('casePredictionTools');
