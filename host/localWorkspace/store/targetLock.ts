// Makes sure that writes to the same path run one after another, in the order of their requests.
import type { StoreContext } from './context.ts';

/** Makes async functions a type error: an operation that holds a lock must not wait for anything. */
type NotPromise<T> = T extends PromiseLike<unknown> ? never : T;

/**
 * Waits for the earlier writes to the same absolute path, then runs the operation. The operation must be synchronous,
 * so that nothing else can change the store between its checks and its changes.
 */
export function withTargetLock<T>(
  { targetLocks }: StoreContext,
  target: string,
  operation: () => NotPromise<T>,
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

/**
 * Runs `write` after all earlier writes to the same file. Calls `locate` before and after waiting: meanwhile the file
 * may have been renamed, or the workspace deleted.
 */
export async function writeUnderLock<FoundLocation extends { readonly target: string }, T>(
  context: StoreContext,
  locate: () => FoundLocation,
  write: (location: FoundLocation) => NotPromise<T>,
): Promise<T> {
  return withTargetLock<T>(context, locate().target, () => {
    // Saves the index changes of a running scan now. Otherwise they would be saved between the change of the file below
    // and its record in the index.
    context.database.gathered.saveBeforeOthers();
    return write(locate());
  });
}
