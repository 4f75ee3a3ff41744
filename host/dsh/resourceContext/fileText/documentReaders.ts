// The processes that read documents. A document can take minutes, or more memory than there is: a file of 100 KB can unpack
// to a text at which the whole process ends. So it costs a process of its own, and never the application. One that has
// finished waits for the next document, because starting another takes longer than reading most of them.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import type { ReaderTasks } from './readerProcess.ts';

const TIME_LIMIT_MS = 60_000;
const IDLE_TIMEOUT_MS = 60_000;

export interface DocumentReadersDeps {
  /** The folder of the application's package.json. */
  appPath(): string;
  /** The script of the processes. */
  readonly readerScript: string;
  /** A process ends when its heap needs more. */
  readonly maxHeapMb?: number;
  /** And when it takes more in all, with what it unpacks and draws. */
  readonly maxTotalMb?: number;
  /** For each thing that a process is asked for. */
  readonly timeLimitMs?: number;
}

/** Has the process do one task after the other. Null when it ended over one; fails when only the task did. */
export type RunReaderTask = <Name extends keyof ReaderTasks>(
  task: Name,
  input: Parameters<ReaderTasks[Name]>[0],
) => Promise<Awaited<ReturnType<ReaderTasks[Name]>> | null>;

type Reader = ReturnType<typeof startReader>;

/** What this gives lends a process to one piece of work at a time. */
export function createReaderPool(deps: DocumentReadersDeps) {
  let idleReaders: Reader[] = [];

  return async <T>(work: (runTask: RunReaderTask) => Promise<T>): Promise<T> => {
    idleReaders = idleReaders.filter((reader) => reader.isFree());
    const reader = idleReaders.pop() ?? startReader(deps);
    reader.wake();
    try {
      return await work(reader.runTask);
    } finally {
      if (reader.isFree()) {
        reader.becomeIdle();
        idleReaders.push(reader);
      } else {
        reader.kill();
      }
    }
  };
}

function startReader({
  appPath,
  readerScript,
  maxHeapMb = 1536,
  maxTotalMb = 3072,
  timeLimitMs = TIME_LIMIT_MS,
}: DocumentReadersDeps) {
  const child = fork(readerScript, [appPath(), `${maxTotalMb * 1024 * 1024}`], {
    execArgv: [`--max-old-space-size=${maxHeapMb}`],
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  const endController = new AbortController();
  let isBusy = false;
  let idleTimer: NodeJS.Timeout | undefined;

  function kill(): void {
    endController.abort();
    child.kill('SIGKILL');
  }

  // A process that works doesn't notice that the application has ended.
  process.once('exit', kill);
  child.once('exit', () => process.off('exit', kill));
  // Comes after the last answer, however long that is; the end of the process may come before.
  child.once('disconnect', () => endController.abort());
  child.on('error', () => endController.abort());

  const runTask: RunReaderTask = async (task, input) => {
    isBusy = true;
    const timer = setTimeout(kill, timeLimitMs);
    const nextMessage = once(child, 'message', { signal: endController.signal }).catch(() => [null]);
    child.send({ task, given: input }, (error) => error && endController.abort());
    const [reply] = await nextMessage;
    clearTimeout(timer);
    if (reply === null) return null;
    isBusy = false;
    if (reply.failure !== undefined) throw new Error(reply.failure);
    return reply.answer;
  };

  return {
    runTask,
    kill,
    isFree: () => !isBusy && !endController.signal.aborted,
    /** Lets the application end meanwhile. */
    becomeIdle(): void {
      child.unref();
      child.channel?.unref();
      idleTimer = setTimeout(kill, IDLE_TIMEOUT_MS).unref();
    },
    wake(): void {
      clearTimeout(idleTimer);
      child.ref();
      child.channel?.ref();
    },
  };
}
