// Names that the host itself doesn't use. Programs outside this project may import them, so keep them. The host installs
// the tools by the table in tools/toolFaces.ts, and finds their markers in `MARKER_TOKENS`.
import { profileLayer } from './engineProfile/profileLayer.ts';
import { MARKER_TOKENS } from './tools/markerTokenStore.ts';
import { toolFace } from './tools/toolFaces.ts';

export {
  substituteCloudDelegateMarkersInText,
  substituteDocumentReadingMarkersInText,
  substituteDocumentToolMarkersInText,
  substituteKbSearchMarkersInText,
  substituteLegalRetrievalMarkersInText,
  substituteSkillLoadMarkersInText,
  substituteWebSearchMarkersInText,
  substituteWorkspaceReadMarkersInText,
} from './resourceContext/modelCalls/modelCallRewriting.ts';
export {
  DSH_RUNTIME_SELECTIONS,
  isDshRuntimeSelection,
  registerRuntimeSession,
  runtimeForSession,
  unregisterRuntimeSession,
} from './tools/runtimeSessionRegistry.ts';

// Each group of names is for one kind of markers.
export const {
  tag: CLOUD_DELEGATE_MARKER_TAG,
  tokenPattern: CLOUD_DELEGATE_TOKEN_PATTERN,
  markerPattern: CLOUD_DELEGATE_MARKER_PATTERN,
  stalePlaceholder: CLOUD_DELEGATE_STALE_PLACEHOLDER,
  formatMarker: formatCloudDelegateMarker,
  createStore: createCloudDelegateTokenStore,
  getSharedStore: getSharedCloudDelegateTokenStore,
} = MARKER_TOKENS.cloudDelegate;

/**
 * In each group, the left side of a colon is a property of the table entry and the right side is
 * the name that importers see. If a property is renamed, change the left side and leave the right
 * side as it is.
 */
export const {
  tag: DOCUMENT_READING_MARKER_TAG,
  tokenPattern: DOCUMENT_READING_TOKEN_PATTERN,
  markerPattern: DOCUMENT_READING_MARKER_PATTERN,
  stalePlaceholder: DOCUMENT_READING_STALE_PLACEHOLDER,
  formatMarker: formatDocumentReadingMarker,
  createStore: createDocumentReadingTokenStore,
  getSharedStore: getSharedDocumentReadingTokenStore,
} = MARKER_TOKENS.documentReading;

/**
 * The key `documentTool` is easy to confuse with `documentReading` above. With the wrong key,
 * importers would get the tag and stores of the other kind under these names.
 */
export const {
  tag: DOCUMENT_TOOL_MARKER_TAG,
  tokenPattern: DOCUMENT_TOOL_TOKEN_PATTERN,
  markerPattern: DOCUMENT_TOOL_MARKER_PATTERN,
  stalePlaceholder: DOCUMENT_TOOL_STALE_PLACEHOLDER,
  formatMarker: formatDocumentToolMarker,
  createStore: createDocumentToolTokenStore,
  getSharedStore: getSharedDocumentToolTokenStore,
} = MARKER_TOKENS.documentTool;

/**
 * Destructuring takes the functions out of their table entry, so importers call them without a
 * `this`. The functions in the entry must therefore not depend on it.
 */
export const {
  tag: KB_SEARCH_MARKER_TAG,
  tokenPattern: KB_SEARCH_TOKEN_PATTERN,
  markerPattern: KB_SEARCH_MARKER_PATTERN,
  stalePlaceholder: KB_SEARCH_STALE_PLACEHOLDER,
  formatMarker: formatKbSearchMarker,
  createStore: createKbSearchTokenStore,
  getSharedStore: getSharedKbSearchTokenStore,
} = MARKER_TOKENS.kbSearch;

/**
 * The entry is read while this module loads. If `legalRetrieval` were missing from the table,
 * destructuring would throw, and importing any name from this module would fail, not just these.
 */
export const {
  tag: LEGAL_RETRIEVAL_MARKER_TAG,
  tokenPattern: LEGAL_RETRIEVAL_TOKEN_PATTERN,
  markerPattern: LEGAL_RETRIEVAL_MARKER_PATTERN,
  stalePlaceholder: LEGAL_RETRIEVAL_STALE_PLACEHOLDER,
  formatMarker: formatLegalRetrievalMarker,
  createStore: createLegalRetrievalTokenStore,
  getSharedStore: getSharedLegalRetrievalTokenStore,
} = MARKER_TOKENS.legalRetrieval;

/**
 * These names are irregular: the token pattern lacks the word `LOAD`, and the stores are named
 * after `SkillTool`, although the key is `skillLoad`. Making them uniform would break programs
 * that import them.
 */
