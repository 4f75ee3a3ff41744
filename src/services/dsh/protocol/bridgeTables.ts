// Constants that host and page share for requests about the agent: channels, error codes, limits and allowed values.
import { isIdentifier } from '../simpleValues.ts';
import type { DshProjectedEventDto } from './eventFields.ts';

/** The request channels, in the order in which the host registers them. */
export const DSH_BRIDGE_CHANNELS = Object.freeze([
  'dsh.status',
  'dsh.createSession',
  'dsh.prompt',
  'dsh.bindResources',
  'dsh.unbindResources',
  'dsh.cancel',
  'dsh.decideApproval',
  'dsh.subscribe',
  'dsh.bootstrapGatewaySession',
  'dsh.artifacts',
  'dsh.getRuntimePolicy',
  'dsh.accessMode',
  'dsh.purgeSession',
  'dsh.answerUserQuestion',
  'dsh.spawnRuns',
  'dsh:legal-retrieval-supplement',
  'dsh.cloudDelegateConversations',
  'dsh.exportConversation',
] as const);

export type DshBridgeChannel = (typeof DSH_BRIDGE_CHANNELS)[number];

export const DSH_BRIDGE_EVENT_CHANNEL = 'dsh-bridge:event';

export const DSH_BRIDGE_ERROR_CODES = Object.freeze({
  NOT_IMPLEMENTED: 'not-implemented',
  RUNTIME_UNAVAILABLE: 'runtime-unavailable',
  ORIGIN_REJECTED: 'origin-rejected',
  CHANNEL_REJECTED: 'channel-rejected',
  INVALID_REQUEST: 'invalid-request',
  PAYLOAD_TOO_LARGE: 'payload-too-large',
  FIELD_LIMIT_EXCEEDED: 'field-limit-exceeded',
  SIDECAR_RPC_FAILED: 'sidecar-rpc-failed',
  INTERNAL_ERROR: 'internal-error',
  GATEWAY_UNREACHABLE: 'gateway-unreachable',
  AUTH_REQUIRED: 'auth-required',
  RESOURCE_NOT_FOUND: 'resource-not-found',
  RESOURCE_FORBIDDEN: 'resource-forbidden',
  RESOURCE_UNSUPPORTED: 'resource-unsupported',
  RESOURCE_TOO_LARGE: 'resource-too-large',
  RESOURCE_VERSION_MISMATCH: 'resource-version-mismatch',
  APPROVAL_SETTLED: 'approval-settled',
  APPROVAL_NOT_FOUND: 'approval-not-found',
  QUESTION_SETTLED: 'question-settled',
  QUESTION_NOT_FOUND: 'question-not-found',
} as const);

export type DshBridgeErrorCode = (typeof DSH_BRIDGE_ERROR_CODES)[keyof typeof DSH_BRIDGE_ERROR_CODES];

/**
 * Error messages of a failed export. The page needs them to recognize the failure, because other failures have the same
 * error codes.
 */
export const EXPORT_FAILURE_MESSAGES = Object.freeze({
  workerUnavailable: 'document worker unavailable',
  exportFailed: 'conversation export failed',
} as const);

