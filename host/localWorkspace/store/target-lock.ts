// Writes to one path run one after the other, in the order in which they were asked for.
import type { StoreContext } from './context.ts';

/**
 * Waits for the earlier writes to the same absolute path, then runs the operation. An operation must do all its
 * work at once, without waiting: so nothing else of the store can run between its checks and its changes.
 */
export function withTargetLock<T>(
  { targetLocks }: StoreContext,
  target: string,
  operation: () => T extends PromiseLike<unknown> ? never : T,
): Promise<T> {
  const result = Promise.resolve(targetLocks.get(target)).then<T>(operation);
  const settled = result.then(
    () => {},
    () => {},
  );
  targetLocks.set(target, settled);
  void settled.then(() => {
    if (targetLocks.get(target) === settled) targetLocks.delete(target);
  });
  return result;
}
