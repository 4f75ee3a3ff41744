// Reads the scanned pages of a PDF: draws each page and has its text recognised. The result begins with a notice that
// tells the model which pages were recognised.
import { isBlank } from '#shared/simpleValues.ts';
import { createAwakeClock } from '../../../common/awakeClock.ts';
import { type Clock, realClock, type TimerHandle } from '../../../common/clock.ts';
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
/** Before these texts, there is another notice if scanned pages weren't read. It begins with this text. */
export const UNREAD_SCANS_ANCHOR = `${SCANNED_OCR_MARKER_ANCHOR}不完整`;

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
  {
    recognizePage,
    maxOcrPages,
    timeoutMs,
    cache,
    cacheKey,
    clock = createAwakeClock(realClock),
  }: PdfOcrFallbackOptions,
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

  const pageLimit = toWholeNumber(maxOcrPages, 1);
  const pagesToRecognize = scannedPageNumbers.slice(0, pageLimit);
  const drawWithPrefetch = prefetchDrawings(drawPage, pagesToRecognize);
  const recognition = await recognizeScans(pagesToRecognize, plan, {
    recognizePage: async (pageNumber) => {
      const pngBytes = await drawWithPrefetch(pageNumber);
      return pngBytes ? recognizePage({ pngBytes, pageNumber }) : { ok: false, kind: 'unavailable' };
    },
    clock,
    deadline: clock.now() + toWholeNumber(timeoutMs, 1),
    byteBudget,
  });
  // If another attempt may find more text, the result is marked as incomplete and isn't cached.
  const canImprove = recognition.isTimedOut || recognition.unavailablePages.length > 0;
  const mergedText = mergeTexts(plan, recognition.texts);
  if (mergedText === '') return { ok: false, reason: canImprove ? 'no-text' : 'ocr-failed' };
  const preface = buildUnreadPagesNotice(scannedPageNumbers, recognition, pageLimit);
  const outcome = {
    ...buildOutcomeWithNotice(mergedText, scannedPageNumbers, plan, recognition, canImprove),
    ...(preface && { preface }),
  };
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
  /** The attempted pages for which recognition was unavailable. */
  readonly unavailablePages: readonly number[];
}

async function recognizeScans(
  scannedPageNumbers: readonly number[],
  plan: PdfOcrPlan,
  {
    recognizePage,
    clock,
    deadline,
    byteBudget,
  }: {
    readonly recognizePage: (pageNumber: number) => ReturnType<PageRecognizer>;
    readonly clock: Clock;
    readonly deadline: number;
    readonly byteBudget: number;
  },
): Promise<RecognitionResult> {
  const texts = new Map<number, string>();
  const attemptedPages: number[] = [];
  const unavailablePages: number[] = [];
  let isTimedOut = false;
  for (const pageNumber of scannedPageNumbers) {
    isTimedOut = clock.now() >= deadline;
    if (isTimedOut) break;
    try {
      const answer = await raceOcrPageWithDeadline(recognizePage(pageNumber), deadline, clock);
      isTimedOut = answer === OCR_PAGE_DEADLINE;
      if (answer === OCR_PAGE_DEADLINE) break;
      if (answer.ok && !isBlank(answer.text)) texts.set(pageNumber, answer.text);
      if (!answer.ok && answer.kind === 'unavailable') unavailablePages.push(pageNumber);
    } catch (error) {
      const message = errorText(error).slice(0, 160) || 'unknown';
      console.warn(`[pdf-ocr] page ${pageNumber} skipped by render/recognize error: ${message}`);
    }
    attemptedPages.push(pageNumber);
    if (Buffer.byteLength(mergeTexts(plan, texts)) >= byteBudget) break;
  }
  return { texts, attemptedPages, isTimedOut, unavailablePages };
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
 * Returns a notice for the model if scanned pages weren't read. The user sees the whole file, so he must be told that
 * the model doesn't. Pages that were read but have no text, such as photos, don't count.
 */
function buildUnreadPagesNotice(
  scannedPageNumbers: readonly number[],
  { attemptedPages, unavailablePages }: RecognitionResult,
  pageLimit: number,
): string {
  const skippedPages = scannedPageNumbers.slice(attemptedPages.length);
  const unreadPages = [...unavailablePages, ...skippedPages];
  if (unreadPages.length === 0) return '';
  const advice = skippedPages.length > 0 ? `把文件拆成每份不超过 ${pageLimit} 页再附上` : '稍后再试';
  return `${UNREAD_SCANS_ANCHOR}：第 ${compressPageNumbers(unreadPages)} 页没有读取。回答时请告诉用户缺了这些页，并建议他${advice}】\n`;
}

/**
 * Waits for the recognition, but not longer than the deadline. The recognition can't be cancelled, so a late result is
 * ignored.
 */
async function raceOcrPageWithDeadline<T>(
  recognition: Promise<T>,
  deadline: number,
  clock: Clock,
): Promise<T | typeof OCR_PAGE_DEADLINE> {
  recognition.catch(() => {});
  const timeLeft = deadline - clock.now();
  if (timeLeft <= 0) return OCR_PAGE_DEADLINE;
  let timer: TimerHandle;
  const expiry = new Promise<typeof OCR_PAGE_DEADLINE>((resolve) => {
    timer = clock.setTimeout(() => resolve(OCR_PAGE_DEADLINE), timeLeft);
  });
  try {
    return await Promise.race([recognition, expiry]);
  } finally {
    clock.clearTimeout(timer);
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
