// What a session's newest prompt chose for the tools. Prompts of other sessions push it out in the end: nothing else
// tells that a session is over.
import { isFilled, isTextUpTo } from '../../../src/services/dsh/text.ts';
import { dropOldest } from '../../common/dropOldest.ts';

const MAX_SESSIONS = 64;
const MAX_ID_LENGTH = 128;

export function createSessionTable<Choice>() {
  /** The session whose prompt came last stands last. */
  const choiceBySession = new Map<string, Choice>();

  return {
    register(sessionId: unknown, choice: Choice) {
      if (!isValidId(sessionId)) return { ok: false, reason: 'invalid-session' } as const;
      choiceBySession.delete(sessionId);
      choiceBySession.set(sessionId, choice);
      dropOldest(choiceBySession, MAX_SESSIONS);
      return { ok: true } as const;
    },
    get: (sessionId: string): Choice | null => choiceBySession.get(sessionId) ?? null,
    remove: (sessionId: string): boolean => choiceBySession.delete(sessionId),
  };
}

export function isValidId(value: unknown): value is string {
  return isFilled(value) && isTextUpTo(value, MAX_ID_LENGTH);
}
