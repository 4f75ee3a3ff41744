// Saves the recognised texts of scanned files, because recognition can take minutes. The most recently used texts are
// kept in one JSON file.
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import { isFilled, isRecord, isWholeNumber, parseJson } from '#shared/simpleValues.ts';
import { removeFile } from '../../../common/removal.ts';
import type { DocumentFiles } from '../../../common/smallDocument.ts';
import type { ExtractedText, PdfOcrCache } from './documentExtraction.ts';

const MAX_ENTRIES = DSH_BRIDGE_LIMITS.maxWorkspaceResourceOcrCacheEntries;
/** In keys saved by earlier versions of the application, the file's id comes before the content hash. */
const OLD_KEY_PREFIX = /^lf_[0-9a-f]{32}:(?=[0-9a-f]{64}(?::|$))/;
const ENTRY_TEXT_MAX_CHARS = 4 * DSH_BRIDGE_LIMITS.maxWorkspaceResourceFileBytes;

interface PdfOcrCacheEntry extends ExtractedText {
  readonly key: string;
  /** Milliseconds since the epoch. */
  readonly usedAt: number;
}

export interface PdfOcrCacheDeps extends DocumentFiles {
  readonly filePath: string;
  readonly nowMs?: () => number;
}

export interface SavedPdfOcrCache extends PdfOcrCache {
  /**
   * Deletes all saved texts for good, because one of them may be the text of a file that the user has deleted. From then
   * on, this cache saves nothing, because the recognition of that file may still be running. Create a new cache for other
   * files. Throws if the JSON file can't be deleted.
   */
  discard(): void;
}

/** `get` and `put` never throw. If the JSON file can't be written, the texts are kept only in memory. */
export function createPdfOcrCache({ filePath, nowMs = Date.now, ...fs }: PdfOcrCacheDeps): SavedPdfOcrCache {
  /** The most recently used entry is the last. Null until the JSON file has been read. */
  let entries: PdfOcrCacheEntry[] | null = null;
  let isDiscarded = false;

  function loadEntries(): PdfOcrCacheEntry[] {
    entries ??= readEntries();
    return entries;
  }

  function readEntries(): PdfOcrCacheEntry[] {
    try {
      const document = fs.existsSync(filePath) ? parseJson(fs.readFileSync(filePath, 'utf8')) : null;
      const rows = isRecord(document) && Array.isArray(document.entries) ? document.entries : [];
      return rows.filter(isEntry).slice(0, MAX_ENTRIES);
    } catch {
      return [];
    }
  }

  function storeAsLatest(entry: PdfOcrCacheEntry): void {
    if (isDiscarded) return;
    entries = [...loadEntries().filter(({ key }) => key !== entry.key), entry].slice(-MAX_ENTRIES);
    try {
      fs.writeFileSync(filePath, `${JSON.stringify({ version: 1, entries })}\n`);
    } catch {
      // The next time a text is saved or used, all entries are written again.
    }
  }

  return {
    get(key) {
      const entry = loadEntries().findLast((row) =>
        [row.key, row.key.replace(OLD_KEY_PREFIX, '')].includes(key),
      );
      if (!entry) return null;
      storeAsLatest({ ...entry, usedAt: nowMs() });
      const { text, preface, stoppedEarly, pagesProcessed, pageCount } = entry;
      return { text, ...(preface && { preface }), stoppedEarly, pagesProcessed, pageCount };
    },
    put(key, { text, preface, stoppedEarly, pagesProcessed, pageCount }) {
      const counts = { stoppedEarly, pagesProcessed, pageCount, usedAt: nowMs() };
      const entry = { key, text, ...(preface && { preface }), ...counts };
      if (isEntry(entry)) storeAsLatest(entry);
    },
    discard() {
      isDiscarded = true;
      entries = [];
      removeFile(filePath);
    },
  };
}

function isEntry(value: unknown): value is PdfOcrCacheEntry {
  return (
    isRecord(value) &&
    isFilled(value.key) &&
    isFilled(value.text) &&
    (value.preface === undefined || isFilled(value.preface)) &&
    value.text.length <= ENTRY_TEXT_MAX_CHARS &&
    typeof value.stoppedEarly === 'boolean' &&
    [value.pagesProcessed, value.pageCount, value.usedAt].every((count) => isWholeNumber(count, 0))
  );
}
