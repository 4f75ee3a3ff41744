// Recognises scanned PDF files. All files of a prompt or tool call share the time for recognition on this computer. If
// the recognised text is poor, the cloud's text can replace it.
import { hash } from 'node:crypto';
import type { Clock } from '../../../common/clock.ts';
import type { ExtractedText, PageRecognizer, PromptOcrContext } from './documentExtraction.ts';
import { type CloudOcrTriggerReason, needsCloudOcrFallback } from './pdfTextQuality.ts';
import { SCANNED_OCR_MARKER, SCANNED_OCR_MARKER_ANCHOR } from './scannedPages.ts';
import type { WorkspaceFileEntry } from './workspaceStoreAdapter.ts';

/**
 * The cloud's text is used only if it is longer than this share of the local text: a shorter text has probably lost
 * something. The share depends on why the cloud was asked. It is higher for the last two reasons, which also occur with
 * good local texts.
 */
const CLOUD_OCR_MIN_LOCAL_RATIO: Readonly<Record<CloudOcrTriggerReason, number>> = {
  'low-char-density': 0.3,
  'low-confidence': 0.3,
  fragmented: 0.9,
  'amount-degradation': 0.9,
};

/** The state of the recognition of scanned pages, shared by all files of a prompt or tool call. */
export interface CallOcrState {
  readonly context: PromptOcrContext;
  /** Who was signed in when the call began. */
  readonly ownerScope: string | null | undefined;
  readonly isStopped: () => boolean;
  readonly clock: Clock;
  elapsedMs: number;
}

/** Computes the key from the bytes that were read, because the hash in the file index may be outdated. */
export const ocrCacheKey = (bytes: Uint8Array): string => hash('sha256', bytes);

/** Returns true if the call was stopped or another user has signed in. The remaining pages must not be read then. */
const isNoLongerWanted = ({ context, ownerScope, isStopped }: CallOcrState): boolean =>
  isStopped() || context.ownerScope?.() !== ownerScope;

export const hasNoTimeLeft = ({ elapsedMs, context }: CallOcrState): boolean =>
  elapsedMs >= context.budgetMsPerTurn;

/**
 * Counts the time for each page towards the limit that all files share. This limit is checked only at the first scanned
 * page of a file. For the other pages, only the file's own limits apply.
 */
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
      const startedAt = ocr.clock.now();
      try {
        return await recognize(page);
      } finally {
        ocr.elapsedMs += ocr.clock.now() - startedAt;
      }
    },
  };
}

/** If the local text is poor, asks the cloud for a better one. Returns null if the local text should be used. */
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
    // A useless text is cached too: the cloud would return it again.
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

/**
 * If the local text has a notice about scanned pages, the cloud's text gets one too. If the cloud found no text, as in
 * a file of photos, the result is only this notice.
 */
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

/** Doesn't count white space. If a text was broken into tiny lines, many of its characters are line breaks. */
const countCharacters = (text: string): number => text.replace(/\s+/g, '').length;
