// Makes sure that writes to the same path run one after another, in the order of their requests.
import type { StoreContext } from './context.ts';

/** Makes async functions a type error: an operation that holds a lock must not wait for anything. */
export type NotPromise<T> = T extends PromiseLike<unknown> ? never : T;

/**
 * Waits for the earlier writes to the same absolute path, then runs the operation. The operation must be synchronous,
 * so that nothing else can change the store between its checks and its changes. Before the operation, `prepare` may
 * take its time. The operation gets its result.
 */
export function withTargetLock<T, Prepared = undefined>(
  { targetLocks }: StoreContext,
  target: string,
  operation: (prepared: Prepared) => NotPromise<T>,
  prepare?: () => Promise<Prepared>,
): Promise<T> {
  const result = Promise.resolve(targetLocks.get(target))
    .then(prepare as () => Promise<Prepared>)
    .then<T>(operation);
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
