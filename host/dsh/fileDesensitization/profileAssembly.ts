// Exports the functions and names for installing the file masking tool in the engine. The host itself doesn't import
// them: it loops over the table in tools/toolFaces.ts. documentReading/ handles the tool's calls.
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
