// What every measurement here prints: how many times as long some work takes as what it is measured beside.
import { setImmediate as nextTurnOfLoop } from 'node:timers/promises';

/** Short work gets many rounds, so that even a busy machine leaves some of them undisturbed. */
const MIN_ROUNDS = 5;
const MIN_DURATION_MS = 10_000;

export interface Comparison {
  readonly work: string;
  readonly reference: string;
  /** The run fails where the work takes more times as long than this. */
  readonly limit: number;
}

export async function compare(
  comparison: Comparison,
  work: () => unknown,
  referenceWork: () => unknown,
): Promise<void> {
  const [time, referenceTime] = await measureFastestRounds(
    timeMeasurement(work),
    timeMeasurement(referenceWork),
  );
  report(comparison, time, referenceTime);
}

/** A measurement that gives the milliseconds of the whole work. */
export function timeMeasurement(work: () => unknown): () => Promise<number> {
  return async () => {
    const start = performance.now();
    await work();
    return performance.now() - start;
  };
}

/** A measurement that gives the milliseconds for which everything else waits at a time. */
export function standstillMeasurement(work: () => unknown): () => Promise<number> {
  return async () => {
    let isDone = false;
    const measured = measureLongestLoopTurn(() => isDone);
    await work();
    isDone = true;
    return measured;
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

/** The fastest round of each measurement. They take turns, so that all of them meet the same machine. */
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