export const {
  tag: SKILL_LOAD_MARKER_TAG,
  tokenPattern: SKILL_TOKEN_PATTERN,
  markerPattern: SKILL_LOAD_MARKER_PATTERN,
  stalePlaceholder: SKILL_LOAD_STALE_PLACEHOLDER,
  formatMarker: formatSkillLoadMarker,
  createStore: createSkillToolTokenStore,
  getSharedStore: getSharedSkillToolTokenStore,
} = MARKER_TOKENS.skillLoad;

/**
 * The exports are the table's own values, not copies. A new tag or pattern in the `webSearch`
 * entry therefore reaches importers without a change here.
 */
export const {
  tag: WEB_SEARCH_MARKER_TAG,
  tokenPattern: WEB_SEARCH_TOKEN_PATTERN,
  markerPattern: WEB_SEARCH_MARKER_PATTERN,
  stalePlaceholder: WEB_SEARCH_STALE_PLACEHOLDER,
  formatMarker: formatWebSearchMarker,
  createStore: createWebSearchTokenStore,
  getSharedStore: getSharedWebSearchTokenStore,
} = MARKER_TOKENS.webSearch;

/**
 * The key is `workspaceRead`, while the package group at the end of this module uses
 * `workspaceTools`. They come from different sources, so renaming one key doesn't affect the
 * other.
 */
export const {
  tag: WORKSPACE_READ_MARKER_TAG,
  tokenPattern: WORKSPACE_READ_TOKEN_PATTERN,
  markerPattern: WORKSPACE_READ_MARKER_PATTERN,
  stalePlaceholder: WORKSPACE_READ_STALE_PLACEHOLDER,
  formatMarker: formatWorkspaceReadMarker,
  createStore: createWorkspaceReadTokenStore,
  getSharedStore: getSharedWorkspaceReadTokenStore,
} = MARKER_TOKENS.workspaceRead;

// Each group of names installs one tool package in the engine.
export const {
  packageName: CASE_PREDICTION_PACKAGE_NAME,
  fingerprintFile: CASE_PREDICTION_FINGERPRINT_FILE,
  rowId: CASE_PREDICTION_ROW_ID,
  ensure: ensureCasePredictionProfileLayer,
  remove: removeCasePredictionProfileLayer,
  computeFingerprint: computeCasePredictionFingerprint,
  patchRow: casePredictionPatchRow,
} = profileLayer('casePredictionTools');

/**
 * `profileLayer` runs here as soon as the module loads, so an exception from it would make the
 * whole import fail. `ensure` and `remove` are just given new names here, and run when an importer
 * calls them.
 */
export const {
  packageName: CASE_RETROSPECTIVE_PACKAGE_NAME,
  fingerprintFile: CASE_RETROSPECTIVE_FINGERPRINT_FILE,
  rowId: CASE_RETROSPECTIVE_ROW_ID,
  ensure: ensureCaseRetrospectiveProfileLayer,
  remove: removeCaseRetrospectiveProfileLayer,
  computeFingerprint: computeCaseRetrospectiveFingerprint,
  patchRow: caseRetrospectivePatchRow,
} = profileLayer('caseRetrospectiveTools');

/**
 * The exported names leave out the word `Tools` from the key `caseSearchTools`. Some groups below
 * keep it, so an exported name can't be derived from its key by one rule.
 */
export const {
  packageName: CASE_SEARCH_PACKAGE_NAME,
  fingerprintFile: CASE_SEARCH_FINGERPRINT_FILE,
  rowId: CASE_SEARCH_ROW_ID,
  ensure: ensureCaseSearchProfileLayer,
  remove: removeCaseSearchProfileLayer,
  computeFingerprint: computeCaseSearchFingerprint,
  patchRow: caseSearchPatchRow,
} = profileLayer('caseSearchTools');

/**
 * The key is `cloudTools`, but the exported names say `CloudAgentTools`. Searching for the key
 * alone won't find the places that use these names.
 */
export const {
  packageName: CLOUD_AGENT_TOOLS_PACKAGE_NAME,
  fingerprintFile: CLOUD_AGENT_TOOLS_FINGERPRINT_FILE,
  rowId: CLOUD_AGENT_TOOLS_ROW_ID,
  ensure: ensureCloudAgentToolsProfileLayer,
  remove: removeCloudAgentToolsProfileLayer,
  computeFingerprint: computeCloudAgentToolsFingerprint,
  patchRow: cloudAgentToolsPatchRow,
} = profileLayer('cloudTools');

/**
 * As with the marker functions, `ensure`, `remove` and `computeFingerprint` lose their object
 * here. They must keep what they need in a closure or in their module, not in `this`.
 */
