// Exports the functions and names for installing the evidence organization tool in the engine. Programs outside this
// project may use them. The host itself installs all tools by the table in tools/toolFaces.ts. The code that handles
// the tool's calls is in documentReading/.
import { profileLayer } from '../engineProfile/profileLayer.ts';

export const {
  packageName: EVIDENCE_ORGANIZATION_PACKAGE_NAME,
  fingerprintFile: EVIDENCE_ORGANIZATION_FINGERPRINT_FILE,
  rowId: EVIDENCE_ORGANIZATION_ROW_ID,
  ensure: ensureEvidenceOrganizationProfileLayer,
  remove: removeEvidenceOrganizationProfileLayer,
  computeFingerprint: computeEvidenceOrganizationFingerprint,
  patchRow: evidenceOrganizationPatchRow,
} = profileLayer('evidenceOrganizationTools');
