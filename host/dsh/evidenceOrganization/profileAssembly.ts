// Exports the functions and names for installing the evidence organization tool in the engine. The host doesn't use
// these exports: it installs all tools by the table in tools/toolFaces.ts. documentReading/ handles the tool's calls.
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
