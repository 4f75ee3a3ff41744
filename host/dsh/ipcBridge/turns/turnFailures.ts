// How a turn fails that the bridge itself has to end, because nobody else will.
import type { DshBridgeErrorCode } from '../../../../src/services/dsh/protocol/bridgeTables.ts';
import { dshRuntimeFailureCopy } from '../../../../src/services/dsh/runtimeFailureCopy.ts';
import { ownValue } from '../../../../src/services/dsh/text.ts';

export interface TurnFailure {
  readonly code: string;
  readonly message: string;
}

const INTERRUPTED = dshRuntimeFailureCopy('turn-interrupted');
const OFFLINE = dshRuntimeFailureCopy('network');

const SYNTHESIZED_TURN_FAILURES = {
  'runtime-unavailable': { code: INTERRUPTED.turnFailureCode, message: INTERRUPTED.userCopy },
  'sidecar-rpc-failed': { code: 'DSH_RPC_FAILED', message: INTERRUPTED.userCopy },
  'gateway-unreachable': { code: OFFLINE.turnFailureCode, message: OFFLINE.userCopy },
} as const satisfies { readonly [Code in DshBridgeErrorCode]?: TurnFailure };

const OTHER_TURN_FAILURE: TurnFailure = {
  code: dshRuntimeFailureCopy('unknown').turnFailureCode,
  message: INTERRUPTED.userCopy,
};

export function synthesizedTurnFailureFor(code: string): TurnFailure {
  return ownValue<TurnFailure>(SYNTHESIZED_TURN_FAILURES, code) ?? OTHER_TURN_FAILURE;
}
