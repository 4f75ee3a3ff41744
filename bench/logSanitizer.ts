// How the log sanitizer's time grows with the text: each ratio compares a text with its half, so about 2 is right.
import { performance } from 'node:perf_hooks';
import { sanitizeLogText } from '../host/dsh/logSanitizer.ts';

const WORST_RATIO = 3;
const ROUNDS = 15;
const TEXTS = {
  '1,000,000 letters': 'a'.repeat(1_000_000),
  '100,000 beginnings of tokens': 'eyJabcd-'.repeat(100_000),
};

for (const [name, text] of Object.entries(TEXTS)) {
  const half = text.slice(0, text.length / 2);
  let wholeTime = Number.POSITIVE_INFINITY;
  let halfTime = Number.POSITIVE_INFINITY;
  for (let round = 0; round < ROUNDS; round += 1) {
    wholeTime = Math.min(wholeTime, timeOf(text));
    halfTime = Math.min(halfTime, timeOf(half));
  }
  const ratio = wholeTime / halfTime;
  console.log(`log sanitizer, ${name} against half of them: ${ratio.toFixed(2)}`);
  if (ratio > WORST_RATIO) process.exitCode = 1;
}

function timeOf(text: string): number {
  const start = performance.now();
  sanitizeLogText(text);
  return performance.now() - start;
}
