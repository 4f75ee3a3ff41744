// The text on pictures, read by a process of its own: it can be ended in the middle of one, and takes nobody along.
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import { WorkFailure } from './failure.ts';

const READER_SCRIPT = path.join(import.meta.dirname, 'pictureText/process.ts');
const IDLE_LIMIT_MS = 60_000;

let reader: ChildProcess | null = null;
let idleTimer: NodeJS.Timeout;
let lastReading: Promise<unknown> = Promise.resolve();

/** One picture after the other: each takes several processors. */
export function textOnPicture(picture: Uint8Array, signal: AbortSignal): Promise<string> {
  const text = lastReading.then(() => readPicture(picture, signal));
  lastReading = text.catch(() => {});
  return text;
}

async function readPicture(picture: Uint8Array, signal: AbortSignal): Promise<string> {
  signal.throwIfAborted();
  clearTimeout(idleTimer);
  if (!reader?.connected) {
    reader = fork(READER_SCRIPT, {
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    });
    // One that can't be started says so twice, and only the first time somebody listens.
    reader.on('error', () => {});
  }
  const finished = new AbortController();
  const waitOptions = { signal: AbortSignal.any([signal, finished.signal]) };
  try {
    reader.send(picture);
    const [text] = await Promise.race([
      once(reader, 'message', waitOptions),
      // Somebody has killed it, or there was too little memory.
      once(reader, 'exit', waitOptions).then(() => {
        throw new WorkFailure('provider_unavailable');
      }),
    ]);
    if (text === null) throw new WorkFailure('parse_failed');
    idleTimer = setTimeout(endReader, IDLE_LIMIT_MS);
    return text;
  } catch (error) {
    endReader();
    throw error;
  } finally {
    finished.abort();
  }
}

function endReader(): void {
  reader?.kill('SIGKILL');
  reader = null;
}
