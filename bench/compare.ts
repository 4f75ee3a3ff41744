// What every measurement here prints: how many times longer some work takes than what it is measured beside.

/** The fastest of several rounds, in milliseconds. */
export async function fastest(work: () => unknown, rounds = 15): Promise<number> {
  let time = Number.POSITIVE_INFINITY;
  for (let round = 0; round < rounds; round += 1) {
    const start = performance.now();
    await work();
    time = Math.min(time, performance.now() - start);
  }
  return time;
}

/** A ratio above the worst one allowed fails the run. */
export function report(name: string, worstRatio: number, time: number, timeBeside: number): void {
  const ratio = time / timeBeside;
  console.log(`${name}: ${ratio.toFixed(2)}`);
  if (ratio > worstRatio) process.exitCode = 1;
}
