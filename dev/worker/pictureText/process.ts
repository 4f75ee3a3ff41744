// The process that reads pictures. For each picture, it sends back the text, or null if the picture can't be read.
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
    const recognizedLines = lines.map((corners, index) => ({ corners, text: texts[index].trim() }));
    pages.push(textInRows(recognizedLines.filter(({ text }) => text)));
  }
  return pages.join('\n');
}

/** Kills this process. `process.exit` would free the models while threads are still using them. */
const killProcess = () => process.kill(process.pid, 'SIGKILL');
process.on('disconnect', killProcess);
// The worker may have ended while the models were being loaded.
if (!process.connected) killProcess();
