// What reading scanned PDF files costs and yields within one prompt: the files share the time for local recognition,
// and the cloud's text takes the place of a weak local one.
import {
  type ExtractedText,
  getDocumentExtraction,
  type PageRecognizer,
  type PdfOcrCache,
  type PromptOcrContext,
} from './documentExtraction.ts';
import type { WorkspaceFileEntry } from './workspaceStoreAdapter.ts';

/** A shorter text of the cloud has lost more than it has gained. */
const CLOUD_OCR_MIN_LOCAL_RATIO = 0.3;
const SCANNED_OCR_MARKER_ANCHOR = '【扫描件本地识别';
const SCANNED_OCR_MARKER = `${SCANNED_OCR_MARKER_ANCHOR}（OCR）】`;

/** The recognition of scanned pages, as all files of one call use it. */
export interface OcrOfCall {
  readonly context: PromptOcrContext;
  readonly now: () => number;
  /** What it has taken so far. */
  elapsedMs: number;
}

export const ocrCacheKey = ({ fileId, contentHash }: WorkspaceFileEntry) =>
  `${fileId}:${contentHash.toLowerCase()}`;

/** The budget is looked at before a file's first scanned page: a file that was begun runs to its own limits. */
export function wrapPageRecognizerWithTurnBudget(
  ocr: OcrOfCall,
  entry: WorkspaceFileEntry,
): {
  readonly recognizePage: PageRecognizer;
  readonly cache: PdfOcrCache | null;
  isExhausted(): boolean;
} {
  const { workspaceId, fileId } = entry;
  const { cache } = ocr.context;
  const recognize = ocr.context.createPageRecognizer({ workspaceId, fileId, entry });
  let isExhausted: boolean | null = null;
  return {
    isExhausted: () => isExhausted === true,
    // Pages that only lacked the time are tried again with the next prompt.
    cache: cache && {
      get: (key) => cache.get(key),
      put(key, outcome) {
        if (!isExhausted) cache.put(key, outcome);
      },
    },
    async recognizePage(page) {
      isExhausted ??= ocr.elapsedMs >= ocr.context.budgetMsPerTurn;
      if (isExhausted) return { ok: false, kind: 'unavailable' };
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
  { cache, cloudOcrFallback }: PromptOcrContext,
  entry: WorkspaceFileEntry,
  bytes: Uint8Array,
): Promise<ExtractedText | null> {
  const reason = cloudOcrFallback ? getDocumentExtraction().needsCloudOcrFallback(local) : null;
  if (!cloudOcrFallback || reason === null) return null;
  const key = `${ocrCacheKey(entry)}:cloud`;
  const subject = `fileId=${entry.fileId} reason=${reason}`;

  const cached = cache?.get(key) ?? null;
  if (cached && isAdoptable(cached.text, local)) return adopt(cached, 'cache');
  const text = (await cloudOcrFallback({ bytes, filename: entry.name }))?.trim() ?? '';
  if (!isAdoptable(text, local)) {
    console.warn(`[pdf-ocr] cloud fallback degraded to local: ${subject}`);
    return null;
  }
  const { pageCount } = local;
  const isScanned = local.text.includes(SCANNED_OCR_MARKER_ANCHOR);
  const outcome = {
    text: isScanned ? `${SCANNED_OCR_MARKER}\n${text}` : text,
    stoppedEarly: false,
    pagesProcessed: pageCount,
    pageCount,
  };
  cache?.put(key, outcome);
  return adopt(outcome, 'live');

  function adopt(outcome: ExtractedText, source: 'cache' | 'live'): ExtractedText {
    const lengths = `localChars=${local.text.length} cloudChars=${outcome.text.length}`;
    console.info(`[pdf-ocr] ocr cloud fallback used: ${subject} source=${source} ${lengths}`);
    return outcome;
  }
}

function isAdoptable(text: string, local: ExtractedText): boolean {
  const { length } = text.trim();
  return length > CLOUD_OCR_MIN_LOCAL_RATIO * local.text.length && !/[\0\ufffd]/.test(text);
}
