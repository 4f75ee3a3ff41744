// Stores a value for each turn, for example the settings that applied when its prompt was accepted. The latest value of
// a session can be found without the request id. If there are too many values, the oldest is removed.

export const MAX_TURN_SNAPSHOTS = 512;

export function dshTurnContextKey(sessionId: string, requestId: string): string {
  return `${sessionId}\n${requestId}`;
}

export type TurnSnapshots<T> = ReturnType<typeof createTurnSnapshots<T>>;

export function createTurnSnapshots<T>() {
  const snapshots = new Map<string, { readonly sessionId: string; readonly value: T }>();
  const latestKeys = new Map<string, string>();

  function remove(key: string): boolean {
    const sessionId = snapshots.get(key)?.sessionId;
    if (sessionId === undefined) return false;
    if (latestKeys.get(sessionId) === key) latestKeys.delete(sessionId);
    return snapshots.delete(key);
  }

  return {
    /**
     * Stores the turn's value as the latest of its session. If the turn already had a value, the new value replaces it.
     * That doesn't make the turn newer: it is removed as early as with the old value.
     */
    put(sessionId: string, requestId: string, value: T): void {
      const key = dshTurnContextKey(sessionId, requestId);
      snapshots.set(key, { sessionId, value });
      latestKeys.set(sessionId, key);
      const [oldest] = snapshots.keys();
      if (snapshots.size > MAX_TURN_SNAPSHOTS) remove(oldest);
    },
    get: (sessionId: string, requestId: string): T | null =>
      snapshots.get(dshTurnContextKey(sessionId, requestId))?.value ?? null,
    /** Returns null if the latest value was removed, even if the session has older values. */
    latest: (sessionId: string): T | null => snapshots.get(latestKeys.get(sessionId) ?? '')?.value ?? null,
    remove: (sessionId: string, requestId: string): boolean =>
      remove(dshTurnContextKey(sessionId, requestId)),
    clearSession(sessionId: string): number {
      const keys = [...snapshots.keys()].filter((key) => snapshots.get(key)?.sessionId === sessionId);
      keys.forEach(remove);
      return keys.length;
    },
    get size() {
      return snapshots.size;
    },
  };
}
