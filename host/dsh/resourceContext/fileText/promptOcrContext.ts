// Creates what prompts and tools need to read scanned pages: the recognition on this computer, its limits and its
// cache, and the cloud for files that are hard to read.
import { createHash } from 'node:crypto';
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import { createAwakeClock } from '../../../common/awakeClock.ts';
import { realClock } from '../../../common/clock.ts';
import { documentFiles } from '../../../common/smallDocument.ts';
import { currentOwnerScope } from '../../../localWorkspace/access.ts';
import type { BoundedLogger } from '../../boundedLog.ts';
import { type CloudOcrFallbackDeps, createCloudOcrFallback } from './cloudOcr.ts';
import type { ImageOcrReader, PromptOcrContext } from './documentExtraction.ts';
import { createPdfOcrCache, type SavedPdfOcrCache } from './pdfOcrCache.ts';
import type { WorkspaceFileEntry } from './workspaceStoreAdapter.ts';

export interface PromptOcrDeps {
  /** The file in which recognised texts are saved. Null if they shouldn't be saved. */
  readonly cacheFilePath: string | null;
  readonly cloud?: Pick<CloudOcrFallbackDeps, 'baseUrl' | 'voktTokenProvider' | 'http' | 'clock'>;
  /** Recognises the text of an image on this computer. */
  readonly readImage: ImageOcrReader;
  readonly logger: Pick<BoundedLogger, 'info'>;
}

export interface SavingOcrContext extends PromptOcrContext {
  readonly cache: SavedPdfOcrCache | null;
}

export function createPromptOcrContext({
  cacheFilePath,
  cloud,
  readImage,
  logger,
}: PromptOcrDeps): SavingOcrContext {
  logger.info(
    `prompt ocr context assembled: identitySource=localWorkspace ownerScopeNow=${currentOwnerScope()} cacheFile=${cacheFilePath ? 'set' : 'null'}`,
  );
  if (!cloud?.baseUrl)
    logger.info('prompt ocr context: cloud fallback not assembled (cloud agent config missing)');
  return {
    ownerScope: currentOwnerScope,
    createPageRecognizer:
      ({ workspaceId, fileId, entry }) =>
      async ({ pngBytes: bytes, pageNumber }) => {
        const page = createPageFileEntry(entry, pageNumber, bytes);
        const requestId = `pdf-ocr-${fileId}-p${pageNumber}`;
        const answer = await readImage({
          workspaceId,
          fileId: page.fileId,
          entry: page,
          bytes,
          requestId,
        });
        if (answer.ok) return { ok: true, text: normalizeOcrCurrencySeparators(answer.text) };
        return { ok: false, kind: answer.kind === 'unavailable' ? 'unavailable' : 'failed' };
      },
    maxOcrPages: DSH_BRIDGE_LIMITS.maxWorkspaceResourceOcrPages,
    timeoutMs: DSH_BRIDGE_LIMITS.maxWorkspaceResourceOcrTimeoutMs,
    budgetMsPerTurn: DSH_BRIDGE_LIMITS.maxWorkspaceResourceOcrBudgetMsPerTurn,
    clock: createAwakeClock(realClock),
    cache: cacheFilePath ? createPdfOcrCache({ ...documentFiles, filePath: cacheFilePath }) : null,
    ...(cloud?.baseUrl && { cloudOcrFallback: createCloudOcrFallback(cloud) }),
  };
}

/** Describes the picture of a page as if it were a separate file in the workspace. */
function createPageFileEntry(
  pdf: WorkspaceFileEntry,
  pageNumber: number,
  bytes: Uint8Array,
): WorkspaceFileEntry {
  const baseName = pdf.name.replace(/\.[^.]+$/, '') || pdf.name;
  return {
    fileId: `${pdf.fileId}-ocr-p${pageNumber}`,
    workspaceId: pdf.workspaceId,
    name: `${baseName}（第 ${pageNumber} 页）.png`,
    extension: 'png',
    contentHash: createHash('sha256').update(bytes).digest('hex'),
    sizeBytes: bytes.length,
    mediaType: 'image/png',
    canReadText: false,
  };
}

/** Changes ￥1.234.567.89 to ￥1,234,567.89. In amounts after a yuan sign, commas are often read as dots. */
export function normalizeOcrCurrencySeparators(text: string): string {
  return text.replace(/￥\s*\d{1,3}(?:\.\d{3})+\.\d{2}(?!\d)/g, (amount) =>
    amount.replaceAll('.', ',').replace(/,(?=\d\d$)/, '.'),
  );
}
