// Stores what the latest prompt of each session has chosen, for example a runtime. If there are too many sessions, the
// one with the oldest prompt is removed.
import { isFilled, isTextUpTo } from '#shared/simpleValues.ts';
import { dropOldest } from '../../common/dropOldest.ts';

const MAX_SESSIONS = 64;
const MAX_ID_LENGTH = 128;

export function createSessionTable<Choice>() {
  /** Sorted by the time of the latest prompt, the oldest first. */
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
