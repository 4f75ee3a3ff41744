// Long work in small steps: all at once for callers that need the result in the same call, or in slices, between which
// everything else takes its turn.
import { setImmediate as waitForEventLoop } from 'node:timers/promises';

const SLICE_MS = 30;

/** Takes long, and never fails. */
export type AsyncTask = () => Promise<unknown>;

/** Wherever it yields it can wait, for an errand if it names one, and hears whether it has. */
export type Steps<Result> = Generator<AsyncTask | undefined, Result, boolean>;

export function runWithoutPauses<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next(false);
    if (step.done) return step.value;
  }
}

/**
 * Calls `check` after each wait. The work ends if `check` throws, or if `interruption` rejects while the work waits for
 * an errand.
 */
export async function runInSlices<Result>(
  steps: Steps<Result>,
  check: () => void,
  interruption: Promise<never> = new Promise(() => {}),
): Promise<Result> {
  let hasWaited = false;
  let sliceStart = performance.now();
  for (;;) {
    const step = steps.next(hasWaited);
    if (step.done) return step.value;
    hasWaited = step.value !== undefined || performance.now() - sliceStart >= SLICE_MS;
    if (!hasWaited) continue;
    try {
      await (step.value ? Promise.race([interruption, step.value()]) : waitForEventLoop());
      check();
    } catch (error) {
      steps.throw(error);
    }
    sliceStart = performance.now();
  }
}
