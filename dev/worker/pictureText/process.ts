// Answers each picture with its text, or with null where it can't be read.
import { findLines } from './finding.ts';
import { readLines } from './lines.ts';
import { pagesOf } from './pages.ts';
import { textInRows } from './rows.ts';

process.on('message', async (picture: Uint8Array) => {
  process.send?.(await readText(picture).catch(() => null));
});

async function readText(picture: Uint8Array): Promise<string> {
  const pages: string[] = [];
  for await (const page of pagesOf(picture)) {
    const lines = await findLines(page);
    const texts = await readLines(page, lines);
    const read = lines.map((corners, index) => ({ corners, text: texts[index].trim() }));
    pages.push(textInRows(read.filter(({ text }) => text)));
  }
  return pages.join('\n');
}

/** At once: `process.exit` would take the models from under the threads that still read. */
const killProcess = () => process.kill(process.pid, 'SIGKILL');
process.on('disconnect', killProcess);
// The worker may have ended while the models were being loaded.
if (!process.connected) killProcess();
