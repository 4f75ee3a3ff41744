// Marks the running turns as failed if the model can't be reached. A timer starts when the engine repeats a model call
// for the last time. The timer is stopped as soon as there is a sign that the model answers.
import { isRecord } from '#shared/simpleValues.ts';
import type { TimerHandle } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';

export interface GatewayRetryWatchdogDeps {
  readonly logger: Pick<BoundedLogger, 'info' | 'warn'>;
  /** How long to wait for the model after the last retry has begun. */
  readonly graceMs: number;
  readonly setTimer: (delayMs: number, handler: () => void) => TimerHandle;
  readonly clearTimer: (handle: TimerHandle) => void;
  readonly onExpired: () => void;
}

export function createGatewayRetryWatchdog(deps: GatewayRetryWatchdogDeps) {
  const { logger, graceMs, setTimer, clearTimer, onExpired } = deps;
  /** The turns that are running while the timer runs. When all of them have ended, the timer is stopped. */
  const watchedTurns = new Set<string>();
  let activeTimer: { handle?: TimerHandle } | null = null;

  function arm(turnIds: Iterable<string>, delayMs: number): void {
    for (const turnId of turnIds) watchedTurns.add(turnId);
    const timer: { handle?: TimerHandle } = {};
    activeTimer = timer;
    timer.handle = setTimer(delayMs, () => {
      if (activeTimer !== timer) return;
      activeTimer = null;
      watchedTurns.clear();
      logger.warn('model gateway retry watchdog expired; synthesizing turn.failed');
      onExpired();
    });
  }

  function disarm(): void {
    if (activeTimer !== null) clearTimer(activeTimer.handle);
    activeTimer = null;
    watchedTurns.clear();
  }

  return {
    get isArmed(): boolean {
      return activeTimer !== null;
    },
    disarm,
    handleTurnStart(turnId: string): void {
      if (activeTimer !== null) watchedTurns.add(turnId);
    },
    handleTurnEnd(turnId: string): void {
      if (watchedTurns.delete(turnId) && watchedTurns.size === 0) disarm();
    },
    /** Handles the engine's message that it repeats a model call. Starts the timer if this is the last retry. */
    handleRetry(data: unknown, runningTurns: ReadonlyMap<string, unknown>): void {
      if (runningTurns.size === 0 || !isRecord(data)) return;
      if (data.mode === 'always')
        logger.info('model gateway retry observed (unbounded policy); watchdog not armed');
      if (data.mode !== 'normal') return;
      const retry = typeof data.retry === 'number' ? data.retry : -1;
      const maxRetries = typeof data.maxRetries === 'number' ? data.maxRetries : -1;
      if (retry < 0 || maxRetries <= 0 || retry < maxRetries) {
        logger.info(`model gateway retry observed (${retry}/${maxRetries}); still within budget`);
        return;
      }
      if (activeTimer !== null) return;
      logger.warn(`model gateway retry budget exhausted (${retry}/${maxRetries}); failure watchdog armed`);
      const delayMs = typeof data.delayMs === 'number' && data.delayMs > 0 ? data.delayMs : 0;
      arm(runningTurns.keys(), delayMs + graceMs);
    },
  };
}
