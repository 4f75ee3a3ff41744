// Exports the functions and names for installing the case prediction tool in the engine. The host doesn't use these
// exports: it installs all tools by the table in tools/toolFaces.ts. documentReading/ handles the tool's calls.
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
