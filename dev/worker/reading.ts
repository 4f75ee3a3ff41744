// Reads documents: their text where they have one, what can be recognised on them where they are pictures.
import { execFile } from 'node:child_process';
import { createRequire } from 'node:module';
import path from 'node:path';
import { isWorkerExtension, READ_IMAGE_FORMATS } from '../../host/dsh/documentWorker/fileFormats.ts';
import { createDocumentExtraction } from '../../host/dsh/resourceContext/fileText/documentText.ts';
import { decodeText } from '../../host/dsh/resourceContext/fileText/extractedText.ts';
import { UNREAD_REST } from '../../host/dsh/resourceContext/fileText/longDocument.ts';
import { clearPicture } from './clearPicture.ts';
import { WorkFailure } from './failure.ts';
import { inColumns, withColumnSigns } from './sheetColumns.ts';

export interface SourceFile {
  readonly name: string;
  /** The host's word for the format. */
  readonly format: string;
  readonly bytes: Buffer;
}

const ROOT = path.resolve(import.meta.dirname, '../..');
const FILE_TEXT = path.join(ROOT, 'host/dsh/resourceContext/fileText');
const PDF_ENGINE = path.dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));

const { extractDocumentText } = createDocumentExtraction({
  appPath: () => ROOT,
  readerProcess: path.join(FILE_TEXT, 'readerProcess.ts'),
});

const MAX_TEXT_BYTES = 16 * 1024 * 1024;
const MAX_PAGES = 1000;
const MAX_SCANNED_PAGES = 50;
/** Less than the host waits for an answer. */
const SCANNED_PAGES_LIMIT_MS = 150_000;

export async function readDocument(file: SourceFile, signal: AbortSignal): Promise<object> {
  // The host calls what it doesn't know a Word file.
  if (!isWorkerExtension(path.extname(file.name).slice(1))) throw new WorkFailure('unsupported_format');
  const text = await textOf(file, signal, true);
  const parser = READ_IMAGE_FORMATS.includes(file.format) ? 'tesseract' : `stand-in-${file.format}`;
  return { parser, blocks: text.split('\n').map((line) => ({ text: line })), tables: [] };
}

/** What the text leaves out is told only where it is read, not in what is made of it. */
export async function textOf(
  { format, bytes }: SourceFile,
  signal: AbortSignal,
  isRead = false,
): Promise<string> {
  if (READ_IMAGE_FORMATS.includes(format)) return recognise(bytes, signal);
  if (['txt', 'md', 'csv', 'html'].includes(format)) return decodeText(bytes);
  const extraction = await extractDocumentText({
    // What can't be unpacked is for the reader to judge.
    bytes: format === 'xlsx' ? await withColumnSigns(bytes).catch(() => bytes) : bytes,
    extension: format,
    byteBudget: MAX_TEXT_BYTES,
    maxPages: MAX_PAGES,
    pdfResourcePaths: {
      cMapUrl: `${PDF_ENGINE}/cmaps/`,
      standardFontDataUrl: `${PDF_ENGINE}/standard_fonts/`,
      wasmUrl: `${PDF_ENGINE}/wasm/`,
    },
    pdfOcrFallback: {
      recognizePage: async ({ pngBytes }) => ({ ok: true, text: await recognise(pngBytes, signal) }),
      maxOcrPages: MAX_SCANNED_PAGES,
      timeoutMs: SCANNED_PAGES_LIMIT_MS,
    },
  });
  if (extraction.ok) {
    const preface = (isRead && extraction.preface) || '';
    const text = preface + (format === 'xlsx' ? inColumns(extraction.text) : extraction.text);
    return extraction.pagesProcessed < extraction.pageCount ? text + UNREAD_REST : text;
  }
  if (extraction.reason === 'no-text') return '';
  throw new WorkFailure(extraction.reason === 'unsupported-type' ? 'unsupported_format' : 'parse_failed');
}

async function recognise(image: Uint8Array, signal: AbortSignal): Promise<string> {
  const picture = await clearPicture(image, signal);
  // Taken for one block of text: otherwise it drops lines, or a picture with a single one counts as empty.
  const args = ['stdin', 'stdout', '-l', 'chi_sim', '--psm', '6'];
  // Its threads wait for each other by running in circles: on a busy machine a second becomes a minute.
  const options = { signal, maxBuffer: MAX_TEXT_BYTES, env: { ...process.env, OMP_THREAD_LIMIT: '1' } };
  return new Promise((resolve, reject) => {
    const program = execFile('tesseract', args, options, (error, text) => {
      if (error) reject(new WorkFailure(error.code === 'ENOENT' ? 'provider_unavailable' : 'parse_failed'));
      else resolve(closeGaps(text));
    });
    program.stdin?.on('error', () => {});
    program.stdin?.end(picture);
  });
}

/** Between Chinese characters there are no blanks, but the recognition puts some. */
function closeGaps(text: string): string {
  return text
    .replace(
      /(?<=[\u3000-\u303f\u3400-\u9fff\uff00-\uffef]) +(?=[\u3000-\u303f\u3400-\u9fff\uff00-\uffef])/g,
      '',
    )
    .trim();
}
