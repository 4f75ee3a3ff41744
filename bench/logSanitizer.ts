// How the log sanitizer's time grows with the text: each ratio compares a text with its half, so about 2 is right.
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
