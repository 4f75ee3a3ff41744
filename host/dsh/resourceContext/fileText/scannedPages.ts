// Reads the pages of a PDF that are only a picture: draws each, has it recognised, and puts a line before the text that
// tells the model what it rests on.
import { isBlank } from '../../../../src/services/dsh/text.ts';
import { errorText } from '../../../common/errorText.ts';
import type {
  DocumentTextExtraction,
  ExtractedText,
  PageRecognizer,
  PdfOcrFallbackOptions,
} from './documentExtraction.ts';
import { normalizeExtractedText, textOrNoText, wholeNumber, withFields } from './extractedText.ts';
import type { PageFields } from './readerProcess/pdfFields.ts';

/** Every line about scanned pages begins so. */
export const SCANNED_OCR_MARKER_ANCHOR = '【扫描件本地识别';
export const SCANNED_OCR_MARKER = `${SCANNED_OCR_MARKER_ANCHOR}（OCR）】`;

const OCR_PAGE_DEADLINE = 'ocr-page-deadline';

export interface PdfOcrPlan {
  /** The pages that were read, in their order; a scanned one has no text. */
  readonly entries: readonly {
    readonly pageNumber: number;
    readonly text: string | null;
    readonly fields?: PageFields;
  }[];
  readonly pageCount: number;
  readonly textLayerStoppedEarly: boolean;
}

/** Gives a page as a PNG; null when no page can be drawn any more. */
export type DrawPdfPage = (pageNumber: number) => Promise<Uint8Array | null>;

/** `drawPage` is null on a computer that can't draw. */
export async function runPdfOcrFallback(
  drawPage: DrawPdfPage | null,
  { recognizePage, maxOcrPages, timeoutMs, cache, cacheKey }: PdfOcrFallbackOptions,
  byteBudget: number,
  plan: PdfOcrPlan,
): Promise<DocumentTextExtraction> {
  const { entries, pageCount } = plan;
  const scans = entries.filter(({ text }) => text === null).map(({ pageNumber }) => pageNumber);
  console.info(
    `[pdf-ocr] fallback run: entries=${entries.length} scanPages=${scans.length} pageCount=${pageCount} cache=${cache ? 'on' : 'off'}`,
  );
  const known = cacheKey ? cache?.get(cacheKey) : null;
  if (known) return { ok: true, ...known };
  if (!drawPage) {
    const text = mergeTexts(plan, new Map());
    return textOrNoText({ text, stoppedEarly: true, pagesProcessed: entries.length, pageCount });
  }

  const wanted = scans.slice(0, wholeNumber(maxOcrPages, 1));
  const drawNext = drawAhead(drawPage, wanted);
  const run = await recognizeScans(wanted, plan, {
    recognizePage: async (pageNumber) => {
      const pngBytes = await drawNext(pageNumber);
      return pngBytes ? recognizePage({ pngBytes, pageNumber }) : { ok: false, kind: 'unavailable' };
    },
    deadline: Date.now() + wholeNumber(timeoutMs, 1),
    byteBudget,
  });
  // What another time may do better is neither final nor kept.
  const mayImprove = run.isTimedOut || run.wasUnavailable;
  const body = mergeTexts(plan, run.texts);
  if (body === '') return { ok: false, reason: mayImprove ? 'no-text' : 'ocr-failed' };
  const outcome = describeOutcome(body, scans, plan, run, mayImprove);
  if (cacheKey && !mayImprove) cache?.put(cacheKey, outcome);
  return { ok: true, ...outcome };
}

/** For pages that are asked for in this order: while one is being recognised, the next is drawn. */
function drawAhead(drawPage: DrawPdfPage, pageNumbers: readonly number[]): DrawPdfPage {
  let next: ReturnType<DrawPdfPage> | null = null;
  return async (pageNumber) => {
    const drawing = next ?? drawPage(pageNumber);
    next = null;
    const pngBytes = await drawing;
    const following = pageNumbers[pageNumbers.indexOf(pageNumber) + 1];
    if (pngBytes && following !== undefined) {
      next = drawPage(following);
      // Whoever asks for the page hears of it.
      next.catch(() => {});
    }
    return pngBytes;
  };
}

