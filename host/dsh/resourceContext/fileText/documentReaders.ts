// Runs the processes that read documents. A document may take minutes or need more memory than there is: even a file of
// 100 KB can unpack to a huge text. In a separate process, such a document can't harm the application. After a
// document, the process waits for the next one, because starting a process takes longer than reading most documents.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { createAwakeClock } from '../../../common/awakeClock.ts';
import { realClock } from '../../../common/clock.ts';
import type { ReaderTasks } from './readerProcess.ts';

const TIME_LIMIT_MS = 60_000;
const IDLE_TIMEOUT_MS = 60_000;

export interface DocumentReadersDeps {
  /** The folder of the application's package.json. */
  appPath(): string;
  readonly readerScript: string;
  /** A process ends if its JavaScript heap needs more than this. */
  readonly maxHeapMb?: number;
  /** A process also ends if it uses more memory than this in total, which includes buffers and pictures. */
  readonly maxTotalMb?: number;
  /** The time limit for each task. If a task takes longer, its process is killed. */
  readonly timeLimitMs?: number;
}

/**
 * Runs a task in the reader process. Don't start the next task before this one has ended. Returns null if the process
 * ended during the task. Throws if only the task failed.
 */
export type RunReaderTask = <Name extends keyof ReaderTasks>(
  task: Name,
  input: Parameters<ReaderTasks[Name]>[0],
) => Promise<Awaited<ReturnType<ReaderTasks[Name]>> | null>;

type Reader = ReturnType<typeof startReader>;

/** Returns a function that calls `work` with a reader process. Nothing else uses this process until `work` ends. */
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
  const clock = createAwakeClock(realClock);
  const endController = new AbortController();
  let isBusy = false;
  let idleTimer: NodeJS.Timeout | undefined;

  function kill(): void {
    endController.abort();
    child.kill('SIGKILL');
  }

  // Kills the reader process when the application ends. A busy reader process wouldn't notice the end of the
  // application.
  process.once('exit', kill);
  child.once('exit', () => process.off('exit', kill));
  // "disconnect" is emitted after the last answer has arrived. "exit" may be emitted earlier.
  child.once('disconnect', () => endController.abort());
  child.on('error', () => endController.abort());

  const runTask: RunReaderTask = async (task, input) => {
    isBusy = true;
    const timer = clock.setTimeout(kill, timeLimitMs);
    const nextMessage = once(child, 'message', { signal: endController.signal }).catch(() => [null]);
    child.send({ task, given: input }, (error) => error && endController.abort());
    const [reply] = await nextMessage;
    clock.clearTimeout(timer);
    if (reply === null) return null;
    isBusy = false;
    if (reply.failure !== undefined) throw new Error(reply.failure);
    return reply.answer;
  };

  return {
    runTask,
    kill,
    isFree: () => !isBusy && !endController.signal.aborted,
    /** Ends the process if it isn't used for some time. A waiting process doesn't keep the application running. */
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
