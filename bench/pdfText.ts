// What the host adds to the engine's reading of a long PDF, and how long it keeps everything else waiting meanwhile.
import path from 'node:path';
import { pdf } from '../host/common/testDocuments.ts';
import { createDocumentExtraction } from '../host/dsh/resourceContext/fileText/documentText.ts';
import { createPdfEngine } from '../host/dsh/resourceContext/fileText/readerProcess/pdfEngine.ts';
import { compare, fastestInTurn, longestStandstill, report } from './compare.ts';

const PAGES = 300;
const LONGEST_HOLD_MS = 100;

const appPath = () => path.resolve(import.meta.dirname, '..');
const { extractDocumentText } = createDocumentExtraction({
  appPath,
  readerProcess: path.join(appPath(), 'host/dsh/resourceContext/fileText/readerProcess.ts'),
});
const engine = createPdfEngine(appPath);
const line = '甲方应当在验收合格后三十日内向乙方付清全部货款。\n';
const bytes = pdf(Array.from({ length: PAGES }, (_, page) => `第${page + 1}页\n${line.repeat(38)}`));

const readWithHost = () =>
  extractDocumentText({ bytes, extension: 'pdf', byteBudget: 4_194_304, maxPages: PAGES });

async function readWithEngine(): Promise<void> {
  const { getDocument, options } = await engine.load();
  const task = getDocument({ ...options, data: new Uint8Array(bytes) });
  const document = await task.promise;
  for (let number = 1; number <= PAGES; number += 1) {
    const page = await document.getPage(number);
    await page.getTextContent();
    page.cleanup();
  }
  await task.destroy();
}

await compare(
  { work: `reading the text of ${PAGES} PDF pages`, beside: 'the PDF engine alone', limit: 1.3 },
  readWithHost,
  readWithEngine,
);

const [longestHold] = await fastestInTurn(longestStandstill(readWithHost));
report(
  {
    work: 'longest time that everything else waits meanwhile',
    beside: `the ${LONGEST_HOLD_MS} ms that nobody notices`,
    limit: 1,
  },
  longestHold,
  LONGEST_HOLD_MS,
);
