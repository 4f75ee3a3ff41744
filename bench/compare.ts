// What every measurement here prints: how many times longer some work takes than what it is measured beside.

/** The fastest of several rounds, in milliseconds. */
export async function fastest(work: () => unknown, rounds = 15): Promise<number> {
  const [time] = await fastestInTurn(rounds, async () => {
    const start = performance.now();
    await work();
    return performance.now() - start;
  });
  return time;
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
