// Fails the running turns when the engine has used up its retries of a model call and then falls silent. Any
// sign that the model answers calls it off.
import { isRecord } from '../../../src/services/dsh/text.ts';
import type { TimerHandle } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';

export interface GatewayRetryWatchdogDeps {
  readonly logger: Pick<BoundedLogger, 'info' | 'warn'>;
  /** Added to the delay that the engine announces before its last try. */
  readonly graceMs: number;
  readonly setTimer: (delayMs: number, handler: () => void) => TimerHandle;
  readonly clearTimer: (handle: TimerHandle) => void;
  readonly onExpired: () => void;
}

export function createGatewayRetryWatchdog(deps: GatewayRetryWatchdogDeps) {
  const { logger, graceMs, setTimer, clearTimer, onExpired } = deps;
  /** The turns for which the timer runs; without any left it is cancelled. */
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
    /** Takes the engine's note that it tries a model call again while these turns run. */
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
