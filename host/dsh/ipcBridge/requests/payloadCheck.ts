// Checks each request from the page before it is handled: who sent it, and whether its payload is valid for its
// channel. The error messages don't contain values from the payload.
import { type AgentRequest, CHANNELS_WITHOUT_REQUEST_ID } from '#shared/protocol/agentRequests.ts';
import {
  type DshBridgeChannel,
  isDtoId,
  DSH_BRIDGE_LIMITS as LIMITS,
} from '#shared/protocol/bridgeTables.ts';
import { isOneOf, isSupportedProtocolVersion, normalizeFieldName } from '#shared/protocol/index.ts';
import { isRecord } from '#shared/simpleValues.ts';
import { type Caller, findCallerRefusal, type PageLike } from '../../../common/callerCheck.ts';
import type { BoundedLogger } from '../../boundedLog.ts';
import { type BridgeFailure, err, sanitizeCode } from '../results.ts';
import { CHANNEL_ALLOWED_KEYS, CHANNEL_RULES, firstRefusal } from './payloadRules.ts';

/** If the name of an unknown field contains one of these words, the error message doesn't repeat the name. */
export const SENSITIVE_KEY_STEMS: readonly string[] = Object.freeze([
  'token',
  'cookie',
  'secret',
  'password',
  'apikey',
  'authorization',
  'credential',
  'filepath',
  'path',
]);

export interface CallerCheckDeps {
  getMainWindowWebContents(): PageLike | null;
  getTrustedRendererOrigin(): string;
}

export function verifySender(
  deps: CallerCheckDeps,
  logger: Pick<BoundedLogger, 'warn'>,
  caller: Caller,
): { readonly ok: true } | BridgeFailure {
  const refusal = findCallerRefusal(caller, deps.getMainWindowWebContents(), deps.getTrustedRendererOrigin());
  if (refusal === null) return { ok: true };
  logger.warn(`dsh bridge origin rejected: ${refusal}`);
  return err('origin-rejected', 'untrusted ipc caller', false);
}

export function checkPayload<Channel extends DshBridgeChannel>(
  channel: Channel,
  input: unknown,
  measureBytes: (text: string) => number,
): { readonly ok: true; readonly input: AgentRequest<Channel> } | BridgeFailure {
  const refuseRequest = (message: string) => err('invalid-request', message, false);
  if (!isRecord(input)) return refuseRequest('request body must be an object');
  const maxBytes =
    channel === 'dsh.exportConversation' ? LIMITS.maxExportConversationBytes : LIMITS.maxTotalBytes;
  const tooLargeError = err('payload-too-large', 'request body exceeds byte limit', false);
  const tooDeepError = err('field-limit-exceeded', 'request object depth exceeds limit', false);
  let remainingLength = maxBytes;
  /**
   * Stops `JSON.stringify` as soon as the text gets too long. Otherwise huge values, or one object that is referenced
   * very often, would block the host.
   */
  function countLength(this: unknown, key: string, value: unknown): unknown {
    remainingLength -= 1 + lengthOf(value) + (Array.isArray(this) ? 0 : key.length);
    if (remainingLength < 0) throw new Error('too long');
    return value;
  }
  try {
    if (measureBytes(JSON.stringify(input, countLength)) > maxBytes) return tooLargeError;
  } catch (error) {
    if (remainingLength < 0) return tooLargeError;
    // The object is nested so deeply that `JSON.stringify` has run out of stack.
    return error instanceof RangeError ? tooDeepError : refuseRequest('request body is not serializable');
  }
  if (!withinObjectDepth(input, LIMITS.maxObjectDepth)) return tooDeepError;
  const allowedKeys: readonly string[] = CHANNEL_ALLOWED_KEYS[channel];
  const unknownKey = Object.keys(input).find((key) => !allowedKeys.includes(key));
  if (unknownKey !== undefined)
    return refuseRequest(
      isSensitiveKey(unknownKey)
        ? 'request contains sensitive field'
        : `request field not allowed: ${sanitizeCode(unknownKey)}`,
    );
  if (!isSupportedProtocolVersion(input.protocolVersion)) return refuseRequest('unsupported protocolVersion');
  if (!isOneOf(channel, CHANNELS_WITHOUT_REQUEST_ID) && !isDtoId(input.requestId))
    return refuseRequest('requestId must be a non-empty id');
  const refusal = firstRefusal<string>(CHANNEL_RULES[channel], input);
  if (refusal !== null) return err(refusal.code, refusal.message, false);
  // The checks above make sure that the input has this type.
  return { ok: true, input: input as unknown as AgentRequest<Channel> };
}

function lengthOf(value: unknown): number {
  if (typeof value === 'string' || Array.isArray(value)) return value.length;
  return ArrayBuffer.isView(value) ? value.byteLength : 0;
}

function isSensitiveKey(key: string): boolean {
  const plainKey = normalizeFieldName(key);
  return SENSITIVE_KEY_STEMS.some((stem) => plainKey.includes(stem));
}

/** Returns false if objects and arrays are nested too deeply. The value itself is level 1. */
export function withinObjectDepth(value: unknown, maxDepth: number): boolean {
  const isNested = (member: unknown) => typeof member === 'object' && member !== null;
  let level = isNested(value) ? [value as object] : [];
  for (let depth = 1; level.length > 0; depth += 1) {
    if (depth > maxDepth) return false;
    level = level.flatMap((container) => Object.values(container).filter(isNested));
  }
  return true;
}
