// The one manager of the document worker, which all tools share. Whoever may start the worker asks a source from here;
// the others look whether there is a manager.
import { createSlot } from '../../common/sharedSlot.ts';
import { type DocumentWorkerLaunch, defaultWorkerLaunch } from './launch.ts';
import { createDocumentWorkerManager, type DocumentWorkerManager } from './manager.ts';

/** The worker loads its libraries with the first start, which takes long on a slow disk. */
const STARTUP_TIMEOUT_MS = 60_000;

const sharedSlot = createSlot<DocumentWorkerManager>('first');
export const getSharedDocumentWorkerManager = sharedSlot.get;
let isEnding = false;

/** The first one stays. Gives the one that is in force afterwards. */
export function registerSharedDocumentWorkerManager(manager: DocumentWorkerManager): DocumentWorkerManager {
  sharedSlot.register(manager);
  return sharedSlot.get() ?? manager;
}

/** Null where the worker can't be had. */
export type DocumentWorkerSource = () => DocumentWorkerManager | null;

export interface WorkerLocations {
  /** See `defaultWorkerLaunch`. */
  readonly checkoutRoot?: string;
  readonly workerRootDir?: () => string | null;
  /** Null in a development run. */
  readonly workerLaunch?: () => DocumentWorkerLaunch | null;
}

/** Makes the shared manager at the first use that can. */
export function createDocumentWorkerSource(locations: WorkerLocations): DocumentWorkerSource {
  const { checkoutRoot = process.cwd(), workerRootDir, workerLaunch } = locations;
  return () => {
    if (sharedSlot.get() === null && !isEnding) {
      try {
        const launch = workerLaunch?.() ?? defaultWorkerLaunch(checkoutRoot, { rootDir: workerRootDir?.() });
        sharedSlot.register(createDocumentWorkerManager(launch, { startupTimeoutMs: STARTUP_TIMEOUT_MS }));
      } catch {
        return null;
      }
    }
    return sharedSlot.get();
  };
}

/** For the application's end: whoever is still at work starts no other worker meanwhile. */
export async function shutdownSharedDocumentWorker(timeoutMs: number): Promise<void> {
  isEnding = true;
  await sharedSlot.get()?.shutdown(timeoutMs);
  sharedSlot.reset();
}
