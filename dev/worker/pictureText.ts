// The text on pictures, read by a process of its own: it can be ended in the middle of one, and takes nobody along.
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import { WorkFailure } from './failure.ts';

const PROGRAM = path.join(import.meta.dirname, 'pictureText/process.ts');
const QUIET_MS = 60_000;

let reader: ChildProcess | null = null;
let quiet: NodeJS.Timeout;
let last: Promise<unknown> = Promise.resolve();

/** One picture after the other: each takes several processors. */
export function textOnPicture(picture: Uint8Array, signal: AbortSignal): Promise<string> {
  const text = last.then(() => read(picture, signal));
  last = text.catch(() => {});
  return text;
}

async function read(picture: Uint8Array, signal: AbortSignal): Promise<string> {
  signal.throwIfAborted();
  clearTimeout(quiet);
  if (!reader?.connected) {
    reader = fork(PROGRAM, { serialization: 'advanced', stdio: ['ignore', 'ignore', 'inherit', 'ipc'] });
    // One that can't be started says so twice, and only the first time somebody listens.
    reader.on('error', () => {});
  }
  const over = new AbortController();
  const whileWaiting = { signal: AbortSignal.any([signal, over.signal]) };
  try {
    reader.send(picture);
    const [text] = await Promise.race([
      once(reader, 'message', whileWaiting),
      // Somebody has killed it, or there was too little memory.
      once(reader, 'exit', whileWaiting).then(() => {
        throw new WorkFailure('provider_unavailable');
      }),
    ]);
    if (text === null) throw new WorkFailure('parse_failed');
    quiet = setTimeout(endReader, QUIET_MS);
    return text;
  } catch (error) {
    endReader();
    throw error;
  } finally {
    over.abort();
  }
}

function endReader(): void {
  reader?.kill('SIGKILL');
  reader = null;
}
