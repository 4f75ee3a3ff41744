// Only names for the package of the evidence organization tools in the engine's profile. What they stand for is set in its row of
// tools/toolFaces.ts. Their calls are served by documentReading/.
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
