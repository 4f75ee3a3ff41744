// Decides whether an answer with unverified citations is shown as complete with a notice, or as partial.
import { isBlank } from '../simpleValues.ts';

export interface FailedGateOutcome {
  readonly terminal: 'completed' | 'partial';
  readonly degradeNotice: string | null;
}

export function resolveCitationGateDegrade(input: {
  readonly degradeEnabled: boolean;
  readonly notice: string;
}): FailedGateOutcome {
  return input.degradeEnabled && !isBlank(input.notice)
    ? { terminal: 'completed', degradeNotice: input.notice }
    : { terminal: 'partial', degradeNotice: null };
}
