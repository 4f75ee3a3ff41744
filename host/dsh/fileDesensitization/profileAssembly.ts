// Exports the functions and names for installing the file masking tool in the engine. Programs outside this project may
// use them. The host itself installs all tools by the table in tools/toolFaces.ts. The code that handles the tool's
// calls is in documentReading/.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: FILE_DESENSITIZATION_PACKAGE_NAME,
  fingerprintFile: FILE_DESENSITIZATION_FINGERPRINT_FILE,
  rowId: FILE_DESENSITIZATION_ROW_ID,
  ensure: ensureFileDesensitizationProfileLayer,
  remove: removeFileDesensitizationProfileLayer,
  computeFingerprint: computeFileDesensitizationFingerprint,
  patchRow: fileDesensitizationPatchRow,
} = profileLayer('fileDesensitizationTools');
