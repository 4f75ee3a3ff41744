// Second names for the profile layer of the evidence organization tools, an export each. The host itself goes by the
// row in tools/toolFaces.ts. Their calls are served by documentReading/.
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
