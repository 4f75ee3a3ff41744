// Reads the text on pictures in a separate process. This process can be killed while it is reading, and a crash doesn't
// end the document worker.
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import { WorkFailure } from './failure.ts';

const READER_SCRIPT = path.join(import.meta.dirname, 'pictureText/process.ts');
const IDLE_LIMIT_MS = 60_000;

let reader: ChildProcess | null = null;
let idleTimer: NodeJS.Timeout;
let lastReading: Promise<unknown> = Promise.resolve();

/** Reads one picture at a time, because each picture already uses several processors. */
export function textOnPicture(picture: Uint8Array, signal: AbortSignal): Promise<string> {
  const text = lastReading.then(() => recognizeText(picture, signal));
  lastReading = text.catch(() => {});
  return text;
}

async function recognizeText(picture: Uint8Array, signal: AbortSignal): Promise<string> {
  signal.throwIfAborted();
  clearTimeout(idleTimer);
  if (!reader?.connected) {
    reader = fork(READER_SCRIPT, {
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    });
    // If the process can't be started, it emits two errors. `once` handles only the first, and the second would crash
    // the worker.
    reader.on('error', () => {});
  }
  const waitAbort = new AbortController();
  const waitOptions = { signal: AbortSignal.any([signal, waitAbort.signal]) };
  try {
    reader.send(picture);
    const [text] = await Promise.race([
      once(reader, 'message', waitOptions),
      // The process has ended, for example because the computer had too little memory.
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
    waitAbort.abort();
  }
}

function endReader(): void {
  reader?.kill('SIGKILL');
  reader = null;
}
