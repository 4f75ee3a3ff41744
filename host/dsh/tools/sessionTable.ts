// What a session's newest prompt chose for the tools. Prompts of other sessions push it out in the end: nothing else
// tells that a session is over.
import { isFilled, isTextUpTo } from '../../../src/services/dsh/text.ts';

const MAX_SESSIONS = 64;
const MAX_ID_LENGTH = 128;

export function createSessionTable<Choice>() {
  const entries = new Map<string, { readonly choice: Choice; readonly registeredAt: number }>();

  function oldest(): string | undefined {
    let found: string | undefined;
    let foundAt = Number.POSITIVE_INFINITY;
    for (const [sessionId, { registeredAt }] of entries)
      if (registeredAt < foundAt) [found, foundAt] = [sessionId, registeredAt];
    return found;
  }

  return {
    register(sessionId: unknown, choice: Choice) {
      if (!isChoosableId(sessionId)) return { ok: false, reason: 'invalid-session' } as const;
      if (!entries.has(sessionId) && entries.size >= MAX_SESSIONS) entries.delete(oldest() as string);
      entries.set(sessionId, { choice, registeredAt: Date.now() });
      return { ok: true } as const;
    },
    get: (sessionId: string): Choice | null => entries.get(sessionId)?.choice ?? null,
    remove: (sessionId: string): boolean => entries.delete(sessionId),
  };
}

export function isChoosableId(value: unknown): value is string {
  return isFilled(value) && isTextUpTo(value, MAX_ID_LENGTH);
}
