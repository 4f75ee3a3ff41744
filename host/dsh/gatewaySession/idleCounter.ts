// Tells when the engine has nothing to do: no call of the agent bridge in flight and no turn running.
import type { BoundedLogger } from '../boundedLog.ts';
import type { IdleSignal } from './types.ts';

export interface IdleCounter extends Required<IdleSignal> {
  /** Counts one call until its handle is released; releasing twice counts once. */
  trackInFlight(): { release(): void };
  noteObservedActiveTurns(count: number): void;
  readonly inFlight: number;
  readonly activeTurns: number;
}

export function createIdleCounter(logger: Pick<BoundedLogger, 'info'>): IdleCounter {
  let inFlight = 0;
  let activeTurns = 0;
  let waiters: (() => void)[] = [];

  const isIdle = () => inFlight === 0 && activeTurns === 0;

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
      if (turns === activeTurns) return;
      activeTurns = turns;
      logger.info(`gateway session observed active turns -> ${turns}`);
      wakeWaitersIfIdle();
    },
    get inFlight() {
      return inFlight;
    },
    get activeTurns() {
      return activeTurns;
    },
  };
}
