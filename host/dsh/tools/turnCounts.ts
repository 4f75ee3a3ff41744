// Counts how often something has happened in the running turn, for example a search.
import { createTurnNotes } from './turnNotes.ts';

export function createPerTurnCounts(now: () => number) {
  const times = createTurnNotes<null>(now);
  return {
    add: (key: string): void => times.add(key, null),
    of: (key: string): number => times.of(key).length,
    clear: (key: string, endedAt?: number): void => void times.clear(key, endedAt),
  };
}
