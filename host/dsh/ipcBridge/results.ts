// Creates the results that the bridge returns to the page: successes, and errors in one common format.
import {
  DSH_BRIDGE_ERROR_CODES,
  type DshBridgeErrorCode,
  type DshBridgeResult,
} from '#shared/protocol/bridgeTables.ts';
import { dshRuntimeFailureCopy } from '#shared/runtimeFailureCopy.ts';

export type BridgeFailure = Extract<DshBridgeResult, { readonly ok: false }>;

export function ok<T>(value: T): DshBridgeResult<T> {
  return { ok: true, value };
}

export function err(code: DshBridgeErrorCode, message: string, retryable: boolean): BridgeFailure {
  return { ok: false, error: Object.freeze({ code, message, retryable }) };
}

export function notImplemented(): BridgeFailure {
  return err(DSH_BRIDGE_ERROR_CODES.NOT_IMPLEMENTED, 'channel is a reserved interface slot (S1-02)', false);
}

export function notSignedIn(): BridgeFailure {
  const { bridgeCode, userCopy } = dshRuntimeFailureCopy('auth-expired');
  return err(bridgeCode, userCopy, false);
}

export function runtimeUnavailable(): BridgeFailure {
  return err(DSH_BRIDGE_ERROR_CODES.RUNTIME_UNAVAILABLE, 'dsh sidecar runtime unavailable', true);
}

/**
 * Returns the text if it looks like a code or an id. Any other text might contain private data, so it is replaced by
 * "unknown".
 */
export function sanitizeCode(text: unknown): string {
  return typeof text === 'string' && /^[\w./-]{1,64}$/.test(text) ? text : 'unknown';
}
