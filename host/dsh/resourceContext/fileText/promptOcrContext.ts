// Puts together what reads scanned pages for prompts and tools: the reader of images on this computer, the limits, the cache,
// and the cloud for what is read badly here. Made once; who is signed in is asked anew each time.
import { createHash } from 'node:crypto';
import { DSH_BRIDGE_LIMITS } from '../../../../src/services/dsh/protocol/bridgeTables.ts';
import { documentFiles } from '../../../common/smallDocument.ts';
import { currentOwnerScope } from '../../../localWorkspace/access.ts';
import type { BoundedLogger } from '../../boundedLog.ts';
import { type CloudOcrFallbackDeps, createCloudOcrFallback } from './cloudOcr.ts';
import { type PromptOcrContext, readImageText } from './documentExtraction.ts';
import { createPdfOcrCache } from './pdfOcrCache.ts';
import type { WorkspaceFileEntry } from './workspaceStoreAdapter.ts';

export interface PromptOcrDeps {
  /** Null where the texts aren't kept. */
  readonly cacheFilePath: string | null;
  readonly cloud?: Pick<CloudOcrFallbackDeps, 'baseUrl' | 'voktTokenProvider' | 'http' | 'clock'>;
  readonly logger: Pick<BoundedLogger, 'info'>;
}

export function createPromptOcrContext({ cacheFilePath, cloud, logger }: PromptOcrDeps): PromptOcrContext {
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
        const page = createPageEntry(entry, pageNumber, bytes);
        const requestId = `pdf-ocr-${fileId}-p${pageNumber}`;
        const answer = await readImageText({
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
    cache: cacheFilePath ? createPdfOcrCache({ ...documentFiles, filePath: cacheFilePath }) : null,
    ...(cloud?.baseUrl && { cloudOcrFallback: createCloudOcrFallback(cloud) }),
  };
}

/** The page's picture, as if it were a file beside the PDF. */
function createPageEntry(pdf: WorkspaceFileEntry, pageNumber: number, bytes: Uint8Array): WorkspaceFileEntry {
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

/** In amounts behind a yuan sign, separators of thousands are often read as dots. */
export function normalizeOcrCurrencySeparators(text: string): string {
  return text.replace(/￥\s*\d{1,3}(?:\.\d{3})+\.\d{2}(?!\d)/g, (amount) =>
    amount.replaceAll('.', ',').replace(/,(?=\d\d$)/, '.'),
  );
}
