// Reads the scanned pages of a PDF: draws each page and has its text recognised. The result begins with a notice that
// tells the model which pages were recognised.
import { isBlank } from '#shared/text.ts';
import { errorText } from '../../../common/errorText.ts';
import type {
  DocumentTextExtraction,
  ExtractedText,
  PageRecognizer,
  PdfOcrFallbackOptions,
} from './documentExtraction.ts';
import { appendFields, normalizeExtractedText, toExtractionResult, toWholeNumber } from './extractedText.ts';
import type { PageFields } from './readerProcess/pdfFields.ts';

/** Every notice that is put before the text of scanned pages begins with this text. */
export const SCANNED_OCR_MARKER_ANCHOR = '【扫描件本地识别';
export const SCANNED_OCR_MARKER = `${SCANNED_OCR_MARKER_ANCHOR}（OCR）】`;

/** The result of `raceOcrPageWithDeadline` if the time is over. */
const OCR_PAGE_DEADLINE = 'ocr-page-deadline';

/** The pages of a PDF before recognition: the text of normal pages, and which pages are scanned. */
export interface PdfOcrPlan {
  /** The pages that were read, in order. For a scanned page, `text` is null. */
  readonly entries: readonly {
    readonly pageNumber: number;
    readonly text: string | null;
    readonly fields?: PageFields;
  }[];
  readonly pageCount: number;
  readonly textLayerStoppedEarly: boolean;
}

/** Returns a page as a PNG. Null means that the reader process has ended, so no further page can be drawn. */
export type DrawPdfPage = (pageNumber: number) => Promise<Uint8Array | null>;

/**
 * Recognises the scanned pages and adds their text to that of the other pages. `drawPage` is null if this computer
 * can't draw pages.
 */
export async function runPdfOcrFallback(
  drawPage: DrawPdfPage | null,
  { recognizePage, maxOcrPages, timeoutMs, cache, cacheKey }: PdfOcrFallbackOptions,
  byteBudget: number,
  plan: PdfOcrPlan,
): Promise<DocumentTextExtraction> {
  const { entries, pageCount } = plan;
  const scannedPageNumbers = entries.filter(({ text }) => text === null).map(({ pageNumber }) => pageNumber);
  console.info(
    `[pdf-ocr] fallback run: entries=${entries.length} scanPages=${scannedPageNumbers.length} pageCount=${pageCount} cache=${cache ? 'on' : 'off'}`,
  );
  const cachedOutcome = cacheKey ? cache?.get(cacheKey) : null;
  if (cachedOutcome) return { ok: true, ...cachedOutcome };
  if (!drawPage) {
    const text = mergeTexts(plan, new Map());
    return toExtractionResult({ text, stoppedEarly: true, pagesProcessed: entries.length, pageCount });
  }

  const pagesToRecognize = scannedPageNumbers.slice(0, toWholeNumber(maxOcrPages, 1));
  const drawWithPrefetch = prefetchDrawings(drawPage, pagesToRecognize);
  const recognition = await recognizeScans(pagesToRecognize, plan, {
    recognizePage: async (pageNumber) => {
      const pngBytes = await drawWithPrefetch(pageNumber);
      return pngBytes ? recognizePage({ pngBytes, pageNumber }) : { ok: false, kind: 'unavailable' };
    },
    deadline: Date.now() + toWholeNumber(timeoutMs, 1),
    byteBudget,
  });
  // If another attempt may find more text, the result is marked as incomplete and isn't cached.
  const canImprove = recognition.isTimedOut || recognition.wasUnavailable;
  const mergedText = mergeTexts(plan, recognition.texts);
  if (mergedText === '') return { ok: false, reason: canImprove ? 'no-text' : 'ocr-failed' };
  const outcome = buildOutcomeWithNotice(mergedText, scannedPageNumbers, plan, recognition, canImprove);
  if (cacheKey && !canImprove) cache?.put(cacheKey, outcome);
  return { ok: true, ...outcome };
}

/**
 * Returns a function that draws the requested page, and then starts to draw the next one. So the next page is drawn
 * while the caller has the first one recognised. Request the pages in the order of `pageNumbers`.
 */
function prefetchDrawings(drawPage: DrawPdfPage, pageNumbers: readonly number[]): DrawPdfPage {
  let nextDrawing: ReturnType<DrawPdfPage> | null = null;
  return async (pageNumber) => {
    const drawing = nextDrawing ?? drawPage(pageNumber);
    nextDrawing = null;
    const pngBytes = await drawing;
    const nextPageNumber = pageNumbers[pageNumbers.indexOf(pageNumber) + 1];
    if (pngBytes && nextPageNumber !== undefined) {
      nextDrawing = drawPage(nextPageNumber);
      // Avoids an unhandled rejection. The error is thrown when the caller requests this page.
      nextDrawing.catch(() => {});
    }
    return pngBytes;
  };
}

interface RecognitionResult {
  /** The recognised texts by page number. */
  readonly texts: ReadonlyMap<number, string>;
  readonly attemptedPages: readonly number[];
  readonly isTimedOut: boolean;
  /** True if recognition was unavailable for at least one page. */
  readonly wasUnavailable: boolean;
}

