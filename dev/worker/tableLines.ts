// Pictures of tables without the tables' lines, on which the recognition of text fails.
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';

/** The picture as it came where there is no table on it, or where nobody waits any more. */
export async function withoutTableLines(picture: Uint8Array, signal: AbortSignal): Promise<Uint8Array> {
  if (signal.aborted) return picture;
  // A large picture takes seconds, in which the worker answers others.
  const thread = new Worker(new URL('./tableLines/thread.ts', import.meta.url), { workerData: picture });
  try {
    const [erased] = await once(thread, 'message', { signal });
    return erased ?? picture;
  } catch {
    return picture;
  } finally {
    await thread.terminate();
  }
}
