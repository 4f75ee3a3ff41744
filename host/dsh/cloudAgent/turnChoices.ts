// What was chosen for the running turn of each session: the professional work that the user has picked, a tool that
// works on this computer instead, and whether the model has asked for work of its own accord.
import { hasWhiteSpace, textOrEmpty } from '../../../src/services/dsh/text.ts';
import type { TurnDelegationIntent } from '../tools/toolServices.ts';
import { createTurnNotes } from '../tools/turnNotes.ts';

export type TurnChoices = ReturnType<typeof createTurnChoices>;

export function createTurnChoices(now: () => number) {
  const intentBySession = new Map<string, TurnDelegationIntent>();
  const localToolBySession = new Map<string, string>();
  const attempts = createTurnNotes<null>(now);

  return {
    setIntent(intent: TurnDelegationIntent): void {
      if (textOrEmpty(intent.sessionId) !== '') intentBySession.set(intent.sessionId, intent);
    },
    clearIntent: (sessionId: string): void => void intentBySession.delete(sessionId),
    /** Whether the user has picked that work. */
    isChosen: (sessionId: string, capabilityId: string): boolean =>
      intentBySession.get(sessionId)?.capabilityId === capabilityId,
    questionOf: (sessionId: string) => intentBySession.get(sessionId)?.question ?? '',
    attachmentsOf: (sessionId: string) => intentBySession.get(sessionId)?.attachmentRefs ?? [],
    selectionOf: (sessionId: string) => intentBySession.get(sessionId)?.selectionSnapshot,

    setLocalTool(sessionId: string, toolId: string): void {
      if (textOrEmpty(sessionId) !== '' && textOrEmpty(toolId) !== '')
        localToolBySession.set(sessionId, toolId);
    },
    clearLocalTool: (sessionId: string): void => void localToolBySession.delete(sessionId),
    localToolOf: (sessionId: string): string | undefined => localToolBySession.get(sessionId),

    recordAttempt: (sessionId: string): void => attempts.add(sessionId, null),
    /** The picked work that the model hasn't asked for in the turn that ends. It is given out once. */
    takeUndelegated(sessionId: string, turnKey: string, endedAt: number): TurnDelegationIntent | null {
      const intent = intentBySession.get(sessionId);
      intentBySession.delete(sessionId);
      const hasAsked = attempts.of(sessionId, endedAt).length > 0;
      return !intent || hasAsked || textOrEmpty(turnKey) === '' || hasWhiteSpace(turnKey) ? null : intent;
    },

    clearTurnTerminal(sessionId: string, endedAt: number): void {
      attempts.clear(sessionId, endedAt);
      intentBySession.delete(sessionId);
      localToolBySession.delete(sessionId);
    },
    disposeAll(): void {
      for (const choices of [intentBySession, localToolBySession]) choices.clear();
    },
  };
}
