// Manages the process of the document worker. The process starts when it is first needed, and again after a crash.
// After several crashes without an answer in between, it isn't started any more.
import { spawn } from 'node:child_process';
import { type Clock, realClock } from '../../common/clock.ts';
import { errorText } from '../../common/errorText.ts';
import { makePrivateFolder } from '../../common/privateFolder.ts';
import { type DocumentWorkerLaunch, WORKER_MODULE, workerEnvironment } from './launch.ts';
import { documentToolsLogger, type LogDelegate } from './logger.ts';
import {
  attachWorker,
  createUnavailableError,
  type DocumentWorkerCall,
  type WorkerChild,
  type WorkerProcess,
} from './workerProcess.ts';

export interface DocumentWorkerManagerDeps {
  readonly spawnFn?: (
    command: string,
    args: readonly string[],
    options: { readonly env: NodeJS.ProcessEnv; readonly stdio: 'pipe' },
  ) => WorkerChild;
  readonly logger?: LogDelegate;
  readonly startupTimeoutMs?: number;
  readonly requestTimeoutMs?: number;
  readonly maxRestarts?: number;
  readonly clock?: Clock;
}

type Manager = ReturnType<typeof createDocumentWorkerManager>;
/** Managers made by other code, such as tests, may lack `needsRestart`. */
export type DocumentWorkerManager = Omit<Manager, 'needsRestart'> & Partial<Manager>;

export const RESTART_MESSAGE = '本机的文档组件接连异常退出，请重新启动应用后再试';

/** Doesn't start the worker: `ensure` does that. */
export function createDocumentWorkerManager(
  launch: DocumentWorkerLaunch,
  deps: DocumentWorkerManagerDeps = {},
) {
  const {
    spawnFn = (command, args, options) => spawn(command, args, { ...options, windowsHide: true }),
    startupTimeoutMs = 30_000,
    requestTimeoutMs = 180_000,
    maxRestarts = 3,
    clock = realClock,
  } = deps;
  const logger = documentToolsLogger(deps.logger, 'worker');
  let current: WorkerProcess | null = null;
  let isReady = false;
  let protocol: unknown = null;
  let starting: Promise<DocumentWorkerCall> | null = null;
  let exitsSinceAnswer = 0;
  let isShutDown = false;

  /** Calls the process that is running now. So a caller can go on using this function after a restart of the worker. */
  const call: DocumentWorkerCall = async (method, params) => {
    if (current === null) throw createUnavailableError('worker not running');
    return current.call(method, params);
  };

  function forgetIfCurrent(worker: WorkerProcess): void {
    // If another process has replaced this one already, leave the new process alone.
    if (current !== worker) return;
    current = null;
    isReady = false;
  }

  function spawnProcess(): WorkerProcess {
    try {
      makePrivateFolder(launch.rootDir);
    } catch {
      // Start the worker anyway: some of its tasks may work without the folder.
    }
    const child = spawnFn(launch.pythonBin, ['-m', WORKER_MODULE], {
      env: workerEnvironment(launch, process.env),
      stdio: 'pipe',
    });
    const worker = attachWorker(child, {
      clock,
      requestTimeoutMs,
      onAnswer() {
        exitsSinceAnswer = 0;
      },
      onExit(code, signal) {
        forgetIfCurrent(worker);
        if (isShutDown) return;
        exitsSinceAnswer += 1;
        logger.warn(
          `doc worker exited (code=${code} signal=${signal}; crashes=${exitsSinceAnswer}/${maxRestarts})`,
        );
        if (exitsSinceAnswer > maxRestarts)
          logger.error('doc worker restart budget exhausted; failing closed');
      },
    });
    return worker;
  }

  async function startWorker(): Promise<DocumentWorkerCall> {
    let worker: WorkerProcess;
    try {
      worker = spawnProcess();
    } catch (error) {
      throw createUnavailableError(`worker spawn failed: ${errorText(error)}`);
    }
    current = worker;
    const startupTimeout = Promise.withResolvers<never>();
    const timer = clock.setTimeout(
      () => startupTimeout.reject(createUnavailableError('worker startup timeout')),
      startupTimeoutMs,
    );
    try {
      ({ protocol } = await Promise.race([worker.ready, startupTimeout.promise]));
    } catch (error) {
      forgetIfCurrent(worker);
      worker.kill();
      throw error;
    } finally {
      clock.clearTimeout(timer);
    }
    isReady = current === worker;
    if (!isReady) throw createUnavailableError('worker exited during startup');
    logger.info('doc worker ready');
    return call;
  }

  return {
    async ensure(): Promise<DocumentWorkerCall> {
      if (isShutDown) throw createUnavailableError('worker shut down');
      if (isReady) return call;
      if (starting === null) {
        if (exitsSinceAnswer > maxRestarts) throw createUnavailableError('worker restart budget exhausted');
        starting = startWorker().finally(() => {
          starting = null;
        });
      }
      return starting;
    },
    status: () => ({ running: isReady, restarts: exitsSinceAnswer, protocol }),
    /** Returns a message for the user if the worker has crashed too often and isn't started any more. */
    needsRestart: () => (exitsSinceAnswer > maxRestarts ? RESTART_MESSAGE : undefined),
    /** Cancels what the worker is doing for this tool request. */
    cancel(requestId: string): void {
      if (isReady) current?.cancel(requestId);
    },
    /** Ends the worker for good, if necessary by force after `timeoutMs`. Resolves when the process has exited. */
    async shutdown(timeoutMs = 5000): Promise<void> {
      isShutDown = true;
      const worker = current;
      if (worker === null) return;
      forgetIfCurrent(worker);
      const timer = clock.setTimeout(worker.kill, timeoutMs);
      worker.requestShutdown();
      await worker.ended;
      clock.clearTimeout(timer);
      logger.info('doc worker shut down');
    },
  };
}
