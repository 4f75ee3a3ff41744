// How often something has happened in a turn. What was counted until the turn ended goes with it; what came later
// belongs to the next one, although the news of the end may arrive after it.

export function createTurnCounts(now: () => number) {
  const timesByKey = new Map<string, readonly number[]>();
  return {
    add(key: string): void {
      timesByKey.set(key, [...(timesByKey.get(key) ?? []), now()]);
    },
    of: (key: string): number => timesByKey.get(key)?.length ?? 0,
    clear(key: string, endedAt = Number.POSITIVE_INFINITY): void {
      const later = timesByKey.get(key)?.filter((time) => time > endedAt) ?? [];
      if (later.length > 0) timesByKey.set(key, later);
      else timesByKey.delete(key);
    },
  };
}
