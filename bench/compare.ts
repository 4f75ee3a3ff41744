// Helpers for the measurements in this folder. Each measurement prints how many times as long its work takes as some
// reference work.
import { setImmediate as nextTurnOfLoop } from 'node:timers/promises';

/**
 * Each measurement is repeated at least this many times, and for at least this long. So some rounds are probably
 * undisturbed even on a busy machine.
 */
const MIN_ROUNDS = 5;
const MIN_DURATION_MS = 10_000;

export interface Comparison {
  readonly work: string;
  readonly reference: string;
  /** The measurement fails if the work takes more than this many times as long as the reference. */
  readonly limit: number;
}

export async function compare(
  comparison: Comparison,
  work: () => unknown,
  referenceWork: () => unknown,
): Promise<void> {
  const [time, referenceTime] = await measureFastestRounds(
    createTimeMeasurement(work),
    createTimeMeasurement(referenceWork),
  );
  report(comparison, time, referenceTime);
}

/** Returns a function that measures how many milliseconds the work takes. */
export function createTimeMeasurement(work: () => unknown): () => Promise<number> {
  return async () => {
    const start = performance.now();
    await work();
    return performance.now() - start;
  };
}

/** Returns a function that measures the longest time for which the work blocks the event loop, in milliseconds. */
export function createStandstillMeasurement(work: () => unknown): () => Promise<number> {
  return async () => {
    let isDone = false;
    const measurement = measureLongestLoopTurn(() => isDone);
    await work();
    isDone = true;
    return measurement;
  };
}

async function measureLongestLoopTurn(isDone: () => boolean): Promise<number> {
  let longest = 0;
  for (let last = performance.now(); !isDone(); ) {
    await nextTurnOfLoop();
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  }
  return longest;
}

/**
 * Returns the shortest time of each measurement. The measurements alternate, so that a busy machine slows down all of
 * them.
 */
export async function measureFastestRounds(
  ...measurements: readonly (() => Promise<number>)[]
): Promise<number[]> {
  const times = measurements.map(() => Number.POSITIVE_INFINITY);
  const start = performance.now();
  for (let round = 0; round < MIN_ROUNDS || performance.now() - start < MIN_DURATION_MS; round += 1)
    for (const [index, measure] of measurements.entries())
      times[index] = Math.min(times[index], await measure());
  return times;
}

export function report({ work, reference, limit }: Comparison, time: number, referenceTime: number): void {
  const ratio = time / referenceTime;
  const isTooLong = !(ratio <= limit);
  const verdict = isTooLong ? `TOO LONG, the limit is ${limit}` : `limit ${limit}`;
  console.log(`${work}: ${ratio.toFixed(2)} times as long as ${reference} (${verdict})`);
  if (isTooLong) process.exitCode = 1;
}
