// A clock that stands still while the computer sleeps, for limits on work that is done elsewhere: for those hours
// nobody was there to hear of it. It looks at the time in short steps while somebody waits, and a step that comes much
// too late tells of a sleep.
import type { Clock, TimerHandle } from './clock.ts';

const CHECK_INTERVAL_MS = 10_000;
const MIN_SLEEP_MS = 10_000;

/** Its time is only right from one moment to another between which one of its own timers was waiting. */
export function createAwakeClock(clock: Clock): Clock {
  let lastCheckAt = clock.now();
  let sleptMs = 0;

  function now(): number {
    const time = clock.now();
    const passedMs = time - lastCheckAt;
    lastCheckAt = time;
    // Somebody may also have put the clock back.
    if (passedMs < 0 || passedMs >= CHECK_INTERVAL_MS + MIN_SLEEP_MS) sleptMs += passedMs;
    return time - sleptMs;
  }

  return {
    now,
    setTimeout(callback, delayMs) {
      const dueAt = now() + delayMs;
      const timer: { nextCheck: TimerHandle } = { nextCheck: null };
      const checkTime = () => {
        const remainingMs = dueAt - now();
        if (remainingMs <= 0) callback();
        else timer.nextCheck = clock.setTimeout(checkTime, Math.min(CHECK_INTERVAL_MS, remainingMs));
      };
      timer.nextCheck = clock.setTimeout(checkTime, Math.min(CHECK_INTERVAL_MS, delayMs));
      return timer;
    },
    clearTimeout: (handle) =>
      clock.clearTimeout((handle as { readonly nextCheck: TimerHandle } | null)?.nextCheck),
  };
}
