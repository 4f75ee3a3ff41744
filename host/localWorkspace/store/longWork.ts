// Runs long work in small steps: either all at once, or in slices, between which the host does other work.
import { setImmediate as waitForEventLoop } from 'node:timers/promises';

const SLICE_MS = 30;

/** A slow task that the work has to wait for, such as a download. The task must handle its own errors. */
export type AsyncTask = () => Promise<unknown>;

/**
 * A generator that does its work in small steps. At each `yield`, the work may be paused. It can also yield a task to
 * wait for. `yield` returns whether there was a pause.
 */
export type Steps<Result> = Generator<AsyncTask | undefined, Result, boolean>;

export function runWithoutPauses<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next(false);
    if (step.done) return step.value;
  }
}

/**
 * Runs the steps, with a pause after each slice. Calls `check` after each pause. The work ends if `check` throws, or if
 * `interruption` rejects while the work waits for a task.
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
