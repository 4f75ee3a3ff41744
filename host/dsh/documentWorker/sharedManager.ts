// All tools share one manager of the document worker. `createDocumentWorkerSource` is for code that may create the
// manager. `getSharedDocumentWorkerManager` only returns an existing one.
import { createAwakeClock } from '../../common/awakeClock.ts';
import { realClock } from '../../common/clock.ts';
import { createSlot } from '../../common/sharedSlot.ts';
import { type DocumentWorkerLaunch, defaultWorkerLaunch } from './launch.ts';
import { createDocumentWorkerManager, type DocumentWorkerManager } from './manager.ts';

/** How long the worker may take to start. On a slow disk, loading its libraries for the first time takes long. */
const STARTUP_TIMEOUT_MS = 60_000;

const sharedSlot = createSlot<DocumentWorkerManager>('first');
export const getSharedDocumentWorkerManager = sharedSlot.get;
let isEnding = false;

/** Makes this manager the shared one, unless there is one already. Returns the shared manager. */
export function registerSharedDocumentWorkerManager(manager: DocumentWorkerManager): DocumentWorkerManager {
  sharedSlot.register(manager);
  return sharedSlot.get() ?? manager;
}

/** Returns the manager of the document worker, or null if the worker can't be used. */
export type DocumentWorkerSource = () => DocumentWorkerManager | null;

export interface WorkerLocations {
  /** The folder with the source code, where a development run finds the worker. */
  readonly checkoutRoot?: string;
  readonly workerRootDir?: () => string | null;
  /** Returns how to start the worker of an installed application, or null in a development run. */
  readonly workerLaunch?: () => DocumentWorkerLaunch | null;
}

/** Returns a function that returns the shared manager and creates it if necessary. */
export function createDocumentWorkerSource(locations: WorkerLocations): DocumentWorkerSource {
  const { checkoutRoot = process.cwd(), workerRootDir, workerLaunch } = locations;
  return () => {
    if (sharedSlot.get() === null && !isEnding) {
      try {
        const launch = workerLaunch?.() ?? defaultWorkerLaunch(checkoutRoot, { rootDir: workerRootDir?.() });
        const clock = createAwakeClock(realClock);
        const options = { startupTimeoutMs: STARTUP_TIMEOUT_MS, clock };
        sharedSlot.register(createDocumentWorkerManager(launch, options));
      } catch {
        return null;
      }
    }
    return sharedSlot.get();
  };
}

/** Ends the worker when the application quits. From then on, tools can't start a new one. */
export async function shutdownSharedDocumentWorker(timeoutMs: number): Promise<void> {
  isEnding = true;
  await sharedSlot.get()?.shutdown(timeoutMs);
  sharedSlot.reset();
}
