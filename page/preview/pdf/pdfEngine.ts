// Opens PDF files with pdf.js. A worker thread reads the files, so that a long one doesn't block the page.
import { getDocument, type PDFPageProxy, PDFWorker, VerbosityLevel, version } from 'pdfjs-dist';
// @ts-expect-error The build gives the address of its copy, whose name changes with the content.
import threadScript from 'pdfjs-dist/build/pdf.worker.min.mjs';
import { replaceRadicals } from '#shared/radicals.ts';
import { pause } from '../../common/pause.ts';

export type PdfPage = PDFPageProxy;

export interface PdfFile {
  readonly pages: Promise<readonly PdfPage[]>;
  /** Returns the text of all pages. After the file is closed, reading continues for up to `READ_AFTER_CLOSE_MS`. */
  readText(): Promise<string>;
  close(): void;
}

/** Where the build puts the data files that pdf.js loads when it needs them. */
const DATA_PATHS = { cMapUrl: '/cmaps/', standardFontDataUrl: '/standard_fonts/', wasmUrl: '/wasm/' };

/** Loads the data files. The address contains the version of pdf.js, because the browser may cache files for a year. */
class DataFileLoader {
  async fetch({ kind, filename }: { kind: keyof typeof DATA_PATHS; filename: string }): Promise<Uint8Array> {
    const response = await fetch(`${DATA_PATHS[kind]}${filename}?${version}`);
    if (!response.ok) throw new Error(`${filename} is missing`);
    return new Uint8Array(await response.arrayBuffer());
  }
}

/** How long a worker thread has to end by itself. A malicious file could keep it busy forever. */
const CLOSING_LIMIT_MS = 1000;
/** How long the text of a closed file is still read for the clipboard. Thousands of pages take a while. */
const READ_AFTER_CLOSE_MS = 120_000;

/** Opens the file. Don't use `data` afterwards: it is moved to the worker thread. */
export function openPdf(data: Uint8Array): PdfFile {
  const thread = new Worker(new URL(threadScript, import.meta.url), { type: 'module' });
  const threadFailure = new Promise<never>((_, reject) => {
    thread.onerror = () => reject(new Error('the thread has failed'));
  });
  const task = getDocument({
    ...DATA_PATHS,
    data,
    // The types of pdf.js wrongly allow only null here.
    worker: new PDFWorker({ port: thread as never }),
    BinaryDataFactory: DataFileLoader,
    useWorkerFetch: false,
    verbosity: VerbosityLevel.ERRORS,
  });
  const pages = Promise.race([task.promise.then(loadPages), threadFailure]);
  let text: Promise<string> | null = null;
  return {
    pages,
    readText(): Promise<string> {
      text ??= pages.then(readTextOfPages);
      return text;
    },
    async close(): Promise<void> {
      await Promise.race([text?.catch(() => {}), pause(READ_AFTER_CLOSE_MS)]);
      const destroyed = task.destroy().catch(() => {});
      await Promise.race([destroyed, pause(CLOSING_LIMIT_MS)]);
      thread.terminate();
    },
  };
}

type PdfDocument = Awaited<ReturnType<typeof getDocument>['promise']>;

/** Loads all pages at once, because scrolling needs their sizes. A page uses little memory until it is drawn. */
const loadPages = (document: PdfDocument): Promise<PdfPage[]> =>
  Promise.all(Array.from({ length: document.numPages }, (_, index) => document.getPage(index + 1)));

/** Reads one page after the other, so that pages can be drawn in between when the user scrolls to them. */
async function readTextOfPages(pages: readonly PdfPage[]): Promise<string> {
  const texts: string[] = [];
  for (const page of pages) texts.push(joinPieces(await readPieces(page)));
  return texts.join('\n');
}

type Pieces = Awaited<ReturnType<PdfPage['getTextContent']>>;

/** Returns the page's text in pieces. A piece can be a whole line or only a single character. */
export async function readPieces(page: PdfPage): Promise<Pieces> {
  const pieces = await page.getTextContent();
  for (const item of pieces.items) if ('str' in item) item.str = replaceRadicals(item.str);
  return pieces;
}

export const joinPieces = ({ items }: Pieces): string =>
  items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join('');