async function recognizeScans(
  scannedPageNumbers: readonly number[],
  plan: PdfOcrPlan,
  {
    recognizePage,
    deadline,
    byteBudget,
  }: {
    readonly recognizePage: (pageNumber: number) => ReturnType<PageRecognizer>;
    readonly deadline: number;
    readonly byteBudget: number;
  },
): Promise<RecognitionResult> {
  const texts = new Map<number, string>();
  const attemptedPages: number[] = [];
  let isTimedOut = false;
  let wasUnavailable = false;
  for (const pageNumber of scannedPageNumbers) {
    isTimedOut = Date.now() >= deadline;
    if (isTimedOut) break;
    try {
      const answer = await raceOcrPageWithDeadline(recognizePage(pageNumber), deadline);
      isTimedOut = answer === OCR_PAGE_DEADLINE;
      if (answer === OCR_PAGE_DEADLINE) break;
      if (answer.ok && !isBlank(answer.text)) texts.set(pageNumber, answer.text);
      wasUnavailable ||= !answer.ok && answer.kind === 'unavailable';
    } catch (error) {
      const message = errorText(error).slice(0, 160) || 'unknown';
      console.warn(`[pdf-ocr] page ${pageNumber} skipped by render/recognize error: ${message}`);
    }
    attemptedPages.push(pageNumber);
    if (Buffer.byteLength(mergeTexts(plan, texts)) >= byteBudget) break;
  }
  return { texts, attemptedPages, isTimedOut, wasUnavailable };
}

function mergeTexts({ entries }: PdfOcrPlan, recognized: ReadonlyMap<number, string>): string {
  return normalizeExtractedText(
    entries
      .map(({ pageNumber, text, fields }) => {
        const recognizedText = recognized.get(pageNumber);
        return recognizedText === undefined
          ? appendFields(text ?? '', fields?.filledText)
          : appendFields(recognizedText, fields?.undrawnText);
      })
      .join('\n'),
  );
}

function buildOutcomeWithNotice(
  mergedText: string,
  scannedPageNumbers: readonly number[],
  { entries, pageCount, textLayerStoppedEarly }: PdfOcrPlan,
  { texts, attemptedPages, isTimedOut }: RecognitionResult,
  canImprove: boolean,
): ExtractedText {
  const isIncomplete = attemptedPages.length < scannedPageNumbers.length;
  const isWhollyScanned = scannedPageNumbers.length === entries.length;
  const pagesWithoutText = attemptedPages.filter((pageNumber) => !texts.has(pageNumber));
  const gapsNote =
    pagesWithoutText.length > 0 ? `；第 ${compressPageNumbers(pagesWithoutText)} 页没有识别出文字` : '';
  const buildOutcome = (notice: string, stoppedEarly = false): ExtractedText => ({
    text: `${SCANNED_OCR_MARKER_ANCHOR}${notice}】\n${mergedText}`,
    stoppedEarly: stoppedEarly || textLayerStoppedEarly || isIncomplete || canImprove,
    pagesProcessed: isWhollyScanned ? attemptedPages.length : entries.length,
    pageCount,
  });

  if (isWhollyScanned) {
    const range = `前 ${attemptedPages.length} 页内容（共 ${pageCount} 页）`;
    if (isTimedOut) return buildOutcome(`：识别超时，以下为已识别的${range}${gapsNote}`);
    return buildOutcome(
      attemptedPages.length < pageCount ? `：以下为${range}${gapsNote}` : `（OCR）${gapsNote}`,
    );
  }
  if (texts.size === 0)
    return buildOutcome(`：第 ${compressPageNumbers(scannedPageNumbers)} 页为扫描页，未能识别出文字`, true);
  let limitNote = isIncomplete ? `（仅识别前 ${attemptedPages.length} 个扫描页）` : '';
  if (isTimedOut) limitNote = '（识别超时，按已识别部分收口）';
  return buildOutcome(
    `（OCR）：第 ${compressPageNumbers([...texts.keys()])} 页为扫描页，已本地识别${limitNote}${gapsNote}`,
  );
}

/**
 * Waits for the recognition, but not longer than the deadline. The recognition can't be cancelled, so a late result is
 * ignored.
 */
async function raceOcrPageWithDeadline<T>(
  recognition: Promise<T>,
  deadline: number,
): Promise<T | typeof OCR_PAGE_DEADLINE> {
  recognition.catch(() => {});
  const timeLeft = deadline - Date.now();
  if (timeLeft <= 0) return OCR_PAGE_DEADLINE;
  let timer: NodeJS.Timeout | undefined;
  const expiry = new Promise<typeof OCR_PAGE_DEADLINE>((resolve) => {
    timer = setTimeout(resolve, timeLeft, OCR_PAGE_DEADLINE);
  });
  try {
    return await Promise.race([recognition, expiry]);
  } finally {
    clearTimeout(timer);
  }
}

/** Writes page numbers as ranges: 8, 1, 2, 5, 3 and 7 become "1-3、5、7-8". */
export function compressPageNumbers(pageNumbers: readonly number[]): string {
  const ranges: { first: number; last: number }[] = [];
  for (const pageNumber of [...pageNumbers].sort((one, other) => one - other)) {
    const range = ranges.at(-1);
    if (range && range.last === pageNumber - 1) range.last = pageNumber;
    else ranges.push({ first: pageNumber, last: pageNumber });
  }
  return ranges.map(({ first, last }) => (first === last ? first : `${first}-${last}`)).join('、');
}
