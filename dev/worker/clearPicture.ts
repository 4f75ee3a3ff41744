// Pictures as the recognition of text reads them best: upright, evenly lit, and without the lines of tables.
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';

/** The picture as it came where it can't be opened, or where nobody waits any more. */
export async function clearPicture(picture: Uint8Array, signal: AbortSignal): Promise<Uint8Array> {
  if (signal.aborted) return picture;
  // A large picture takes seconds, in which the worker answers others.
  const thread = new Worker(new URL('./clearPicture/thread.ts', import.meta.url), { workerData: picture });
  try {
    const [cleared] = await once(thread, 'message', { signal });
    return cleared ?? picture;
  } catch {
    return picture;
  } finally {
    await thread.terminate();
  }
}
