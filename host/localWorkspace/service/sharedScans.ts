// Runs one scan per workspace at a time. Everybody who asks for a scan meanwhile shares the next one.
import type { WorkspaceScanSummary } from '#shared/workspaceRecords.ts';
import type { WorkspaceRequest } from '../store/records.ts';

/** Scans the workspace. If `interruption` rejects while the scan waits for a file to be fetched, the scan must end. */
type Scan = (request: WorkspaceRequest, interruption: Promise<never>) => Promise<WorkspaceScanSummary>;

interface RunningScan {
  /** Resolves when this scan has ended, even if it failed. */
  readonly ended: Promise<void>;
  readonly interrupt: (reason: Error) => void;
  next?: Promise<WorkspaceScanSummary>;
}

export function shareScans(scan: Scan): (request: WorkspaceRequest) => Promise<WorkspaceScanSummary> {
  const runningScans = new Map<string, RunningScan>();

  function start(key: string, request: WorkspaceRequest): Promise<WorkspaceScanSummary> {
    const { promise: interruption, reject: interrupt } = Promise.withResolvers<never>();
    // Avoids an unhandled rejection: the scan listens to this promise only while it waits for a file.
    interruption.catch(() => {});
    const result = scan(request, interruption);
    const handleEnd = () => {
      if (!running.next) runningScans.delete(key);
    };
    const running: RunningScan = { ended: result.then(handleEnd, handleEnd), interrupt };
    runningScans.set(key, running);
    // If this scan fails or is interrupted, its callers get the result of the next scan, if there is one.
    return result.catch((error) => running.next ?? Promise.reject(error));
  }

  return (request) => {
    const key = JSON.stringify([request.ownerScope, request.workspaceId]);
    const running = runningScans.get(key);
    if (!running) return start(key, request);
    running.next ??= running.ended.then(() => start(key, request));
    running.interrupt(new Error('SCAN_INTERRUPTED'));
    return running.next;
  };
}
