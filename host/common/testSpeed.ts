// For tests: what work costs, in the processor time of this thread. Other programs on the machine leave that as it is.
import assert from 'node:assert/strict';

const SIZE_RATIO = 4;
/** Linear work costs 4 times as much then, quadratic work 16 times. */
const MAX_COST_RATIO = 8;
/** Some systems count in steps of several ms, and collecting garbage may fall into either measurement. */
const NOISE_MS = 100;
/** On a busy machine the noise can be larger, but not each time. */
const MAX_TRIES = 3;

export async function measureProcessorMs(work: () => unknown): Promise<number> {
  const before = process.threadCpuUsage();
  await work();
  const { user, system } = process.threadCpuUsage(before);
  return (user + system) / 1000;
}

/** Fails when the cost of the work grows faster than its size, which is to be large enough for a second if it did. */
export async function assertLinear(work: (size: number) => unknown, size: number, label = 'work') {
  const measurements: string[] = [];
  while (measurements.length < MAX_TRIES) {
    const smallMs = await measureProcessorMs(() => work(size / SIZE_RATIO));
    const largeMs = await measureProcessorMs(() => work(size));
    if (largeMs <= MAX_COST_RATIO * smallMs + NOISE_MS) return;
    measurements.push(`${smallMs} ms became ${largeMs} ms`);
  }
  assert.fail(`${label}: ${SIZE_RATIO} times the size, ${measurements.join(', ')}`);
}

/** The same for a text that repeats one piece over and over, with which a regular expression may lose its way. */
export async function assertLinearInRuns(
  pieces: readonly string[],
  length: number,
  work: (run: string) => unknown,
) {
  for (const piece of pieces) {
    const createRun = (size: number) => piece.repeat(size / piece.length);
    await assertLinear((size) => work(createRun(size)), length, JSON.stringify(piece));
  }
}
