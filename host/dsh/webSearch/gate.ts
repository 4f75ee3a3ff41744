// A rigorous answer stands on statutes, so its turn is sent back once when it looks on the web first.
import type { DshTurnContextSnapshot } from '../turnContext/turnContext.ts';

export function resolveWebSearchGate(turn: {
  readonly answerMode: DshTurnContextSnapshot['answerMode'];
  /** Searches for statutes that were allowed, whatever they found. */
  readonly legalAttempts: number;
  readonly legalFirstDeniedOnce: boolean;
}): { readonly allow: true } | { readonly allow: false; readonly code: 'WEB_SEARCH_LEGAL_FIRST' } {
  const { answerMode, legalAttempts, legalFirstDeniedOnce } = turn;
  const isTooEarly = answerMode === 'rigorous' && legalAttempts === 0 && !legalFirstDeniedOnce;
  return isTooEarly ? { allow: false, code: 'WEB_SEARCH_LEGAL_FIRST' } : { allow: true };
}