export const {
  packageName: CONTRACT_REVIEW_PACKAGE_NAME,
  fingerprintFile: CONTRACT_REVIEW_FINGERPRINT_FILE,
  rowId: CONTRACT_REVIEW_ROW_ID,
  ensure: ensureContractReviewProfileLayer,
  remove: removeContractReviewProfileLayer,
  computeFingerprint: computeContractReviewFingerprint,
  patchRow: contractReviewPatchRow,
} = profileLayer('contractReviewTools');

/**
 * These names share the prefix `DOCUMENT_READING_` with a marker group above. A module can't
 * export one name twice, so a property added to either group needs a name that the other doesn't
 * use.
 */
export const {
  packageName: DOCUMENT_READING_PACKAGE_NAME,
  fingerprintFile: DOCUMENT_READING_FINGERPRINT_FILE,
  rowId: DOCUMENT_READING_ROW_ID,
  ensure: ensureDocumentReadingProfileLayer,
  remove: removeDocumentReadingProfileLayer,
  computeFingerprint: computeDocumentReadingFingerprint,
  patchRow: documentReadingPatchRow,
} = profileLayer('documentReadingTools');

/**
 * The key is the short form `docTools`, while the exported names spell out `DocumentTools`. The
 * reading and writing packages have their own keys and groups.
 */
export const {
  packageName: DOCUMENT_TOOLS_PACKAGE_NAME,
  fingerprintFile: DOCUMENT_TOOLS_FINGERPRINT_FILE,
  rowId: DOCUMENT_TOOLS_ROW_ID,
  ensure: ensureDocumentToolsProfileLayer,
  remove: removeDocumentToolsProfileLayer,
  computeFingerprint: computeDocumentToolsFingerprint,
  patchRow: documentToolsPatchRow,
} = profileLayer('docTools');

/**
 * Destructuring exports just the properties listed here. A property added to the layer object
 * stays invisible to importers until it gets a line of its own.
 */
export const {
  packageName: DOCUMENT_WRITING_PACKAGE_NAME,
  fingerprintFile: DOCUMENT_WRITING_FINGERPRINT_FILE,
  rowId: DOCUMENT_WRITING_ROW_ID,
  ensure: ensureDocumentWritingProfileLayer,
  remove: removeDocumentWritingProfileLayer,
  computeFingerprint: computeDocumentWritingFingerprint,
  patchRow: documentWritingPatchRow,
} = profileLayer('documentWritingTools');

/**
 * The name made from `patchRow` has its verb at the end, as in `elementIndictmentPatchRow`, while
 * the names made from `ensure`, `remove` and `computeFingerprint` begin with the verb.
 */
export const {
  packageName: ELEMENT_INDICTMENT_PACKAGE_NAME,
  fingerprintFile: ELEMENT_INDICTMENT_FINGERPRINT_FILE,
  rowId: ELEMENT_INDICTMENT_ROW_ID,
  ensure: ensureElementIndictmentProfileLayer,
  remove: removeElementIndictmentProfileLayer,
  computeFingerprint: computeElementIndictmentFingerprint,
  patchRow: elementIndictmentPatchRow,
} = profileLayer('elementIndictmentTools');

/**
 * These are constants, so importers keep the values from this one call of `profileLayer` for as
 * long as the module stays loaded.
 */
export const {
  packageName: EVIDENCE_ORGANIZATION_PACKAGE_NAME,
  fingerprintFile: EVIDENCE_ORGANIZATION_FINGERPRINT_FILE,
  rowId: EVIDENCE_ORGANIZATION_ROW_ID,
  ensure: ensureEvidenceOrganizationProfileLayer,
  remove: removeEvidenceOrganizationProfileLayer,
  computeFingerprint: computeEvidenceOrganizationFingerprint,
  patchRow: evidenceOrganizationPatchRow,
} = profileLayer('evidenceOrganizationTools');

/**
 * The layer object itself isn't exported from here. The seven names are separate bindings, and
 * removing one breaks just the programs that import it.
 */
export const {
  packageName: FILE_DESENSITIZATION_PACKAGE_NAME,
  fingerprintFile: FILE_DESENSITIZATION_FINGERPRINT_FILE,
  rowId: FILE_DESENSITIZATION_ROW_ID,
  ensure: ensureFileDesensitizationProfileLayer,
  remove: removeFileDesensitizationProfileLayer,
  computeFingerprint: computeFileDesensitizationFingerprint,
  patchRow: fileDesensitizationPatchRow,
} = profileLayer('fileDesensitizationTools');

/**
 * This group mixes two styles: the constants and `kbSearchToolsPatchRow` keep the word `Tools`,
 * but `ensureKbSearchProfileLayer`, `removeKbSearchProfileLayer` and `computeKbSearchFingerprint`
 * leave it out.
 */
