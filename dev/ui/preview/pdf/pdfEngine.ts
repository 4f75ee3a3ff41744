// Opens PDF files with the engine. Its other half works in a thread of its own, so that a long file holds nothing up.
import { getDocument, type PDFPageProxy, PDFWorker, VerbosityLevel, version } from 'pdfjs-dist';
// @ts-expect-error The build gives the address of its copy, whose name changes with the content.
import threadScript from 'pdfjs-dist/build/pdf.worker.min.mjs';
import { pause } from '../../pause.ts';

export type PdfPage = PDFPageProxy;

export interface PdfFile {
  readonly pages: Promise<readonly PdfPage[]>;
  close(): void;
}

/** Where the build puts what the engine reads while it runs. */
const DATA = { cMapUrl: '/cmaps/', standardFontDataUrl: '/standard_fonts/', wasmUrl: '/wasm/' };

/** The shell may keep these files for a year, too, so the engine's version stands in their addresses. */
class EngineData {
  async fetch({ kind, filename }: { kind: keyof typeof DATA; filename: string }): Promise<Uint8Array> {
    const response = await fetch(`${DATA[kind]}${filename}?${version}`);
    if (!response.ok) throw new Error(`${filename} is missing`);
    return new Uint8Array(await response.arrayBuffer());
  }
}

/** A thread that is busy with a crafted file doesn't come to its end by itself. */
const CLOSING_LIMIT_MS = 1000;

/** Takes the bytes away from the caller. */
export function openPdf(data: Uint8Array): PdfFile {
  const thread = new Worker(new URL(threadScript, import.meta.url), { type: 'module' });
  const missing = new Promise<never>((_, reject) => {
    thread.onerror = () => reject(new Error('the thread has failed'));
  });
  const task = getDocument({
    ...DATA,
    data,
    // The package takes the port for one without a thread.
    worker: new PDFWorker({ port: thread as never }),
    BinaryDataFactory: EngineData,
    useWorkerFetch: false,
    verbosity: VerbosityLevel.ERRORS,
  });
  return {
    pages: Promise.race([task.promise.then(allPages), missing]),
    close(): void {
      const destroyed = task.destroy().catch(() => {});
      void Promise.race([destroyed, pause(CLOSING_LIMIT_MS)]).then(() => thread.terminate());
    },
  };
}

type PdfDocument = Awaited<ReturnType<typeof getDocument>['promise']>;

/** All at once: only their sizes tell how far there is to scroll, and a page is a light thing until it is drawn. */
const allPages = (document: PdfDocument): Promise<PdfPage[]> =>
  Promise.all(Array.from({ length: document.numPages }, (_, index) => document.getPage(index + 1)));
