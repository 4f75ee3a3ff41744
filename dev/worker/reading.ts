// Reads the text of documents. The text on pictures and scanned pages is recognised.
import { createRequire } from 'node:module';
import path from 'node:path';
import { isWorkerExtension, READ_IMAGE_FORMATS } from '../../host/dsh/documentWorker/fileFormats.ts';
import { createDocumentExtraction } from '../../host/dsh/resourceContext/fileText/documentText.ts';
import { decodeText } from '../../host/dsh/resourceContext/fileText/extractedText.ts';
import { UNREAD_REST_NOTICE } from '../../host/dsh/resourceContext/fileText/longDocument.ts';
import { WorkFailure } from './failure.ts';
import { textOnPicture } from './pictureText.ts';

export interface SourceFile {
  readonly name: string;
  /** The host's name for the format, such as "jpeg" for a .jpg file. */
  readonly format: string;
  readonly bytes: Buffer;
}

const ROOT = path.resolve(import.meta.dirname, '../..');
const FILE_TEXT_FOLDER = path.join(ROOT, 'host/dsh/resourceContext/fileText');
const PDF_ENGINE_FOLDER = path.dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));

const { extractDocumentText } = createDocumentExtraction({
  appPath: () => ROOT,
  readerScript: path.join(FILE_TEXT_FOLDER, 'readerProcess.ts'),
});

const MAX_TEXT_BYTES = 16 * 1024 * 1024;
const MAX_PAGES = 1000;
const MAX_SCANNED_PAGES = 50;
/** How long reading the scanned pages of a file may take. This must be less than the host's timeout for a request. */
const SCANNED_PAGES_LIMIT_MS = 150_000;
const FAILURE_CODES: Readonly<Record<string, string>> = {
  'unsupported-type': 'unsupported_format',
  // No scanned page could be read this time, but another attempt may succeed.
  'no-text': 'provider_unavailable',
};

export async function readDocument(file: SourceFile, signal: AbortSignal): Promise<object> {
  // The host sends files of unknown types as Word files, so `format` can't be used here.
  if (!isWorkerExtension(path.extname(file.name).slice(1))) throw new WorkFailure('unsupported_format');
  const text = await textOf(file, signal, true);
  const parser = READ_IMAGE_FORMATS.includes(file.format) ? 'pp-ocr' : `stand-in-${file.format}`;
  return { parser, blocks: text.split('\n').map((line) => ({ text: line })), tables: [] };
}

/**
 * Returns the document's text. With `shouldIncludePreface`, the text may begin with a notice, for example that comments
 * are left out. This notice must not get into documents that are created from the text.
 */
export async function textOf(
  { format, bytes }: SourceFile,
  signal: AbortSignal,
  shouldIncludePreface = false,
): Promise<string> {
  if (READ_IMAGE_FORMATS.includes(format)) return textOnPicture(bytes, signal);
  if (['txt', 'md', 'csv', 'html'].includes(format)) return decodeText(bytes);
  const extraction = await extractDocumentText({
    bytes,
    extension: format,
    byteBudget: MAX_TEXT_BYTES,
    maxPages: MAX_PAGES,
    pdfResourcePaths: {
      cMapUrl: `${PDF_ENGINE_FOLDER}/cmaps/`,
      standardFontDataUrl: `${PDF_ENGINE_FOLDER}/standard_fonts/`,
      wasmUrl: `${PDF_ENGINE_FOLDER}/wasm/`,
    },
    pdfOcrFallback: {
      recognizePage: ({ pngBytes }) =>
        textOnPicture(pngBytes, signal).then(
          (text) => ({ ok: true, text }),
          // The picture can't be damaged, because it was drawn from the PDF. So the recognition itself must have
          // failed.
          () => ({ ok: false, kind: 'unavailable' }),
        ),
      maxOcrPages: MAX_SCANNED_PAGES,
      timeoutMs: SCANNED_PAGES_LIMIT_MS,
    },
  });
  if (extraction.ok) {
    const text = ((shouldIncludePreface && extraction.preface) || '') + extraction.text;
    return extraction.pagesProcessed < extraction.pageCount ? text + UNREAD_REST_NOTICE : text;
  }
  if (extraction.reason === 'no-text' && format !== 'pdf') return '';
  throw new WorkFailure(FAILURE_CODES[extraction.reason] ?? 'parse_failed');
}
