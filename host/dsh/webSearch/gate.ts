// In rigorous mode, the agent should search for statutes before it searches the web. If it hasn't done so, its first
// web search in a turn is refused. Later ones are allowed.
import type { DshTurnContextSnapshot } from '../turnContext/turnContext.ts';

export function resolveWebSearchGate(turn: {
  readonly answerMode: DshTurnContextSnapshot['answerMode'];
  /** How many searches for statutes the turn has made, including those without a result. */
  readonly legalAttempts: number;
  readonly legalFirstDeniedOnce: boolean;
}): { readonly allow: true } | { readonly allow: false; readonly code: 'WEB_SEARCH_LEGAL_FIRST' } {
  const { answerMode, legalAttempts, legalFirstDeniedOnce } = turn;
  const isTooEarly = answerMode === 'rigorous' && legalAttempts === 0 && !legalFirstDeniedOnce;
  return isTooEarly ? { allow: false, code: 'WEB_SEARCH_LEGAL_FIRST' } : { allow: true };
}
