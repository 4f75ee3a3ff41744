// The host's clock and timers. Functions get the clock as a parameter, so that tests can pass a clock of their own.

/** The longest delay that Node's timers support. A timer with a longer delay would fire at once. */
const MAX_DELAY_MS = 2_147_483_647;

export type TimerHandle = unknown;

export interface Clock {
  /** Milliseconds since the epoch. */
  now(): number;
  setTimeout(callback: () => void, delayMs: number): TimerHandle;
  clearTimeout(handle: TimerHandle): void;
}

export const realClock: Clock = {
  now: () => Date.now(),
  setTimeout: (callback, delayMs) => setTimeout(callback, Math.min(delayMs, MAX_DELAY_MS)),
  clearTimeout: (handle) => clearTimeout(handle as NodeJS.Timeout | undefined),
};

export function pause(ms: number, clock: Clock = realClock): Promise<void> {
  return new Promise((resolve) => void clock.setTimeout(resolve, ms));
}

/** Settles like `work`, but rejects with the given error after `limitMs`. The work itself isn't cancelled. */
export function withTimeLimit<T>(
  work: Promise<T>,
  limitMs: number,
  createTimeoutError: () => Error,
  clock: Clock = realClock,
): Promise<T> {
  return new Promise<T>((resolve, reject) => {
    const timer = clock.setTimeout(() => reject(createTimeoutError()), limitMs);
    work.then(resolve, reject).finally(() => clock.clearTimeout(timer));
  });
}
