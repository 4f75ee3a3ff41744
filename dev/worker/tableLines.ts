// Pictures of tables without the tables' lines, on which the recognition of text fails.
import { Worker } from 'node:worker_threads';
import { pixelsOf } from './tableLines/pictureSize.ts';

/** A page at 600 dots an inch. Opened, each takes some ten bytes. */
const MOST_PIXELS = 36_000_000;

/** The picture as it came where there is no table on it, or where it can't be opened. */
export async function withoutTableLines(picture: Uint8Array, signal: AbortSignal): Promise<Uint8Array> {
  if (
    signal.aborted ||
    pixelsOf(Buffer.from(picture.buffer, picture.byteOffset, picture.byteLength)) > MOST_PIXELS
  )
    return picture;
  const thread = new Worker(new URL('./tableLines/thread.ts', import.meta.url), { workerData: picture });
  const stop = () => void thread.terminate();
  signal.addEventListener('abort', stop);
  try {
    return await new Promise<Uint8Array>((resolve) => {
      thread.on('message', resolve);
      thread.on('error', () => resolve(picture));
      thread.on('exit', () => resolve(picture));
    });
  } finally {
    signal.removeEventListener('abort', stop);
  }
}
