/** Removes the oldest entry if there are more than `limit`. Removes only one, so call this after each addition. */
export function dropOldest(entries: Map<string, unknown> | Set<string>, limit: number): void {
  const [oldest] = entries.keys();
  if (entries.size > limit) entries.delete(oldest);
}
