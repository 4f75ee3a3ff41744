// Requests and responses between the engine's guard plug-in and the host. Before a tool call, the plug-in asks the host
// whether the engine may run it.
import { isRecord, isTextUpTo } from '#shared/simpleValues.ts';
import { toolFace } from '../tools/toolFaces.ts';
import type { BrokerDecision, ClientToolRequest } from './toolDecision.ts';

/**
 * The plug-in's entry in the table of tool packages. It names the environment variables that give the plug-in the
 * endpoint's address and token.
 */
const guardFace = toolFace('preExecuteGuard');
export const PRE_EXECUTE_GUARD_URL_ENV = guardFace.urlEnv as string;
export const PRE_EXECUTE_GUARD_TOKEN_ENV = guardFace.tokenEnv as string;

export const PRE_EXECUTE_DECISION_ENDPOINT_PATH = '/morvelin/tools/pre-execute.decide';
export const PRE_EXECUTE_DECISION_MAX_BODY_BYTES = 4096;

export const PRE_EXECUTE_DENY_REASON_RUNTIME_OWNER = 'tool request rejected: runtime owner not supported';
export const PRE_EXECUTE_DENY_REASON_INVALID_CAPABILITY =
  'tool request rejected: capability contract cannot be established';

/** At most this many characters of the engine's reason are used. */
export const REASON_MAX_LENGTH = 256;

export interface PreExecuteWireRequest {
  /** The name of the called tool, which belongs to the engine or to the host. */
  readonly toolName: string;
  /** The id of the engine session that makes the call. */
  readonly agentId?: string;
  readonly callId?: string;
  readonly reason?: string;
}

export type PreExecuteWireResponse =
  { readonly decision: 'allow' | 'ask' } | { readonly decision: 'deny'; readonly reason: string };

const FIELD_LIMITS = { toolName: 256, agentId: 256, callId: 256, reason: 4096 };

export function isPreExecuteWireRequestValid(input: unknown): input is PreExecuteWireRequest {
  return (
    isRecord(input) &&
    typeof input.toolName === 'string' &&
    input.toolName !== '' &&
    Object.entries(FIELD_LIMITS).every(
      ([field, limit]) => !Object.hasOwn(input, field) || isTextUpTo(input[field], limit),
    )
  );
}

export function preExecuteWireRequestToClientToolRequest(
  input: PreExecuteWireRequest,
  requestId: string,
): ClientToolRequest {
  const { toolName, agentId = '', callId = '', reason = '' } = input;
  return {
    requestId,
    sessionId: agentId,
    turnId: '',
    callId,
    runtimeOwner: 'dsh_pc',
    toolId: toolName,
    resourceRefs: [],
    arguments: {},
    capabilityVersion: 'dsh-pre-execute/v0',
    reason: reason.slice(0, REASON_MAX_LENGTH),
  };
}

/** Converts the decision into the response for the plug-in. Leaves out which grant or rule allowed the call. */
export function brokerDecisionToPreExecuteWireResponse(decision: BrokerDecision): PreExecuteWireResponse {
  if (decision.kind !== 'deny') return { decision: decision.kind };
  const reason =
    decision.reason === 'runtime-owner-unsupported'
      ? PRE_EXECUTE_DENY_REASON_RUNTIME_OWNER
      : PRE_EXECUTE_DENY_REASON_INVALID_CAPABILITY;
  return { decision: 'deny', reason };
}
