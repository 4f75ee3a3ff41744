// Exports the functions and names for installing the case prediction tool in the engine. Programs outside this project
// may use them. The host itself installs all tools by the table in tools/toolFaces.ts. The code that handles the tool's
// calls is in documentReading/.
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
