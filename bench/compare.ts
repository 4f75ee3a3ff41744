// What every measurement here prints: how many times longer some work takes than what it is measured beside.

/** Reports the work beside the other one, each by the fastest of several rounds. */
export async function compare(
  name: string,
  worstRatio: number,
  work: () => unknown,
  beside: () => unknown,
  rounds = 15,
): Promise<void> {
  const [time, timeBeside] = await fastestInTurn(rounds, timed(work), timed(beside));
  report(name, worstRatio, time, timeBeside);
}

/** A measurement that gives the milliseconds of the whole work. */
export function timed(work: () => unknown): () => Promise<number> {
  return async () => {
    const start = performance.now();
    await work();
    return performance.now() - start;
  };
}

/** The fastest round of each measurement. They take turns, so that all of them meet the same machine. */
export async function fastestInTurn(
  rounds: number,
  ...measurements: readonly (() => Promise<number>)[]
): Promise<number[]> {
  const times = measurements.map(() => Number.POSITIVE_INFINITY);
  for (let round = 0; round < rounds; round += 1)
    for (const [index, measure] of measurements.entries())
      times[index] = Math.min(times[index], await measure());
  return times;
}

/** A ratio above the worst one allowed fails the run. */
export function report(name: string, worstRatio: number, time: number, timeBeside: number): void {
  const ratio = time / timeBeside;
  console.log(`${name}: ${ratio.toFixed(2)}`);
  if (ratio > worstRatio) process.exitCode = 1;
}
