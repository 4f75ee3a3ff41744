// A clock that stops while the computer sleeps, so that a sleep doesn't use up a time limit. While one of its timers
// waits, the clock checks the time every 10 seconds. If 20 seconds pass between two checks, it assumes that the
// computer has slept.
import type { Clock, TimerHandle } from './clock.ts';

const CHECK_INTERVAL_MS = 10_000;
const MIN_SLEEP_MS = 10_000;

/**
 * `now()` is reliable only while one of this clock's timers is waiting. Without a waiting timer, 20 seconds between two
 * calls of `now()` count as a sleep.
 */
export function createAwakeClock(clock: Clock): Clock {
  let lastCheckAt = clock.now();
  let sleptMs = 0;

  function now(): number {
    const time = clock.now();
    const passedMs = time - lastCheckAt;
    lastCheckAt = time;
    // Negative if somebody has set the system's clock back.
    if (passedMs < 0 || passedMs >= CHECK_INTERVAL_MS + MIN_SLEEP_MS) sleptMs += passedMs;
    return time - sleptMs;
  }

  return {
    now,
    setTimeout(callback, delayMs) {
      const dueAt = now() + delayMs;
      const timer: { nextCheck: TimerHandle } = { nextCheck: null };
      const runIfDue = () => {
        const remainingMs = dueAt - now();
        if (remainingMs <= 0) callback();
        else timer.nextCheck = clock.setTimeout(runIfDue, Math.min(CHECK_INTERVAL_MS, remainingMs));
      };
      timer.nextCheck = clock.setTimeout(runIfDue, Math.min(CHECK_INTERVAL_MS, delayMs));
      return timer;
    },
    clearTimeout: (handle) =>
      clock.clearTimeout((handle as { readonly nextCheck: TimerHandle } | null)?.nextCheck),
  };
}
