// Counts the running requests to the engine and its running turns. The engine is idle if both numbers are 0.
import type { BoundedLogger } from '../boundedLog.ts';
import type { IdleSignal } from './types.ts';

export interface IdleCounter extends Required<IdleSignal> {
  /** Counts a request as running until `release` is called. Further calls of `release` do nothing. */
  trackInFlight(): { release(): void };
  noteObservedActiveTurns(count: number): void;
  readonly inFlight: number;
  readonly activeTurnCount: number;
}

export function createIdleCounter(logger: Pick<BoundedLogger, 'info'>): IdleCounter {
  let inFlight = 0;
  let activeTurnCount = 0;
  let waiters: (() => void)[] = [];

  const isIdle = () => inFlight === 0 && activeTurnCount === 0;

  function wakeWaitersIfIdle(): void {
    if (!isIdle()) return;
    const wokenWaiters = waiters;
    waiters = [];
    for (const wake of wokenWaiters) wake();
  }

  return {
    isIdle,
    waitForIdle: () => (isIdle() ? Promise.resolve() : new Promise((resolve) => void waiters.push(resolve))),
    trackInFlight() {
      let isCounted = true;
      inFlight += 1;
      return {
        release() {
          if (!isCounted) return;
          isCounted = false;
          inFlight -= 1;
          wakeWaitersIfIdle();
        },
      };
    },
    noteObservedActiveTurns(count) {
      const turns = Number.isFinite(count) ? Math.max(0, Math.floor(count)) : 0;
      if (turns === activeTurnCount) return;
      activeTurnCount = turns;
      logger.info(`gateway session observed active turns -> ${turns}`);
      wakeWaitersIfIdle();
    },
    get inFlight() {
      return inFlight;
    },
    get activeTurnCount() {
      return activeTurnCount;
    },
  };
}
