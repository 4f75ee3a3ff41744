// The processes that read documents. A document can take minutes, or more memory than there is: a file of 100 KB can unpack
// to a text at which the whole process ends. So it costs a process of its own, and never the application. One that has
// finished waits for the next document, because starting another takes longer than reading most of them.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import type { ReaderTasks } from './readerProcess.ts';

const TIME_LIMIT_MS = 60_000;
const IDLE_MS = 60_000;

export interface DocumentReadersDeps {
  /** The folder of the application's package.json. */
  appPath(): string;
  /** The script of the processes. */
  readonly readerProcess: string;
  /** A process ends when its heap needs more. */
  readonly readerMemoryMb?: number;
  /** And when it takes more in all, with what it unpacks and draws. */
  readonly readerTotalMb?: number;
  /** For each thing that a process is asked for. */
  readonly timeLimitMs?: number;
}

/** Has the process do one task after the other. Null when it ended over one; fails when only the task did. */
export type AskReader = <Name extends keyof ReaderTasks>(
  task: Name,
  given: Parameters<ReaderTasks[Name]>[0],
) => Promise<Awaited<ReturnType<ReaderTasks[Name]>> | null>;

type Reader = ReturnType<typeof startReader>;

/** What this gives lends a process to one piece of work at a time. */
export function createDocumentReaders(deps: DocumentReadersDeps) {
  let idle: Reader[] = [];

  return async <T>(work: (ask: AskReader) => Promise<T>): Promise<T> => {
    idle = idle.filter((reader) => reader.isFree());
    const reader = idle.pop() ?? startReader(deps);
    reader.wake();
    try {
      return await work(reader.ask);
    } finally {
      if (reader.isFree()) {
        reader.rest();
        idle.push(reader);
      } else {
        reader.end();
      }
    }
  };
}

function startReader({
  appPath,
  readerProcess,
  readerMemoryMb = 1536,
  readerTotalMb = 3072,
  timeLimitMs = TIME_LIMIT_MS,
}: DocumentReadersDeps) {
  const child = fork(readerProcess, [appPath(), `${readerTotalMb * 1024 * 1024}`], {
    execArgv: [`--max-old-space-size=${readerMemoryMb}`],
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  const gone = new AbortController();
  let isBusy = false;
  let restTimer: NodeJS.Timeout | undefined;

  function end(): void {
    gone.abort();
    child.kill('SIGKILL');
  }

  // A process that works doesn't notice that the application has ended.
  process.once('exit', end);
  child.once('exit', () => process.off('exit', end));
  // Comes after the last answer, however long that is; the end of the process may come before.
  child.once('disconnect', () => gone.abort());
  child.on('error', () => gone.abort());

  const ask: AskReader = async (task, given) => {
    isBusy = true;
    const timer = setTimeout(end, timeLimitMs);
    const answered = once(child, 'message', { signal: gone.signal }).catch(() => [null]);
    child.send({ task, given }, (error) => error && gone.abort());
    const [reply] = await answered;
    clearTimeout(timer);
    if (reply === null) return null;
    isBusy = false;
    if (reply.failure !== undefined) throw new Error(reply.failure);
    return reply.answer;
  };

  return {
    ask,
    end,
    isFree: () => !isBusy && !gone.signal.aborted,
    /** Lets the application end meanwhile. */
    rest(): void {
      child.unref();
      child.channel?.unref();
      restTimer = setTimeout(end, IDLE_MS).unref();
    },
    wake(): void {
      clearTimeout(restTimer);
      child.ref();
      child.channel?.ref();
    },
  };
}
