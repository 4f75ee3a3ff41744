// Second names for the profile layer of the file desensitization tools, an export each. The host itself goes by the row
// in tools/toolFaces.ts. Their calls are served by documentReading/.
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
