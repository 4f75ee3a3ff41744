// Answers each picture with its text. One that can't be opened ends the process, as one does that takes too much memory.
import { findLines } from './finding.ts';
import { readLines } from './lines.ts';
import { pagesOf } from './pages.ts';
import { textInRows } from './rows.ts';

process.on('message', async (picture: Uint8Array) => {
  const pages: string[] = [];
  for await (const page of pagesOf(picture)) {
    const lines = await findLines(page);
    const texts = await readLines(page, lines);
    const read = lines.map((corners, index) => ({ corners, text: texts[index].trim() }));
    pages.push(textInRows(read.filter(({ text }) => text)));
  }
  process.send?.(pages.join('\n'));
});

/** At once: `process.exit` would take the models from under the threads that still read. */
const end = () => process.kill(process.pid, 'SIGKILL');
process.on('disconnect', end);
// The worker may have ended while the models were being loaded.
if (!process.connected) end();
