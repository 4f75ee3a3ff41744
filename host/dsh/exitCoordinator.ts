// Ends the process after running the tasks that must be done first. The tasks run at the same time, each with its own
// timeout. If the user quits repeatedly, the tasks still run only once.
import { type Clock, realClock, withTimeLimit } from '../common/clock.ts';
import { errorText } from '../common/errorText.ts';

const TIMEOUT_PREFIX = 'timeout after ';

export interface ExitTask {
  readonly name: string;
  run(): Promise<unknown>;
  readonly timeoutMs: number;
}

export interface ExitTaskOutcome {
  readonly name: string;
  readonly status: 'ok' | 'timeout' | 'failed';
  readonly detail?: string;
}

export interface ExitCoordinator {
  /** How many times the process was told to end: 0 or 1. */
  readonly exitCallCount: number;
  /** True once `coordinate` has been called. */
  readonly coordinated: boolean;
  /** Runs the tasks, then ends the process. Later calls return the result of the first call. */
  coordinate(tasks: readonly ExitTask[]): Promise<ExitTaskOutcome[]>;
}

export function createExitCoordinator(deps: { exit(): void; clock?: Clock }): ExitCoordinator {
  const { exit, clock = realClock } = deps;
  let running: Promise<ExitTaskOutcome[]> | null = null;
  let exitCallCount = 0;

  async function runTasksAndExit(tasks: readonly ExitTask[]): Promise<ExitTaskOutcome[]> {
    const outcomes = await Promise.all(tasks.map((task) => runTask(task, clock)));
    exitCallCount += 1;
    exit();
    return outcomes;
  }

  return {
    get exitCallCount() {
      return exitCallCount;
    },
    get coordinated() {
      return running !== null;
    },
    coordinate(tasks) {
      running ??= runTasksAndExit(tasks);
      return running;
    },
  };
}

async function runTask({ name, run, timeoutMs }: ExitTask, clock: Clock): Promise<ExitTaskOutcome> {
  const createTimeoutError = () => new Error(`${TIMEOUT_PREFIX}${timeoutMs}ms`);
  try {
    await withTimeLimit(Promise.resolve().then(run), timeoutMs, createTimeoutError, clock);
    return { name, status: 'ok' };
  } catch (error) {
    const detail = errorText(error);
    return { name, status: detail.startsWith(TIMEOUT_PREFIX) ? 'timeout' : 'failed', detail };
  }
}
