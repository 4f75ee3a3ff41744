// Calls the engine, and turns its errors into results for the page.
import type { DshBridgeResult } from '#shared/protocol/bridgeTables.ts';
import { pause } from '../../common/clock.ts';
import { errorText } from '../../common/errorText.ts';
import { SidecarAuthError, SidecarRpcError } from '../sidecarProtocol.ts';
import type { Bridge } from './bridge.ts';
import type { EngineClient } from './deps.ts';
import { err, sanitizeCode } from './results.ts';
import { ensureManagerWatcher } from './runtimeWatcher.ts';

const MIN_POLL_MS = 50;
const DEFAULT_POLL_MS = 400;

/** Returns null unless the engine is ready. Don't keep the client: each start of the engine creates a new one. */
export function requireClient(bridge: Bridge): EngineClient | null {
  ensureManagerWatcher(bridge);
  return bridge.deps.getManager()?.getClient() ?? null;
}

/**
 * Tries to start the engine again if its state is `degraded`: it has failed to start, and the cause may be gone by now.
 */
export function retryFailedEngine({ deps }: Bridge): void {
  const manager = deps.getManager();
  if (manager?.health().status === 'degraded') void manager.retry();
}

/** Calls `check` again and again until it returns a result. Returns null if `waitMs` pass without a result. */
export async function waitFor<T>(
  { clock }: Bridge,
  check: () => T | null,
  waitMs = 0,
  pollMs = DEFAULT_POLL_MS,
): Promise<T | null> {
  const deadline = clock.now() + Math.max(0, waitMs);
  for (;;) {
    const found = check();
    if (found !== null || clock.now() >= deadline) return found;
    await pause(Math.max(MIN_POLL_MS, pollMs), clock);
  }
}

export async function callSidecar<T>(
  { logger }: Bridge,
  label: string,
  operation: () => Promise<T>,
): Promise<DshBridgeResult<T>> {
  try {
    return { ok: true, value: await operation() };
  } catch (error) {
    if (error instanceof SidecarAuthError)
      return err('runtime-unavailable', 'sidecar authentication unavailable', true);
    if (error instanceof SidecarRpcError) {
      const code = sanitizeCode(error.code);
      logger.warn(`dsh.${label} rpc failed: ${code}`);
      return err('sidecar-rpc-failed', `sidecar rpc failed (${code})`, false);
    }
    logger.error(`dsh.${label} internal: ${errorText(error)}`);
    return err('internal-error', 'internal error', false);
  }
}

/** Stops the session's running turn. Returns null if the engine isn't ready. */
export async function cancelAtEngine(bridge: Bridge, sessionId: string) {
  const client = requireClient(bridge);
  return client && callSidecar(bridge, 'cancel', () => client.sessionCancel(sessionId));
}
