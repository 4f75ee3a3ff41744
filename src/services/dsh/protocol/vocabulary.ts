// Allowed values in the events and records of an agent session, such as event types, statuses and error codes.

export const PROTOCOL_VERSION = 0;
/**
 * The supported version 0 is falsy, so look it up with `includes` instead of testing whether it is
 * truthy.
 */
export const SUPPORTED_PROTOCOL_VERSIONS: readonly number[] = Object.freeze([PROTOCOL_VERSION]);

/** The application's own error codes. `ERROR_CODES` maps each code to itself. */
export const ALL_ERROR_CODES = Object.freeze([
  'SIDECAR_UNAVAILABLE',
  'SIDECAR_VERSION_MISMATCH',
  'SESSION_CREATE_FAILED',
  'SESSION_NOT_FOUND',
  'MODEL_AUTH_FAILED',
  'MODEL_RATE_LIMITED',
  'MODEL_TIMEOUT',
  'MODEL_UPSTREAM_ERROR',
  'MODEL_POINT_BALANCE_INSUFFICIENT',
  'TOOL_NOT_ALLOWED',
  'TOOL_INVALID_ARGS',
  'TOOL_TIMEOUT',
  'RESOURCE_NOT_FOUND',
  'RESOURCE_VERSION_CONFLICT',
  'RESOURCE_PERMISSION_DENIED',
  'APPROVAL_REJECTED',
  'TURN_CANCELLED',
  'EVENT_STREAM_INTERRUPTED',
] as const);

/**
 * Derived from the list, so a new code needs to be added in one place. Without `as const` this
 * would be plain `string`.
 */
export type ErrorCode = (typeof ALL_ERROR_CODES)[number];

/**
 * `Object.fromEntries` loses the exact names. The cast restores them, so
 * `ERROR_CODES.TOOL_TIMEOUT` has the type 'TOOL_TIMEOUT'.
 */
export const ERROR_CODES = Object.freeze(
  Object.fromEntries(ALL_ERROR_CODES.map((code) => [code, code])) as { readonly [Code in ErrorCode]: Code },
);

/**
 * `applySessionEvent` refuses types outside this list before it looks at anything else.
 * "resource.bound" and "resource.unbound" pass there, but have no shape in `EVENT_SHAPES`, so
 * `isDshProjectedEventDto` refuses them.
 */
export const MORVELIN_EVENT_TYPES = Object.freeze([
  'session.created',
  'resource.bound',
  'resource.unbound',
  'turn.started',
  'answer.delta',
  'answer.replace',
  'thinking.delta',
  'thinking.replace',
  'tool.proposed',
  'tool.started',
  'tool.completed',
  'approval.requested',
  'artifact.created',
  'citations.attached',
  'cloud.progress',
  'question.requested',
  'turn.completed',
  'turn.failed',
  'turn.cancelled',
] as const);

export type MorvelinEventType = (typeof MORVELIN_EVENT_TYPES)[number];

/** Events of these types must contain the id of their turn. */
export const TURN_SCOPED_EVENT_TYPES = Object.freeze([
  'turn.started',
  'answer.delta',
  'answer.replace',
  'thinking.delta',
  'thinking.replace',
  'turn.completed',
  'turn.failed',
  'turn.cancelled',
] as const);

/**
 * Once a turn has one of these statuses, `applySessionEvent` rejects further events that name it,
 * so a status listed here is final.
 */
export const TURN_TERMINAL_STATUSES = Object.freeze(['completed', 'failed', 'cancelled'] as const);
export type TurnTerminalStatus = (typeof TURN_TERMINAL_STATUSES)[number];
/**
 * 'running' stays outside the terminal list, so a running turn accepts more events. A turn without
 * a status isn't in the `turns` map at all.
 */
export type TurnStatus = 'running' | TurnTerminalStatus;

/**
 * `as const` gives the exact types, and `Object.freeze` prevents changes at run time. References
 * built from durable markers use 'workspace-file' here, and 'local' and 'read' from the next two
 * lists.
 */
export const RESOURCE_REF_KINDS = Object.freeze(['workspace-file', 'artifact', 'knowledge-base'] as const);
export const RESOURCE_REF_ORIGINS = Object.freeze(['local', 'cloud'] as const);
export const RESOURCE_REF_PERMISSIONS = Object.freeze(['read', 'write'] as const);
export const RESOURCE_BINDING_KINDS = Object.freeze(['skill', 'knowledge-base', 'resource'] as const);
export const RESOURCE_BINDING_ACCESS_MODES = Object.freeze(['read', 'invoke'] as const);
export const APPROVAL_DECISIONS = Object.freeze(['allow-once', 'reject'] as const);