interface Run {
  /** By page number. */
  readonly texts: ReadonlyMap<number, string>;
  readonly attempted: readonly number[];
  readonly isTimedOut: boolean;
  /** Whether the reader was away for one of the pages. */
  readonly wasUnavailable: boolean;
}

async function recognizeScans(
  scans: readonly number[],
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
): Promise<Run> {
  const texts = new Map<number, string>();
  const attempted: number[] = [];
  let isTimedOut = false;
  let wasUnavailable = false;
  for (const pageNumber of scans) {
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
    attempted.push(pageNumber);
    if (Buffer.byteLength(mergeTexts(plan, texts)) >= byteBudget) break;
  }
  return { texts, attempted, isTimedOut, wasUnavailable };
}

function mergeTexts({ entries }: PdfOcrPlan, recognized: ReadonlyMap<number, string>): string {
  return normalizeExtractedText(
    entries
      .map(({ pageNumber, text, fields }) => {
        const seen = recognized.get(pageNumber);
        return seen === undefined
          ? withFields(text ?? '', fields?.filled)
          : withFields(seen, fields?.undrawn);
      })
      .join('\n'),
  );
}

function describeOutcome(
  body: string,
  scans: readonly number[],
  { entries, pageCount, textLayerStoppedEarly }: PdfOcrPlan,
  { texts, attempted, isTimedOut }: Run,
  mayImprove: boolean,
): ExtractedText {
  const isIncomplete = attempted.length < scans.length;
  const isWhollyScanned = scans.length === entries.length;
  const withoutText = attempted.filter((pageNumber) => !texts.has(pageNumber));
  const gaps = withoutText.length > 0 ? `；第 ${compressPageNumbers(withoutText)} 页没有识别出文字` : '';
  const outcome = (notice: string, stoppedEarly = false): ExtractedText => ({
    text: `${SCANNED_OCR_MARKER_ANCHOR}${notice}】\n${body}`,
    stoppedEarly: stoppedEarly || textLayerStoppedEarly || isIncomplete || mayImprove,
    pagesProcessed: isWhollyScanned ? attempted.length : entries.length,
    pageCount,
  });

  if (isWhollyScanned) {
    const range = `前 ${attempted.length} 页内容（共 ${pageCount} 页）`;
    if (isTimedOut) return outcome(`：识别超时，以下为已识别的${range}${gaps}`);
    return outcome(attempted.length < pageCount ? `：以下为${range}${gaps}` : `（OCR）${gaps}`);
  }
  if (texts.size === 0) return outcome(`：第 ${compressPageNumbers(scans)} 页为扫描页，未能识别出文字`, true);
  let limits = isIncomplete ? `（仅识别前 ${attempted.length} 个扫描页）` : '';
  if (isTimedOut) limits = '（识别超时，按已识别部分收口）';
  return outcome(
    `（OCR）：第 ${compressPageNumbers([...texts.keys()])} 页为扫描页，已本地识别${limits}${gaps}`,
  );
}

/** The recognition itself can't be stopped; once the time is over, its answer is dropped. */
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

/** 8, 1, 2, 5, 3 and 7 give "1-3、5、7-8". */
export function compressPageNumbers(pageNumbers: readonly number[]): string {
  const ranges: { first: number; last: number }[] = [];
  for (const pageNumber of [...pageNumbers].sort((one, other) => one - other)) {
    const range = ranges.at(-1);
    if (range && range.last === pageNumber - 1) range.last = pageNumber;
    else ranges.push({ first: pageNumber, last: pageNumber });
  }
  return ranges.map(({ first, last }) => (first === last ? first : `${first}-${last}`)).join('、');
}
