// Maps the engine's failure codes to the product's.
import type { ErrorCode } from '#shared/protocol/index.ts';
import { dshRuntimeFailureCopy } from '#shared/runtimeFailureCopy.ts';
import { isFilled, ownValue } from '#shared/simpleValues.ts';
import { sanitizeDisplayText } from '../logSanitizer.ts';

export const UPSTREAM_ERROR_CODE_PREFIX = 'UPSTREAM:';
export const UPSTREAM_UNKNOWN_ERROR_CODE = `${UPSTREAM_ERROR_CODE_PREFIX}UNKNOWN`;

export const DSH_ERROR_CODE_EXACT_MAP: Readonly<Record<string, ErrorCode>> = Object.freeze({
  MISSING_CREDENTIAL: 'MODEL_AUTH_FAILED',
  AUTH_FAILED: 'MODEL_AUTH_FAILED',
  UNAUTHORIZED: 'MODEL_AUTH_FAILED',
  MODEL_AUTH_FAILED: 'MODEL_AUTH_FAILED',
  RATE_LIMITED: 'MODEL_RATE_LIMITED',
  MODEL_RATE_LIMITED: 'MODEL_RATE_LIMITED',
  TIMEOUT: 'MODEL_TIMEOUT',
  MODEL_TIMEOUT: 'MODEL_TIMEOUT',
  TOOL_NOT_ALLOWED: 'TOOL_NOT_ALLOWED',
  TOOL_INVALID_ARGS: 'TOOL_INVALID_ARGS',
  TOOL_TIMEOUT: 'TOOL_TIMEOUT',
  RESOURCE_NOT_FOUND: 'RESOURCE_NOT_FOUND',
  RESOURCE_VERSION_CONFLICT: 'RESOURCE_VERSION_CONFLICT',
  RESOURCE_PERMISSION_DENIED: 'RESOURCE_PERMISSION_DENIED',
  APPROVAL_REJECTED: 'APPROVAL_REJECTED',
  POINT_BALANCE_INSUFFICIENT: 'MODEL_POINT_BALANCE_INSUFFICIENT',
});

/**
 * Used for codes that aren't in the exact map. The first rule whose text occurs in the code decides. Upper and lower
 * case don't matter.
 */
export const DSH_ERROR_CODE_STEM_RULES: readonly (readonly [stem: string, code: ErrorCode])[] = Object.freeze(
  [
    ['auth', 'MODEL_AUTH_FAILED'],
    ['credential', 'MODEL_AUTH_FAILED'],
    ['api_key', 'MODEL_AUTH_FAILED'],
    ['apikey', 'MODEL_AUTH_FAILED'],
    ['rate', 'MODEL_RATE_LIMITED'],
    ['quota', 'MODEL_RATE_LIMITED'],
    ['429', 'MODEL_RATE_LIMITED'],
    ['tool_timeout', 'TOOL_TIMEOUT'],
    ['timeout', 'MODEL_TIMEOUT'],
    ['timed out', 'MODEL_TIMEOUT'],
    ['tool_not_allowed', 'TOOL_NOT_ALLOWED'],
    ['tool_not', 'TOOL_NOT_ALLOWED'],
    ['invalid_args', 'TOOL_INVALID_ARGS'],
    ['bad tool', 'TOOL_INVALID_ARGS'],
    ['point_balance_insufficient', 'MODEL_POINT_BALANCE_INSUFFICIENT'],
    ['积分余额不足', 'MODEL_POINT_BALANCE_INSUFFICIENT'],
  ],
);

/**
 * The host answers the engine's model calls with this code if the model can't be reached. The engine's error message
 * then contains the code.
 */
export const MODEL_UNREACHABLE_CODE = 'MORVELIN_PROXY_UPSTREAM_UNAVAILABLE';

export function toProductFailure(code: unknown, message = ''): { code: string; message: string } {
  if (!`${code} ${message}`.includes(MODEL_UNREACHABLE_CODE))
    return { code: mapDshErrorCodeToProduct(code), message: sanitizeDisplayText(message) };
  const { turnFailureCode, userCopy } = dshRuntimeFailureCopy('network');
  return { code: turnFailureCode, message: userCopy };
}

/**
 * Adds the prefix "UPSTREAM:" to unknown codes. The page gets MODEL_UPSTREAM_ERROR in place of a code with this prefix.
 */
export function mapDshErrorCodeToProduct(code: unknown): string {
  if (!isFilled(code)) return UPSTREAM_UNKNOWN_ERROR_CODE;
  const exact = ownValue(DSH_ERROR_CODE_EXACT_MAP, code);
  if (exact !== undefined) return exact;
  const lowerCase = code.toLowerCase();
  const rule = DSH_ERROR_CODE_STEM_RULES.find(([stem]) => lowerCase.includes(stem));
  return rule?.[1] ?? UPSTREAM_ERROR_CODE_PREFIX + code;
}
