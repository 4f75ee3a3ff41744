// A clock for tests. Its time changes only when the test calls `advance`, `jump` or `oversleep`.
import type { Clock } from './clock.ts';

export interface TestClock extends Clock {
  /** Moves the time forward, runs the timers that become due, in order, and waits for the work that they start. */
  advance(ms: number): Promise<void>;
  /**
   * Changes the time without running timers: each timer still waits as long as before. Imitates a sleep of the
   * computer, or a change of the system's clock.
   */
  jump(ms: number): void;
  /** Imitates a sleep during which the timers continue to count. Timers that became due run at the next `advance`. */
  oversleep(ms: number): void;
  /** How long each waiting timer still has to wait, in milliseconds. The shortest time comes first. */
  pending(): number[];
}

export function createTestClock(startMs = 1_700_000_000_000): TestClock {
  let now = startMs;
  const timers = new Set<{ due: number; readonly callback: () => void }>();
  /** Waits for several rounds of the event loop, because one callback may start another. */
  const runPendingCallbacks = async () => {
    for (let round = 0; round < 10; round += 1) await new Promise<void>((resolve) => setImmediate(resolve));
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
