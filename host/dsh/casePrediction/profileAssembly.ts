// The package of the case prediction tools in the engine's profile. Their calls are served by documentReading/.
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
