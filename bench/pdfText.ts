// Compares reading the text of a long PDF through the host with using only the PDF engine. Also measures the longest
// time for which the host's event loop is blocked.
import path from 'node:path';
import { pdf } from '../host/common/testDocuments.ts';
import { createDocumentExtraction } from '../host/dsh/resourceContext/fileText/documentText.ts';
import { createPdfEngine } from '../host/dsh/resourceContext/fileText/readerProcess/pdfEngine.ts';
import { compare, createStandstillMeasurement, measureFastestRounds, report } from './compare.ts';

const PAGE_COUNT = 300;
const MAX_STANDSTILL_MS = 100;

const appPath = () => path.resolve(import.meta.dirname, '..');
const { extractDocumentText } = createDocumentExtraction({
  appPath,
  readerScript: path.join(appPath(), 'host/dsh/resourceContext/fileText/readerProcess.ts'),
});
const engine = createPdfEngine(appPath);
const line = '甲方应当在验收合格后三十日内向乙方付清全部货款。\n';
/**
 * Each page has its own heading and 38 copies of the line. A line takes 73 bytes in UTF-8, so the
 * 300 pages hold about 832,000 bytes of text. That stays well below the byteBudget of 4,194,304,
 * and maxPages equals the number of pages.
 */
const bytes = pdf(Array.from({ length: PAGE_COUNT }, (_, page) => `第${page + 1}页\n${line.repeat(38)}`));

const readWithHost = () =>
  extractDocumentText({ bytes, extension: 'pdf', byteBudget: 4_194_304, maxPages: PAGE_COUNT });

async function readWithEngine(): Promise<void> {
  const { getDocument, options } = await engine.load();
  // Each round passes a fresh copy, because PDF.js may transfer the buffer that it gets to its
  // worker, which would leave nothing for the next round.
  const task = getDocument({ ...options, data: new Uint8Array(bytes) });
  const document = await task.promise;
  // PDF.js counts pages from 1, so the last page is PAGE_COUNT itself.
  for (let number = 1; number <= PAGE_COUNT; number += 1) {
    const page = await document.getPage(number);
    await page.getTextContent();
    page.cleanup();
  }
  await task.destroy();
}

await compare(
  { work: `reading the text of ${PAGE_COUNT} PDF pages`, reference: 'the PDF engine alone', limit: 1.3 },
  readWithHost,
  readWithEngine,
);

/**
 * The reference is a constant here. With a limit of 1, the constant is the bound: 80 ms would give
 * 0.8.
 */
const [standstillTime] = await measureFastestRounds(createStandstillMeasurement(readWithHost));
report(
  {
    work: 'longest time that everything else waits meanwhile',
    reference: `the ${MAX_STANDSTILL_MS} ms that nobody notices`,
    limit: 1,
  },
  standstillTime,
  MAX_STANDSTILL_MS,
);
