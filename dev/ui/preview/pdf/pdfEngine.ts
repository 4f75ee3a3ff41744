// Opens PDF files with the engine. Its other half works in a thread of its own, so that a long file holds nothing up.
import { getDocument, type PDFPageProxy, PDFWorker, VerbosityLevel, version } from 'pdfjs-dist';
// @ts-expect-error The build gives the address of its copy, whose name changes with the content.
import threadScript from 'pdfjs-dist/build/pdf.worker.min.mjs';
import { replaceRadicals } from '../../../../src/services/dsh/radicals.ts';
import { pause } from '../../pause.ts';

export type PdfPage = PDFPageProxy;

export interface PdfFile {
  readonly pages: Promise<readonly PdfPage[]>;
  /** Of all pages. It is read to its end, though the file closes meanwhile. */
  readText(): Promise<string>;
  close(): void;
}

/** Where the build puts what the engine reads while it runs. */
const DATA_PATHS = { cMapUrl: '/cmaps/', standardFontDataUrl: '/standard_fonts/', wasmUrl: '/wasm/' };

/** The shell may keep these files for a year, too, so the engine's version stands in their addresses. */
class EngineData {
  async fetch({ kind, filename }: { kind: keyof typeof DATA_PATHS; filename: string }): Promise<Uint8Array> {
    const response = await fetch(`${DATA_PATHS[kind]}${filename}?${version}`);
    if (!response.ok) throw new Error(`${filename} is missing`);
    return new Uint8Array(await response.arrayBuffer());
  }
}

/** A thread that is busy with a crafted file doesn't come to its end by itself. */
const CLOSING_LIMIT_MS = 1000;
/** So long a closed file goes on being read for the clipboard: thousands of pages take a while on a slow computer. */
const READING_LIMIT_MS = 120_000;

/** Takes the bytes away from the caller. */
export function openPdf(data: Uint8Array): PdfFile {
  const thread = new Worker(new URL(threadScript, import.meta.url), { type: 'module' });
  const threadFailure = new Promise<never>((_, reject) => {
    thread.onerror = () => reject(new Error('the thread has failed'));
  });
  const task = getDocument({
    ...DATA_PATHS,
    data,
    // The package takes the port for one without a thread.
    worker: new PDFWorker({ port: thread as never }),
    BinaryDataFactory: EngineData,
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
      await Promise.race([text?.catch(() => {}), pause(READING_LIMIT_MS)]);
      const destroyed = task.destroy().catch(() => {});
      await Promise.race([destroyed, pause(CLOSING_LIMIT_MS)]);
      thread.terminate();
    },
  };
}

type PdfDocument = Awaited<ReturnType<typeof getDocument>['promise']>;

/** All at once: only their sizes tell how far there is to scroll, and a page is a light thing until it is drawn. */
const loadPages = (document: PdfDocument): Promise<PdfPage[]> =>
  Promise.all(Array.from({ length: document.numPages }, (_, index) => document.getPage(index + 1)));

/** One page after the other, so that those that come into view meanwhile are drawn between them. */
async function readTextOfPages(pages: readonly PdfPage[]): Promise<string> {
  const texts: string[] = [];
  for (const page of pages) texts.push(joinPieces(await readPieces(page)));
  return texts.join('\n');
}

type Pieces = Awaited<ReturnType<PdfPage['getTextContent']>>;

/** A line comes in pieces, often of a single character. */
export async function readPieces(page: PdfPage): Promise<Pieces> {
  const pieces = await page.getTextContent();
  for (const item of pieces.items) if ('str' in item) item.str = replaceRadicals(item.str);
  return pieces;
}

export const joinPieces = ({ items }: Pieces): string =>
  items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join('');
