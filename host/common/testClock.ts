// For tests: a clock that stands still until it is told to go on.
import type { Clock } from './clock.ts';

export interface TestClock extends Clock {
  /** Lets time pass and fires what falls due on the way, in order, with everything that this sets off. */
  advance(ms: number): Promise<void>;
  /** What the clock does while the machine sleeps or when somebody sets it: timers wait as long as before. */
  jump(ms: number): void;
  /** A sleep through which the timers run on, as on some machines: what fell due comes at once with `advance`. */
  oversleep(ms: number): void;
  /** Delays of the timers that wait now. */
  pending(): number[];
}

export function createTestClock(startMs = 1_700_000_000_000): TestClock {
  let now = startMs;
  const timers = new Set<{ due: number; readonly callback: () => void }>();
  /** Several turns of the event loop: a callback may set off a chain of them. */
  const runPendingCallbacks = async () => {
    for (let turn = 0; turn < 10; turn += 1) await new Promise<void>((resolve) => setImmediate(resolve));
  };
  return {
    now: () => now,
    setTimeout(callback, delayMs) {
      const timer = { due: now + Math.max(0, delayMs), callback };
      timers.add(timer);
      return timer;
    },
    clearTimeout(handle) {
      timers.delete(handle as { due: number; callback: () => void });
    },
    jump(ms) {
      now += ms;
      for (const timer of timers) timer.due += ms;
    },
    oversleep(ms) {
      now += ms;
    },
    pending: () => [...timers].map(({ due }) => due - now).sort((one, other) => one - other),
    async advance(ms) {
      const end = now + ms;
      await runPendingCallbacks();
      for (;;) {
        const [next] = [...timers].filter(({ due }) => due <= end).sort((one, other) => one.due - other.due);
        if (!next) break;
        now = Math.max(now, next.due);
        timers.delete(next);
        next.callback();
        await runPendingCallbacks();
      }
      now = end;
    },
  };
}