/** The largest allowed values. Lengths are in UTF-16 code units, sizes in bytes, times in ms. */
export const DSH_BRIDGE_LIMITS = Object.freeze({
  maxTotalBytes: 131_072,
  maxTextLength: 20_000,
  maxResourceRefs: 32,
  maxBindings: 32,
  maxBindingIds: 32,
  maxObjectDepth: 6,
  maxIdLength: 256,
  maxSubscriptions: 64,
  maxSnapshotRecords: 1000,
  maxVoktTokenLength: 8192,
  maxModelAliases: 64,
  maxProjectedEventTextLength: 20_000,
  maxProjectedEventsPerDelivery: 64,
  maxWorkspaceResourceFileBytes: 307_200,
  maxWorkspaceResourceFilesPerTurn: 20,
  maxWorkspaceResourceTotalBytes: 655_360,
  maxWorkspaceReadSegmentBytes: 65_536,
  maxWorkspaceResourceExtractPages: 300,
  maxWorkspaceResourceOcrPages: 20,
  maxWorkspaceResourceOcrTimeoutMs: 120_000,
  maxWorkspaceResourceOcrCacheEntries: 100,
  maxDesensitizationExtraTerms: 50,
  maxDesensitizationExtraTermLength: 64,
  maxDesensitizationSupplementaryLength: 500,
  maxDesensitizationOutputStemLength: 120,
  maxDesensitizationPolicyJsonLength: 32_768,
  maxWorkspaceResourceOcrBudgetMsPerTurn: 180_000,
  maxArtifactCandidateFileBytes: 20_971_520,
  maxArtifactCandidatesPerTurn: 5,
  maxArtifactTurnTotalBytes: 52_428_800,
  maxArtifactDisplayNameLength: 200,
  maxDelegationAttachmentRefs: 8,
  maxApprovalSummaryLength: 100,
  approvalTtlMs: 30 * 60 * 1000,
  maxPendingApprovals: 16,
  maxQuestionItemsPerRequest: 8,
  maxQuestionOptionsPerItem: 8,
  maxQuestionTextLength: 20_000,
  maxQuestionLabelLength: 200,
  maxQuestionDescriptionLength: 500,
  maxQuestionAnswerTextLength: 2000,
  maxPendingQuestions: 16,
  maxExportConversationBytes: 4_194_304,
  maxExportMessages: 2000,
  maxExportMessageContentLength: 200_000,
  maxExportTitleLength: 200,
} as const);

/** At most this many knowledge bases can be searched for one question. */
export const MAX_MOUNTED_KB_IDS = 10;

export const DSH_APPROVAL_RISK_LEVELS = Object.freeze(['low', 'medium', 'high'] as const);
export const DSH_APPROVAL_GRANTS = Object.freeze(['session', 'workspace'] as const);
export const DSH_BRIDGE_ACCESS_MODES = Object.freeze(['view-only', 'workspace-write', 'full'] as const);
export const DSH_DESENSITIZATION_OUTPUT_FORMATS = Object.freeze([
  'txt',
  'md',
  'pdf',
  'docx',
  'xlsx',
] as const);
export const DESENSITIZATION_SETTINGS_KEYS = Object.freeze([
  'maskChar',
  'extraTerms',
  'supplementary',
  'outputStem',
  'outputFormat',
  'beautifyLayout',
  'policyJson',
] as const);
export const DSH_ARTIFACT_OPS = Object.freeze(['list-candidates', 'decide', 'stage-cloud-artifact'] as const);
export const DSH_ARTIFACT_DECISIONS = Object.freeze(['reject', 'create', 'overwrite'] as const);
/** Files from a cloud task have no turn of their own: they get a turn id that begins with this text. */
export const CLOUD_TASK_TURN_PREFIX = 'clouddel:';
/** The line that names undelivered files in a turn's notice begins with this text. */
export const MISSING_FILES_NOTICE_START = '没有交付';

export const LOCAL_TOOL_ID_PATTERN = /^[a-z][a-z0-9_]{0,63}$/;
export const DELEGATION_CAPABILITY_ID_PATTERN = /^legal\.[a-z0-9]+(\.[a-z0-9-]+)+$/;

/** True for a valid id in a request or event: not empty, not too long, and without white space. */
export function isDtoId(value: unknown): value is string {
  return isIdentifier(value, DSH_BRIDGE_LIMITS.maxIdLength);
}

export interface DshBridgeError {
  readonly code: DshBridgeErrorCode;
  /** In Chinese if the page shows the message to the user, otherwise in English. */
  readonly message: string;
  readonly retryable: boolean;
}

export type DshBridgeResult<T = unknown> =
  { readonly ok: true; readonly value: T } | { readonly ok: false; readonly error: DshBridgeError };

export type DshBridgeStreamEvent =
  | { readonly kind: 'events'; readonly events: readonly DshProjectedEventDto[] }
  | { readonly kind: 'stream-error'; readonly code: string; readonly message: string }
  | { readonly kind: 'stream-end' };

export interface DshBridgeEventEnvelope {
  readonly subscriptionId: string;
  readonly event: DshBridgeStreamEvent;
}
