// Reads the text and form fields of PDF pages, and draws pages. The last file stays open, so that its fields can be
// read and its pages drawn later.
import { replaceRadicals } from '#shared/radicals.ts';
import type { ExtractionFailureReason, PdfResourcePaths } from '../documentExtraction.ts';
import type { PdfEngine } from './pdfEngine.ts';
import { type PageFields, readFilledFields } from './pdfFields.ts';
import { createLineReader } from './pdfLines.ts';

type LoadingTask = ReturnType<Awaited<ReturnType<PdfEngine['load']>>['getDocument']>;
export type PdfDocument = Awaited<LoadingTask['promise']>;
type Operations = Awaited<ReturnType<PdfEngine['load']>>['operations'];
type PdfPage = Awaited<ReturnType<PdfDocument['getPage']>>;

/**
 * After this time, no further page is read. This is less than the time limit of the process, so that a slow page can
 * still be finished.
 */
const MAX_TEXT_READING_MS = 30_000;

/** If the pictures on a page cover at least this share of it, the page may be a scan. Logos are smaller. */
const MIN_SCAN_SHARE = 0.25;

const OCR_RENDER_SCALE = 2;
/** The longer side of a drawn page has at most this many pixels. */
const OCR_RENDER_MAX_DIMENSION = 2200;

export interface PdfToRead {
  readonly bytes: Uint8Array;
  /** Reading stops after the page with which the text reaches this many bytes in UTF-8. */
  readonly byteBudget: number;
  readonly maxPages: number;
  readonly pdfResourcePaths?: PdfResourcePaths;
}

export type PdfReadResult =
  | {
      readonly ok: true;
      /** The text of each page that was read, beginning with the first page. */
      readonly texts: readonly string[];
      readonly pageCount: number;
      readonly canBeDrawn: boolean;
    }
  | { readonly ok: false; readonly reason: ExtractionFailureReason };

export function createPdfReader(engine: PdfEngine) {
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
    /**
     * Reads the form fields of the last file. This is a separate task: if a harmful form ends the process, the text of
     * the pages isn't lost.
     */
    async readPdfFields(limits: Parameters<typeof readFilledFields>[1]): Promise<PageFields[]> {
      const document = await loadingTask?.promise;
      return document ? readFilledFields(document, limits) : [];
    },
    /** Returns true if pictures cover a large part of a page of the last file, as in a scan. */
    async hasLargePictures(pageNumber: number): Promise<boolean> {
      const document = await loadingTask?.promise;
      if (!document) return false;
      const { operations } = await engine.load();
      const page = await document.getPage(pageNumber);
      const [left = 0, bottom = 0, right = 0, top = 0] = page.view;
      const pageArea = (right - left) * (top - bottom);
      const isLarge = measurePictures(await page.getOperatorList(), operations) >= MIN_SCAN_SHARE * pageArea;
      page.cleanup();
      return isLarge;
    },
    /** Draws a page of the last file. Returns a PNG. */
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

/**
 * Reads the page in pieces, because the engine's data about all texts of a page can need much more memory than the
 * text.
 */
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

/**
 * Returns the total area of a page's pictures. A picture is drawn as a square of size 1, which the transformations
 * before it stretch. A scan may consist of many strips.
 */
function measurePictures(
  { fnArray, argsArray }: Awaited<ReturnType<PdfPage['getOperatorList']>>,
  operations: Operations,
): number {
  const pictureOperations = [
    operations.paintImageXObject,
    operations.paintInlineImageXObject,
    operations.paintImageMaskXObject,
  ];
  const savedScales: number[] = [];
  let scale = 1;
  let area = 0;
  for (const [index, operation] of fnArray.entries()) {
    const isForm = operation === operations.paintFormXObjectBegin;
    if (operation === operations.save || isForm) savedScales.push(scale);
    if (operation === operations.restore || operation === operations.paintFormXObjectEnd)
      scale = savedScales.pop() ?? 1;
    if (operation === operations.transform) scale *= areaScaleOf(argsArray[index]);
    if (isForm) scale *= areaScaleOf(argsArray[index][0]);
    if (pictureOperations.includes(operation)) area += scale;
  }
  return area;
}

/** Returns by how much a transformation changes areas. A form may have no transformation. */
function areaScaleOf(matrix: ArrayLike<number> | null): number {
  const [a = 1, b = 0, c = 0, d = 1] = Array.from(matrix ?? []);
  return Math.abs(a * d - b * c);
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
  // The engine's types require a canvas of a web page, but the native canvas works too.
  const target = { canvas: null, canvasContext: context } as unknown as Pick<RenderParameters, 'canvas'>;
  await page.render({ ...target, viewport, background: '#ffffff' }).promise;
  return canvas.encode('png');
}
