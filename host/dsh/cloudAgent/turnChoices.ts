// What was chosen for the running turn of each session: the professional work that the user has picked, a tool that
// works on this computer instead, and whether the model has asked for work of its own accord.
import { hasWhiteSpace, textOrEmpty } from '../../../src/services/dsh/text.ts';
import type { TurnDelegationIntent } from '../tools/toolServices.ts';
import { createTurnNotes } from '../tools/turnNotes.ts';

export type TurnChoices = ReturnType<typeof createTurnChoices>;

export function createTurnChoices(now: () => number) {
  const intents = new Map<string, TurnDelegationIntent>();
  const localTools = new Map<string, string>();
  const attempts = createTurnNotes<null>(now);

  return {
    noteIntent(intent: TurnDelegationIntent): void {
      if (textOrEmpty(intent.sessionId) !== '') intents.set(intent.sessionId, intent);
    },
    clearIntent: (sessionId: string): void => void intents.delete(sessionId),
    /** Whether the user has picked that work. */
    isChosen: (sessionId: string, capabilityId: string): boolean =>
      intents.get(sessionId)?.capabilityId === capabilityId,
    questionOf: (sessionId: string) => intents.get(sessionId)?.question ?? '',
    attachmentsOf: (sessionId: string) => intents.get(sessionId)?.attachmentRefs ?? [],
    selectionOf: (sessionId: string) => intents.get(sessionId)?.selectionSnapshot,

    noteLocalTool(sessionId: string, toolId: string): void {
      if (textOrEmpty(sessionId) !== '' && textOrEmpty(toolId) !== '') localTools.set(sessionId, toolId);
    },
    clearLocalTool: (sessionId: string): void => void localTools.delete(sessionId),
    localToolOf: (sessionId: string): string | undefined => localTools.get(sessionId),

    noteAttempt: (sessionId: string): void => attempts.add(sessionId, null),
    /** The picked work that the model hasn't asked for in the turn that ends. It is given out once. */
    takeUndelegated(sessionId: string, turnKey: string, endedAt: number): TurnDelegationIntent | null {
      const intent = intents.get(sessionId);
      intents.delete(sessionId);
      const hasAsked = attempts.of(sessionId, endedAt).length > 0;
      return !intent || hasAsked || textOrEmpty(turnKey) === '' || hasWhiteSpace(turnKey) ? null : intent;
    },

    clearTurnTerminal(sessionId: string, endedAt: number): void {
      attempts.clear(sessionId, endedAt);
      intents.delete(sessionId);
      localTools.delete(sessionId);
    },
    disposeAll(): void {
      for (const choices of [intents, localTools]) choices.clear();
    },
  };
}
