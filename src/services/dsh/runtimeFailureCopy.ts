// The situations in which the local agent can't answer, each with a message for the user and error codes. Two functions
// find out which situation it is.
import type { DshBridgeErrorCode } from './protocol/bridgeTables.ts';
import { ownValue } from './simpleValues.ts';

export interface DshRuntimeFailureCopyEntry {
  readonly scenario: DshRuntimeFailureScenario;
  readonly userCopy: string;
  readonly bridgeCode: DshBridgeErrorCode;
  readonly turnFailureCode: string;
  readonly selfHeal: boolean;
  readonly userAction: 'wait' | 'retry' | 'relogin' | 'check-network';
}

export type DshRuntimeFailureScenario =
  | 'starting'
  | 'runtime-down'
  | 'auth-expired'
  | 'network'
  | 'turn-interrupted'
  | 'turn-hang'
  | 'auto-retried'
  | 'unknown';

type FailureRow = readonly [
  DshRuntimeFailureScenario,
  userCopy: string,
  DshBridgeErrorCode,
  turnFailureCode: string,
  selfHeal: boolean,
  DshRuntimeFailureCopyEntry['userAction'],
];

const ROWS: readonly FailureRow[] = [
  ['starting', '服务正在启动中，请稍候重试', 'runtime-unavailable', 'DSH_STARTING', true, 'wait'],
  [
    'runtime-down',
    '服务暂不可用，已尝试自动恢复；请稍后重试，若持续出现请重启应用',
    'runtime-unavailable',
    'DSH_RUNTIME_UNAVAILABLE',
    true,
    'retry',
  ],
  ['auth-expired', '登录状态已失效，请重新登录后再试', 'auth-required', 'DSH_AUTH_EXPIRED', false, 'relogin'],
  [
    'network',
    '网络异常，请检查网络后重试',
    'gateway-unreachable',
    'DSH_GATEWAY_UNAVAILABLE',
    true,
    'check-network',
  ],
  [
    'turn-interrupted',
    '本轮回答中断，可点击重新生成重试',
    'sidecar-rpc-failed',
    'DSH_RUNTIME_UNAVAILABLE',
    false,
    'retry',
  ],
  [
    'turn-hang',
    '本轮回答长时间无响应已停止，可点击重新生成重试',
    'runtime-unavailable',
    'DSH_TURN_HANG_TIMEOUT',
    false,
    'retry',
  ],
  [
    'auto-retried',
    '服务短暂不可用已自动恢复，刚才的操作可能未完成，请重试',
    'runtime-unavailable',
    'DSH_AUTO_RECOVERED',
    true,
    'retry',
  ],
  ['unknown', '服务暂时不可用，请稍后重试', 'runtime-unavailable', 'DSH_STREAM_ERROR', true, 'retry'],
];

export const DSH_RUNTIME_FAILURE_COPY = Object.freeze(
  Object.fromEntries(
    ROWS.map(([scenario, userCopy, bridgeCode, turnFailureCode, selfHeal, userAction]) => [
      scenario,
      Object.freeze({ scenario, userCopy, bridgeCode, turnFailureCode, selfHeal, userAction }),
    ]),
  ) as Record<DshRuntimeFailureScenario, DshRuntimeFailureCopyEntry>,
);

/** Technical words that `userCopy` must not contain. */
export const RUNTIME_FAILURE_JARGON_TOKENS = Object.freeze([
  'DSH',
  'dsh',
  'sidecar',
  'Sidecar',
  'gateway',
  'Gateway',
  '网关',
  '凭证',
  'token',
  'Token',
  '运行时',
  'RPC',
  'rpc',
  '桥',
  'daemon',
]);

/** Returns the message and codes for a situation. If it isn't listed, returns those for "unknown". */
export function dshRuntimeFailureCopy(scenario: string): DshRuntimeFailureCopyEntry {
  return ownValue(DSH_RUNTIME_FAILURE_COPY, scenario) ?? DSH_RUNTIME_FAILURE_COPY.unknown;
}

export interface DshRuntimeGateInput {
  readonly managerStatus: string;
  /** Null when there is no gateway session. */
  readonly gatewayStatus: string | null;
  readonly canStartNewTurn: boolean;
  readonly gatewayDetail: string | null;
}

/** Returns the reason why no turn can start now. */
export function classifyDshRuntimeGate(input: DshRuntimeGateInput): DshRuntimeFailureScenario {
  const { gatewayStatus, gatewayDetail, managerStatus } = input;
  if (gatewayStatus !== null && !input.canStartNewTurn) {
    if (gatewayStatus === 'expired' || gatewayStatus === 'revoked') return 'auth-expired';
    if (gatewayStatus !== 'degraded') return 'starting';
    return gatewayDetail === 'sidecar-delivery-failed' ? 'runtime-down' : 'auth-expired';
  }
  if (['degraded', 'crashed', 'stopped'].includes(managerStatus)) return 'runtime-down';
  return managerStatus === 'starting' ? 'starting' : 'unknown';
}

export interface DshStartupPrecheckInput {
  readonly sidecarReady: boolean;
  readonly credentialState: 'absent' | 'ok' | 'auth-rejected' | 'unreachable' | 'invalid' | null;
  readonly backendReachable: boolean;
}

/**
 * Returns the most important problem that the check after the application's start has found, or null if there is none.
 */
export function classifyDshStartupPrecheck(input: DshStartupPrecheckInput): DshRuntimeFailureScenario | null {
  if (input.credentialState === 'auth-rejected') return 'auth-expired';
  if (!input.backendReachable) return 'network';
  if (!input.sidecarReady) return 'runtime-down';
  return input.credentialState === 'invalid' || input.credentialState === 'unreachable' ? 'starting' : null;
}
