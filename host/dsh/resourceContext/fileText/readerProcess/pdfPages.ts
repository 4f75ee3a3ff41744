// The pages of a PDF file: what they say, and how they look. The file that was read last stays open for its pictures.
import { replaceRadicals } from '../../../../../src/services/dsh/radicals.ts';
import type { ExtractionFailureReason, PdfResourcePaths } from '../documentExtraction.ts';
import type { PdfEngine } from './pdfEngine.ts';
import { type PageFields, readFilledFields } from './pdfFields.ts';
import { createLineReader } from './pdfLines.ts';

type LoadingTask = ReturnType<Awaited<ReturnType<PdfEngine['load']>>['getDocument']>;
export type PdfDocument = Awaited<LoadingTask['promise']>;
type PdfPage = Awaited<ReturnType<PdfDocument['getPage']>>;

/** Then the pages that were read have to do. The rest of the time limit is for one that takes long by itself. */
const MAX_TEXT_READING_MS = 30_000;

const OCR_RENDER_SCALE = 2;
/** In pixels. */
const OCR_RENDER_MAX_DIMENSION = 2200;

export interface PdfToRead {
  readonly bytes: Uint8Array;
  /** In UTF-8. The page that reaches it is the last. */
  readonly byteBudget: number;
  readonly maxPages: number;
  readonly pdfResourcePaths?: PdfResourcePaths;
}

export type PdfReadResult =
  | {
      readonly ok: true;
      /** Of the pages that were read, from the first. */
      readonly texts: readonly string[];
      readonly pageCount: number;
      readonly canBeDrawn: boolean;
    }
  | { readonly ok: false; readonly reason: ExtractionFailureReason };

export function createPdfPages(engine: PdfEngine) {
  let loadingTask: LoadingTask | undefined;

  return {
    async readPdfPages({ bytes, pdfResourcePaths, ...limits }: PdfToRead): Promise<PdfReadResult> {
      loadingTask?.destroy().catch(() => {});
      try {
        const { getDocument, options } = await engine.load(pdfResourcePaths);
        loadingTask = getDocument({ ...options, data: new Uint8Array(bytes) });
        const document = await loadingTask.promise;
        const texts = await readPageTexts(document, limits);
        const canBeDrawn = engine.getPdfEngineCanvasFactory() !== null;
        return { ok: true, texts, pageCount: document.numPages, canBeDrawn };
      } catch (error) {
        return { ok: false, reason: isPdfPasswordError(error) ? 'encrypted' : 'corrupt' };
      }
    },
    /** Of the pages of the file that was read last. A task of its own, so that a crafted form doesn't cost their text. */
    async readPdfFields(limits: Parameters<typeof readFilledFields>[1]): Promise<PageFields[]> {
      const document = await loadingTask?.promise;
      return document ? readFilledFields(document, limits) : [];
    },
    /** Gives a PNG. */
    async drawPdfPage(pageNumber: number): Promise<Uint8Array> {
      const document = await loadingTask?.promise;
      if (!document) throw new Error('no document');
      const page = await document.getPage(pageNumber);
      try {
        return await renderPdfPageToPng(page, engine);
      } finally {
        page.cleanup();
      }
    },
  };
}

async function readPageTexts(
  document: PdfDocument,
  { byteBudget, maxPages }: Pick<PdfToRead, 'byteBudget' | 'maxPages'>,
): Promise<string[]> {
  const lastPage = Math.min(document.numPages, maxPages);
  const stopAt = performance.now() + MAX_TEXT_READING_MS;
  const texts: string[] = [];
  let size = -1;
  while (texts.length < lastPage) {
    const page = await document.getPage(texts.length + 1);
    const text = await textLayerToString(page.streamTextContent({}) as AsyncIterable<TextLayer>);
    texts.push(text);
    size += Buffer.byteLength(text) + 1;
    page.cleanup();
    if (size >= byteBudget || performance.now() >= stopAt) break;
  }
  return texts;
}

type TextLayer = Awaited<ReturnType<PdfPage['getTextContent']>>;

/** Piece by piece: a small file can hold a page of so many texts that all at once take more memory than there is. */
async function textLayerToString(layer: AsyncIterable<TextLayer>): Promise<string> {
  const lines = createLineReader();
  let text = '';
  for await (const { items } of layer) text += lines.read(items.filter((item) => 'str' in item));
  return replaceRadicals(text + lines.finishLine());
}

function isPdfPasswordError(error: unknown): boolean {
  const { name, message } = error as Partial<Error>;
  return name === 'PasswordException' || /password/i.test(`${message}`);
}

type RenderParameters = Parameters<PdfPage['render']>[0];

async function renderPdfPageToPng(page: PdfPage, engine: PdfEngine): Promise<Uint8Array> {
  const { width, height } = page.getViewport({ scale: 1 });
  const scale = Math.min(OCR_RENDER_SCALE, OCR_RENDER_MAX_DIMENSION / Math.max(width, height, 1));
  const viewport = page.getViewport({ scale });
  const toPixels = (length: number) => Math.max(1, Math.ceil(length));
  const canvas = engine.loadNativeCanvas()?.createCanvas(toPixels(viewport.width), toPixels(viewport.height));
  if (!canvas) throw new Error('ocr canvas unavailable');
  const context = canvas.getContext('2d');
  if (!context) throw new Error('ocr canvas 2d context unavailable');
  context.fillStyle = '#ffffff';
  context.fillRect(0, 0, canvas.width, canvas.height);
  // The native canvas does all that the engine asks of one in a page.
  const target = { canvas: null, canvasContext: context } as unknown as Pick<RenderParameters, 'canvas'>;
  await page.render({ ...target, viewport, background: '#ffffff' }).promise;
  return canvas.encode('png');
}
