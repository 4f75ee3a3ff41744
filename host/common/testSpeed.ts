// Measures how much processor time a function needs, for tests. Other programs on the computer hardly affect the
// result.
import assert from 'node:assert/strict';

const SIZE_RATIO = 4;
/** For 4 times the size, linear work takes 4 times as long, and quadratic work 16 times. The limit is between them. */
const MAX_COST_RATIO = 8;
/** How far a measurement may be off: some systems count in steps of several ms, and garbage collection takes time. */
const NOISE_MS = 100;
/** How often to measure before the test fails. On a busy computer, a single measurement can be far off. */
const MAX_TRIES = 3;

export async function measureProcessorMs(work: () => unknown): Promise<number> {
  const before = process.threadCpuUsage();
  await work();
  const { user, system } = process.threadCpuUsage(before);
  return (user + system) / 1000;
}

/**
 * Fails if the time grows much faster than the size. Choose a size for which quadratic work would take at least a
 * second.
 */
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

/**
 * Checks `work` with long texts that repeat one of the pieces. Such texts can make a regular expression extremely slow.
 */
export async function assertLinearForRepeats(
  pieces: readonly string[],
  length: number,
  work: (run: string) => unknown,
) {
  for (const piece of pieces) {
    const createText = (size: number) => piece.repeat(size / piece.length);
    await assertLinear((size) => work(createText(size)), length, JSON.stringify(piece));
  }
}
