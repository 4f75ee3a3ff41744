// Starts the document worker before it is needed, so that the user's first document doesn't wait for it.
import { type Clock, realClock } from '../../common/clock.ts';
import { documentToolsLogger, type LogDelegate } from './logger.ts';
import type { DocumentWorkerSource } from './sharedManager.ts';

const DEFAULT_DELAY_MS = 3000;

export interface PrewarmDeps {
  readonly getWorker: DocumentWorkerSource;
  readonly env?: NodeJS.ProcessEnv;
  readonly clock?: Clock;
  readonly logger?: LogDelegate;
}

export function scheduleDocumentWorkerPrewarm(deps: PrewarmDeps): void {
  const { env = process.env, clock = realClock } = deps;
  const delay = resolveDocumentWorkerPrewarmDelayMs(env.MORVELIN_DOC_WORKER_PREWARM_DELAY_MS);
  if (delay === null) return;
  const timer = clock.setTimeout(() => void prewarm(deps), delay);
  (timer as Partial<NodeJS.Timeout>).unref?.();
}

/** Returns how long to wait before the worker is started, or null if the setting turns the early start off. */
export function resolveDocumentWorkerPrewarmDelayMs(raw = ''): number | null {
  const setting = raw.trim().toLowerCase();
  if (['off', 'false', 'disabled'].includes(setting)) return null;
  const delay = setting === '' ? Number.NaN : Number(setting);
  if (delay === 0) return null;
  return delay > 0 && Number.isFinite(delay) ? Math.floor(delay) : DEFAULT_DELAY_MS;
}

async function prewarm({ getWorker, logger: delegate }: PrewarmDeps): Promise<void> {
  const logger = documentToolsLogger(delegate, 'service');
  const manager = getWorker();
  if (manager === null) {
    logger.warn('document worker prewarm skipped: worker manager unavailable');
    return;
  }
  if (manager.status().running) return;
  try {
    const call = await manager.ensure();
    await call('ping');
    logger.info('document worker prewarmed: cold start done before first user action');
  } catch {
    logger.warn('document worker prewarm failed silently; next real call retries naturally');
  }
}
