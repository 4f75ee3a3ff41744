// A clock that stands still while the computer sleeps, for limits on work that is done elsewhere: for those hours
// nobody was there to hear of it. It looks at the time in short steps while somebody waits, and a step that comes much
// too late tells of a sleep.
import type { Clock, TimerHandle } from './clock.ts';

const STEP_MS = 10_000;
const MUCH_TOO_LATE_MS = 10_000;

/** Its time is only right from one moment to another between which one of its own timers was waiting. */
export function createAwakeClock(clock: Clock): Clock {
  let seenAt = clock.now();
  let sleptMs = 0;

  function now(): number {
    const time = clock.now();
    const passedMs = time - seenAt;
    seenAt = time;
    // Somebody may also have put the clock back.
    if (passedMs < 0 || passedMs >= STEP_MS + MUCH_TOO_LATE_MS) sleptMs += passedMs;
    return time - sleptMs;
  }

  return {
    now,
    setTimeout(callback, delayMs) {
      const due = now() + delayMs;
      const waiting: { step: TimerHandle } = { step: null };
      const look = () => {
        const leftMs = due - now();
        if (leftMs <= 0) callback();
        else waiting.step = clock.setTimeout(look, Math.min(STEP_MS, leftMs));
      };
      waiting.step = clock.setTimeout(look, Math.min(STEP_MS, delayMs));
      return waiting;
    },
    clearTimeout: (handle) => clock.clearTimeout((handle as { readonly step: TimerHandle } | null)?.step),
  };
}
