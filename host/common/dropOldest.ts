/** For after each addition to what may hold only so many: the one that was added first gives way. */
export function dropOldest(kept: Map<string, unknown> | Set<string>, limit: number): void {
  const [oldest] = kept.keys();
  if (kept.size > limit) kept.delete(oldest);
}
