// How long a launched engine may take until it reports that it is ready. The first launch has a longer limit, because
// the engine may have to unpack and compile itself.
import type { BoundedLogger } from '../boundedLog.ts';
import type { Environment } from '../runtimeConfig.ts';

export const FIRST_START_READINESS_TIMEOUT_MS_ENV = 'MORVELIN_DSH_FIRST_START_READINESS_TIMEOUT_MS';
export const DEFAULT_FIRST_START_READINESS_TIMEOUT_MS = 180_000;
export const MAX_FIRST_START_READINESS_TIMEOUT_MS = 600_000;
export const READINESS_TIMEOUT_ERROR_MESSAGE = 'readiness line not observed before timeout';

export function resolveFirstStartReadinessTimeoutMs(env: Environment = process.env): number {
  const raw = (env[FIRST_START_READINESS_TIMEOUT_MS_ENV] ?? '').trim();
  const value = /^\d+$/.test(raw) ? Number(raw) : 0;
  return value > 0
    ? Math.min(value, MAX_FIRST_START_READINESS_TIMEOUT_MS)
    : DEFAULT_FIRST_START_READINESS_TIMEOUT_MS;
}

/** Creates a function that returns the timeout for each launch: first `firstMs`, then always `usualTimeoutMs`. */
export function createNextReadinessTimeout(firstMs: number, logger: Pick<BoundedLogger, 'info'>) {
  let isFirst = true;
  return (usualTimeoutMs: number): number => {
    if (!isFirst) return usualTimeoutMs;
    isFirst = false;
    logger.info(`sidecar first-spawn readiness window: ${firstMs}ms`);
    return firstMs;
  };
}