export const {
  packageName: KB_SEARCH_TOOLS_PACKAGE_NAME,
  fingerprintFile: KB_SEARCH_TOOLS_FINGERPRINT_FILE,
  rowId: KB_SEARCH_TOOLS_ROW_ID,
  ensure: ensureKbSearchProfileLayer,
  remove: removeKbSearchProfileLayer,
  computeFingerprint: computeKbSearchFingerprint,
  patchRow: kbSearchToolsPatchRow,
} = profileLayer('kbSearchTools');

/**
 * The constants need the word `TOOLS` to be told apart from the `LEGAL_RETRIEVAL_` marker names
 * above, which come from the table entry `legalRetrieval`.
 */
export const {
  packageName: LEGAL_RETRIEVAL_TOOLS_PACKAGE_NAME,
  fingerprintFile: LEGAL_RETRIEVAL_TOOLS_FINGERPRINT_FILE,
  rowId: LEGAL_RETRIEVAL_TOOLS_ROW_ID,
  ensure: ensureLegalRetrievalProfileLayer,
  remove: removeLegalRetrievalProfileLayer,
  computeFingerprint: computeLegalRetrievalFingerprint,
  patchRow: legalRetrievalToolsPatchRow,
} = profileLayer('legalRetrievalTools');

/**
 * Here the word `Tools` is in all seven names, including the functions, unlike in the two groups
 * before.
 */
export const {
  packageName: SKILL_TOOLS_PACKAGE_NAME,
  fingerprintFile: SKILL_TOOLS_FINGERPRINT_FILE,
  rowId: SKILL_TOOLS_ROW_ID,
  ensure: ensureSkillToolsProfileLayer,
  remove: removeSkillToolsProfileLayer,
  computeFingerprint: computeSkillToolsFingerprint,
  patchRow: skillToolsPatchRow,
} = profileLayer('skillTools');

/**
 * This package has no group of marker names in this module. Its functions leave out `Tools`, while
 * its constants keep it.
 */
export const {
  packageName: SPAWN_AGENT_TOOLS_PACKAGE_NAME,
  fingerprintFile: SPAWN_AGENT_TOOLS_FINGERPRINT_FILE,
  rowId: SPAWN_AGENT_TOOLS_ROW_ID,
  ensure: ensureSpawnAgentProfileLayer,
  remove: removeSpawnAgentProfileLayer,
  computeFingerprint: computeSpawnAgentFingerprint,
  patchRow: spawnAgentToolsPatchRow,
} = profileLayer('spawnAgentTools');

/**
 * The tag and patterns for web search begin with `WEB_SEARCH_`, and the constants of its package
 * with `WEB_SEARCH_TOOLS_`.
 */
export const {
  packageName: WEB_SEARCH_TOOLS_PACKAGE_NAME,
  fingerprintFile: WEB_SEARCH_TOOLS_FINGERPRINT_FILE,
  rowId: WEB_SEARCH_TOOLS_ROW_ID,
  ensure: ensureWebSearchProfileLayer,
  remove: removeWebSearchProfileLayer,
  computeFingerprint: computeWebSearchFingerprint,
  patchRow: webSearchToolsPatchRow,
} = profileLayer('webSearchTools');

/**
 * `WORKSPACE_TOOLS_` belongs to the package and `WORKSPACE_READ_` to the markers, so the two
 * groups share no exported name.
 */
export const {
  packageName: WORKSPACE_TOOLS_PACKAGE_NAME,
  fingerprintFile: WORKSPACE_TOOLS_FINGERPRINT_FILE,
  rowId: WORKSPACE_TOOLS_ROW_ID,
  ensure: ensureWorkspaceToolsProfileLayer,
  remove: removeWorkspaceToolsProfileLayer,
  computeFingerprint: computeWorkspaceToolsFingerprint,
  patchRow: workspaceToolsPatchRow,
} = profileLayer('workspaceTools');

/**
 * The key `preExecuteGuard` is used twice: here for the layer, and below in `toolFace` for the
 * environment variable. If it is renamed, both must change together.
 */
export const {
  packageName: PRE_EXECUTE_GUARD_PACKAGE_NAME,
  fingerprintFile: PRE_EXECUTE_GUARD_FINGERPRINT_FILE,
  rowId: PRE_EXECUTE_GUARD_ROW_ID,
  ensure: ensurePreExecuteGuardProfileLayer,
  remove: removePreExecuteGuardProfileLayer,
  computeFingerprint: computePreExecuteGuardFingerprint,
  patchRow: preExecuteGuardPatchRow,
} = profileLayer('preExecuteGuard');

/** Environment variable that overrides the folder from which the package is installed. */
export const PRE_EXECUTE_GUARD_SOURCE_ENV = toolFace('preExecuteGuard').sourceEnv;
