// Keeps the one process of the document worker: started at the first use, started anew after a crash as long as it gets
// something done in between, ended with the application.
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
/** A manager that a caller brings may have no words for the user. */
export type DocumentWorkerManager = Omit<Manager, 'needsRestart'> & Partial<Manager>;

export const RESTART_MESSAGE = '本机的文档组件接连异常退出，请重新启动应用后再试';

/** Starts nothing yet. */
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
  /** Since it last answered a call. */
  let exitsSinceAnswer = 0;
  let isShutDown = false;

  /** Goes to whatever process there is, so that a caller may keep it. */
  const call: DocumentWorkerCall = async (method, params) => {
    if (current === null) throw createUnavailableError('worker not running');
    return current.call(method, params);
  };

  function forgetIfCurrent(worker: WorkerProcess): void {
    // One that was given up may end when its successor runs already.
    if (current !== worker) return;
    current = null;
    isReady = false;
  }

  function spawnProcess(): WorkerProcess {
    try {
      makePrivateFolder(launch.rootDir);
    } catch {
      // The worker says better what it can't do without it.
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
    /** What the user reads where no worker is started any more. */
    needsRestart: () => (exitsSinceAnswer > maxRestarts ? RESTART_MESSAGE : undefined),
    /** Ends the call of the worker that works for this request of a tool. */
    cancel(requestId: string): void {
      if (isReady) current?.cancel(requestId);
    },
    /** For good. Settles when the process is gone. */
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
