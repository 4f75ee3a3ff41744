/** For after each addition to what may hold only so many: the one that was added first gives way. */
export function dropOldest(entries: Map<string, unknown> | Set<string>, limit: number): void {
  const [oldest] = entries.keys();
  if (entries.size > limit) entries.delete(oldest);
}
