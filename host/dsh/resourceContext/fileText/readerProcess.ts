// The main script of a reader process, which reads documents for the application. Its arguments are the folder of the
// application's package.json, and how many bytes of memory the process may use.
import { errorText } from '../../../common/errorText.ts';
import { extractDocxText } from './readerProcess/docxText.ts';
import { limitMemory } from './readerProcess/memoryLimit.ts';
import { createPdfEngine } from './readerProcess/pdfEngine.ts';
import { createPdfReader } from './readerProcess/pdfPages.ts';
import { extractPptxText } from './readerProcess/pptxText.ts';
import { removeHiddenParts } from './readerProcess/visibleSpreadsheet.ts';
import { extractXlsxText } from './readerProcess/xlsxText.ts';

export type ReaderTasks = typeof TASKS;

const [appPath = '', maxBytes] = process.argv.slice(2);
limitMemory(Number(maxBytes));

const pdfReader = createPdfReader(createPdfEngine(() => appPath));
const TASKS = {
  docx: extractDocxText,
  xlsx: extractXlsxText,
  pptx: extractPptxText,
  pdf: pdfReader.readPdfPages,
  pdfFields: pdfReader.readPdfFields,
  pdfPictures: pdfReader.hasLargePictures,
  pdfPage: pdfReader.drawPdfPage,
  hiddenParts: async (bytes: Uint8Array) => ({ visibleFile: await removeHiddenParts(bytes) }),
};

process.on('message', async ({ task, given }: { task: keyof ReaderTasks; given: never }) => {
  const answer = await TASKS[task](given).then(
    (answer) => ({ answer }),
    (error) => ({ failure: errorText(error) }),
  );
  process.send?.(answer);
});
