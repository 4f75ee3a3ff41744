// What reading scanned PDF files costs and yields within one prompt: the files share the time for local recognition,
// and the cloud's text takes the place of a weak local one.
import { hash } from 'node:crypto';
import type { ExtractedText, PageRecognizer, PromptOcrContext } from './documentExtraction.ts';
import { type CloudOcrTriggerReason, needsCloudOcrFallback } from './pdfTextQuality.ts';
import { SCANNED_OCR_MARKER, SCANNED_OCR_MARKER_ANCHOR } from './scannedPages.ts';
import type { WorkspaceFileEntry } from './workspaceStoreAdapter.ts';

/**
 * A text of the cloud that is shorter than this share of the local one has lost more than it has gained. The last two signs
 * of weakness also stand in good texts, so little of those may get lost.
 */
const CLOUD_OCR_MIN_LOCAL_RATIO: Readonly<Record<CloudOcrTriggerReason, number>> = {
  'low-char-density': 0.3,
  'low-confidence': 0.3,
  fragmented: 0.9,
  'amount-degradation': 0.9,
};

/** The recognition of scanned pages, as all files of one call use it. */
export interface CallOcrState {
  readonly context: PromptOcrContext;
  /** Who was signed in when the call began. */
  readonly ownerScope: string | null | undefined;
  readonly isStopped: () => boolean;
  readonly now: () => number;
  /** What it has taken so far. */
  elapsedMs: number;
}

/**
 * Made from the bytes, wherever the file lies: the hash that the store knows is that of the last scan, and the file may
 * have changed since.
 */
export const ocrCacheKey = (bytes: Uint8Array): string => hash('sha256', bytes);

/** What is left of the file is nobody's business any more, least of all of whoever has signed in since. */
const isNoLongerWanted = ({ context, ownerScope, isStopped }: CallOcrState): boolean =>
  isStopped() || context.ownerScope?.() !== ownerScope;

export const hasNoTimeLeft = ({ elapsedMs, context }: CallOcrState): boolean =>
  elapsedMs >= context.budgetMsPerTurn;

/** The budget is looked at before a file's first scanned page: a file that was begun runs to its own limits. */
export function wrapPageRecognizerWithTurnBudget(
  ocr: CallOcrState,
  entry: WorkspaceFileEntry,
): { readonly recognizePage: PageRecognizer; isExhausted(): boolean } {
  const { workspaceId, fileId } = entry;
  const recognize = ocr.context.createPageRecognizer({ workspaceId, fileId, entry });
  let isExhausted: boolean | null = null;
  return {
    isExhausted: () => isExhausted === true,
    async recognizePage(page) {
      isExhausted ??= hasNoTimeLeft(ocr);
      if (isExhausted || isNoLongerWanted(ocr)) return { ok: false, kind: 'unavailable' };
      const startedAt = ocr.now();
      try {
        return await recognize(page);
      } finally {
        ocr.elapsedMs += ocr.now() - startedAt;
      }
    },
  };
}

/** Null where the local text stays. */
export async function tryCloudOcrReplacement(
  local: ExtractedText,
  ocr: CallOcrState,
  {
    entry,
    bytes,
    cacheKey,
  }: { readonly entry: WorkspaceFileEntry; readonly bytes: Uint8Array; readonly cacheKey: string },
): Promise<ExtractedText | null> {
  const { cache, cloudOcrFallback } = ocr.context;
  const reason = cloudOcrFallback ? needsCloudOcrFallback(local) : null;
  if (!cloudOcrFallback || reason === null) return null;
  const key = `${cacheKey}:cloud`;
  const minLength = CLOUD_OCR_MIN_LOCAL_RATIO[reason] * countCharacters(local.text);
  const subject = `fileId=${entry.fileId} reason=${reason}`;

  let outcome = cache?.get(key) ?? null;
  const source = outcome ? 'cache' : 'live';
  if (!outcome && !isNoLongerWanted(ocr)) {
    const cloudText = await cloudOcrFallback({ bytes, filename: entry.name });
    outcome = cloudText === null ? null : buildCloudOutcome(cloudText.trim(), local);
    // Also where it is of no use: the cloud would say the same again.
    if (outcome) cache?.put(key, outcome);
  }
  if (!outcome || !isAdoptable(outcome.text, minLength)) {
    console.warn(`[pdf-ocr] cloud fallback degraded to local: ${subject}`);
    return null;
  }
  const lengths = `localChars=${local.text.length} cloudChars=${outcome.text.length}`;
  console.info(`[pdf-ocr] ocr cloud fallback used: ${subject} source=${source} ${lengths}`);
  return outcome;
}

/** A file without text, such as one of photos, is known by its notice line alone. */
function buildCloudOutcome(text: string, { text: localText, pageCount }: ExtractedText): ExtractedText {
  const isScanned = text === '' || localText.includes(SCANNED_OCR_MARKER_ANCHOR);
  return {
    text: isScanned ? `${SCANNED_OCR_MARKER}\n${text}`.trimEnd() : text,
    stoppedEarly: false,
    pagesProcessed: pageCount,
    pageCount,
  };
}

function isAdoptable(text: string, minLength: number): boolean {
  const textWithoutMarker = text.replace(SCANNED_OCR_MARKER, '');
  return countCharacters(textWithoutMarker) > minLength && !/[\0\ufffd]/.test(textWithoutMarker);
}

/** White space isn't counted: half of a text that fell to pieces are ends of lines. */
const countCharacters = (text: string): number => text.replace(/\s+/g, '').length;
