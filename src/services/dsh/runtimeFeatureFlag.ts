// Decides whether the user sees an answer as checked by the citation gate, or the original answer for comparison. While
// the gate is on, only test accounts in development runs can see the original.

export type AnswerVersion = 'original' | 'gated';

export interface GateModeRequest {
  readonly gateEnabled: boolean;
  readonly requestedSlot: AnswerVersion;
  readonly production: boolean;
  readonly isTestAccount: boolean;
}

export interface GateModeDecision {
  readonly effectiveGate: boolean;
  readonly slot: AnswerVersion;
  readonly comparisonAllowed: boolean;
  readonly reason:
    | 'gate-off-flag'
    | 'production-forces-gated'
    | 'non-test-account-forces-gated'
    | 'comparison-original-test-only'
    | 'gate-on';
}

export function resolveGateMode(request: GateModeRequest): GateModeDecision {
  const gated = { effectiveGate: true, slot: 'gated', comparisonAllowed: false } as const;
  if (!request.gateEnabled) return { ...gated, effectiveGate: false, reason: 'gate-off-flag' };
  if (request.requestedSlot !== 'original') return { ...gated, comparisonAllowed: true, reason: 'gate-on' };
  if (request.production) return { ...gated, reason: 'production-forces-gated' };
  if (!request.isTestAccount) return { ...gated, reason: 'non-test-account-forces-gated' };
  return {
    effectiveGate: false,
    slot: 'original',
    comparisonAllowed: true,
    reason: 'comparison-original-test-only',
  };
}
