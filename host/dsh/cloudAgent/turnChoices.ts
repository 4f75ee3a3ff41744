// Remembers for the running turn of each session: the cloud work that the user chose, the local tool that is used
// instead of the cloud, and whether the model has requested a cloud task.
import { hasWhiteSpace, textOrEmpty } from '#shared/simpleValues.ts';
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
    /** True if the user himself chose this cloud capability for the running turn. */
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
    /**
     * Returns the work that the user chose, and forgets it. Returns null if the model has already requested a cloud
     * task in this turn.
     */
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
