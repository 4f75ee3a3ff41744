// For tests: what work costs, in the processor time of this thread. Other programs on the machine leave that as it is.
import assert from 'node:assert/strict';

const GROWTH = 4;
/** Linear work costs 4 times as much then, quadratic work 16 times. */
const MOST = 8;
/** Some systems count in steps of several ms, and collecting garbage may fall into either measurement. */
const NOISE_MS = 100;
/** On a busy machine the noise can be larger, but not each time. */
const TRIES = 3;

export async function processorMs(work: () => unknown): Promise<number> {
  const before = process.threadCpuUsage();
  await work();
  const { user, system } = process.threadCpuUsage(before);
  return (user + system) / 1000;
}

/** Fails when the cost of the work grows faster than its size, which is to be large enough for a second if it did. */
export async function assertLinear(work: (size: number) => unknown, size: number, what = 'work') {
  const seen: string[] = [];
  while (seen.length < TRIES) {
    const small = await processorMs(() => work(size / GROWTH));
    const large = await processorMs(() => work(size));
    if (large <= MOST * small + NOISE_MS) return;
    seen.push(`${small} ms became ${large} ms`);
  }
  assert.fail(`${what}: ${GROWTH} times the size, ${seen.join(', ')}`);
}

/** The same for a text that repeats one piece over and over, with which a regular expression may lose its way. */
export async function assertLinearInRuns(
  pieces: readonly string[],
  length: number,
  work: (run: string) => unknown,
) {
  for (const piece of pieces) {
    const run = (size: number) => piece.repeat(size / piece.length);
    await assertLinear((size) => work(run(size)), length, JSON.stringify(piece));
  }
}
