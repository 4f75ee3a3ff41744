// Writes to one path run one after the other, in the order in which they were asked for.
import type { StoreContext } from './context.ts';

/** No promise: what runs under a lock must do all its work at once. */
type NotPromise<T> = T extends PromiseLike<unknown> ? never : T;

/**
 * Waits for the earlier writes to the same absolute path, then runs the operation. An operation must do all its
 * work at once, without waiting: so nothing else of the store can run between its checks and its changes.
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
 * Finds the place to write to, waits for its turn there and finds the place again: meanwhile the workspace may have
 * been deleted or the file renamed. What the search refuses is refused both times.
 */
export async function writeUnderLock<FoundLocation extends { readonly target: string }, T>(
  context: StoreContext,
  locate: () => FoundLocation,
  write: (location: FoundLocation) => NotPromise<T>,
): Promise<T> {
  return withTargetLock<T>(context, locate().target, () => {
    // Saved later, what a scan has gathered would come between the change of a file and its record.
    context.database.gathered.saveBeforeOthers();
    return write(locate());
  });
}
