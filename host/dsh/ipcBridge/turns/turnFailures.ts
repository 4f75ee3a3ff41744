// The error codes and messages of turns that the bridge itself marks as failed.
import type { DshBridgeErrorCode } from '#shared/protocol/bridgeTables.ts';
import { dshRuntimeFailureCopy } from '#shared/runtimeFailureCopy.ts';
import { ownValue } from '#shared/simpleValues.ts';
import type { InjectionTerminalSummary } from '../../resourceContext/index.ts';

export interface TurnFailure {
  readonly code: string;
  readonly message: string;
}

/**
 * Its message also serves RPC failures and codes that the table below doesn't list. These still
 * differ in their error code.
 */
const INTERRUPTED = dshRuntimeFailureCopy('turn-interrupted');
const OFFLINE = dshRuntimeFailureCopy('network');

/**
 * The satisfies check rejects a key that isn't a bridge error code, while the table may leave
 * codes out.
 */
const SYNTHESIZED_TURN_FAILURES = {
  'runtime-unavailable': { code: INTERRUPTED.turnFailureCode, message: INTERRUPTED.userCopy },
  'sidecar-rpc-failed': { code: 'DSH_RPC_FAILED', message: INTERRUPTED.userCopy },
  'gateway-unreachable': { code: OFFLINE.turnFailureCode, message: OFFLINE.userCopy },
} as const satisfies { readonly [Code in DshBridgeErrorCode]?: TurnFailure };

const OTHER_TURN_FAILURE: TurnFailure = {
  code: dshRuntimeFailureCopy('unknown').turnFailureCode,
  message: INTERRUPTED.userCopy,
};

/**
 * A code without an entry gets OTHER_TURN_FAILURE, so callers needn't handle a missing result.
 */
export function synthesizedTurnFailureFor(code: string): TurnFailure {
  return ownValue<TurnFailure>(SYNTHESIZED_TURN_FAILURES, code) ?? OTHER_TURN_FAILURE;
}

/** Returns a failure if texts were withheld from the model, because the answer is then incomplete. */
export function withheldContentFailure(counts: InjectionTerminalSummary): TurnFailure | null {
  const { denied, redaction_failed: unredacted, stale, partial } = counts;
  const withheldCount = denied + unredacted + stale + partial;
  if (withheldCount === 0) return null;
  // A single denied text decides the code for the whole turn. With one denied and one unredacted
  // text, the result is needs-authorization with the count 2. With two unredacted texts and
  // nothing denied, it is redaction-failed with the count 2.
  if (unredacted > 0 && denied === 0)
    return {
      code: 'redaction-failed',
      message: `本轮有 ${unredacted} 处正文脱敏失败未注入（内容安全拦截），回答未包含该内容`,
    };
  return {
    code: 'needs-authorization',
    message: `本轮有 ${withheldCount} 处正文未获授权注入，回答未包含该内容；请在权限中开启后重试`,
  };
}
