// Checks that the log sanitizer's time grows only linearly: a text should take about twice as long as half of it.
import { sanitizeLogText } from '../host/dsh/logSanitizer.ts';
import { compare } from './compare.ts';

const TEXTS = {
  '1,000,000 letters': 'a'.repeat(1_000_000),
  '100,000 beginnings of tokens': 'eyJabcd-'.repeat(100_000),
};

for (const [name, text] of Object.entries(TEXTS)) {
  const half = text.slice(0, text.length / 2);
  await compare(
    { work: `making a log text of ${name} safe`, reference: 'half of it', limit: 3 },
    () => sanitizeLogText(text),
    () => sanitizeLogText(half),
  );
}
