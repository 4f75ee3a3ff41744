// Keeps what the recognition of scanned files gave, because it takes minutes: the texts used last, in one document on disk.
import { DSH_BRIDGE_LIMITS } from '../../../../src/services/dsh/protocol/bridgeTables.ts';
import { isFilled, isRecord, isWholeNumber, parseJson } from '../../../../src/services/dsh/text.ts';
import type { DocumentFiles } from '../../../common/smallDocument.ts';
import type { ExtractedText, PdfOcrCache } from './documentExtraction.ts';

const MAX_ENTRIES = DSH_BRIDGE_LIMITS.maxWorkspaceResourceOcrCacheEntries;
/** Earlier versions put the file's id before the hash of its content. */
const FORMER_FILE_ID_PREFIX = /^lf_[0-9a-f]{32}:(?=[0-9a-f]{64}(?::|$))/;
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

/** Neither operation fails: without its document the cache lasts as long as the process. */
export function createPdfOcrCache({ filePath, nowMs = Date.now, ...fs }: PdfOcrCacheDeps): PdfOcrCache {
  /** The one used last stands last. Null until the first use. */
  let entries: PdfOcrCacheEntry[] | null = null;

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
    entries = [...loadEntries().filter(({ key }) => key !== entry.key), entry].slice(-MAX_ENTRIES);
    try {
      fs.writeFileSync(filePath, `${JSON.stringify({ version: 1, entries })}\n`);
    } catch {
      // It is tried again with the next text.
    }
  }

  return {
    get(key) {
      const entry = loadEntries().findLast((row) =>
        [row.key, row.key.replace(FORMER_FILE_ID_PREFIX, '')].includes(key),
      );
      if (!entry) return null;
      storeAsLatest({ ...entry, usedAt: nowMs() });
      const { text, stoppedEarly, pagesProcessed, pageCount } = entry;
      return { text, stoppedEarly, pagesProcessed, pageCount };
    },
    put(key, { text, stoppedEarly, pagesProcessed, pageCount }) {
      const entry = { key, text, stoppedEarly, pagesProcessed, pageCount, usedAt: nowMs() };
      if (isEntry(entry)) storeAsLatest(entry);
    },
  };
}

function isEntry(value: unknown): value is PdfOcrCacheEntry {
  return (
    isRecord(value) &&
    isFilled(value.key) &&
    isFilled(value.text) &&
    value.text.length <= ENTRY_TEXT_MAX_CHARS &&
    typeof value.stoppedEarly === 'boolean' &&
    [value.pagesProcessed, value.pageCount, value.usedAt].every((count) => isWholeNumber(count, 0))
  );
}
