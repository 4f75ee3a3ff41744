// Reads the text in an image with the document worker. The image is a picture file in the workspace, or a page of a
// scanned PDF.
import { isBlank } from '#shared/simpleValues.ts';
import { errorText } from '../../common/errorText.ts';
import { ownerScopeOf } from '../../localWorkspace/access.ts';
import type { ImageOcrFailure, ImageOcrReader, ImageToRead } from '../resourceContext/index.ts';
import { documentFormatForExtension, READ_IMAGE_FORMATS, READ_IMAGE_MAX_BYTES } from './fileFormats.ts';
import { documentToolsLogger, type LogDelegate } from './logger.ts';
import type { DocumentWorkerSource } from './sharedManager.ts';
import { renderSnapshotText } from './snapshotText.ts';
import {
  invokeWorker,
  limitToSignedInUser,
  registerWorkerFile,
  setWorkerScope,
  workerFileOf,
} from './workerFiles.ts';
import { type DocumentWorkerCall, workerGoneCode } from './workerProcess.ts';

/**
 * What the reader needs from the application. Both functions are called anew for each image, so
 * the worker and the user may change after the reader has been created.
 */
export interface ImageOcrDeps {
  /**
   * Can return null. The reader then answers `unavailable`.
   */
  readonly getWorker: DocumentWorkerSource;
  /** Null while nobody is signed in. */
  readonly ownerScope: () => string | null;
  readonly logger?: LogDelegate;
}

/**
 * Translates the worker's error codes into the reader's kinds of failure. A code that isn't listed
 * becomes `internal`.
 */
const FAILURE_BY_CODE: Readonly<Record<string, ImageOcrFailure>> = {
  source_not_found: 'not-found',
  unsupported_format: 'unsupported-format',
  unsupported_capability: 'unsupported-format',
  policy_rejected: 'too-large',
  provider_unavailable: 'unavailable',
  provider_timeout: 'unavailable',
  parse_failed: 'unsupported',
};

/**
 * The checks that need no worker come first, so an unsuitable image doesn't start the process.
 * Errors from the start and from the requests become failure answers instead of exceptions.
 */
export function createWorkspaceImageOcrReader(deps: ImageOcrDeps): ImageOcrReader {
  const { getWorker } = deps;
  const logger = documentToolsLogger(deps.logger, 'service');
  // Without `logLine`, nothing is logged here. That is the case for failures that the worker
  // itself reports.
  const fail = (kind: ImageOcrFailure, logLine?: string) => {
    if (logLine) logger.warn(`workspace image ocr ${logLine}`);
    return { ok: false, kind } as const;
  };

  return async (image) => {
    const { extension, sizeBytes } = image.entry;
    // This also refuses unknown extensions, because they count as `docx`. `jfif` passes, as
    // `jpeg`.
    if (!READ_IMAGE_FORMATS.includes(documentFormatForExtension(extension)))
      return fail('unsupported-format', `rejected: unsupported-format ext=${extension}`);
    if (sizeBytes > READ_IMAGE_MAX_BYTES) return fail('too-large', `rejected: too-large size=${sizeBytes}`);
    const ownerScope = ownerScopeOf(deps);
    if (ownerScope === null) return fail('unavailable', 'unavailable: ownerScope=null (identity missing)');
    const manager = getWorker();
    if (manager === null)
      return fail('unavailable', 'unavailable: worker manager=null (loadWorkerManager threw/returned null)');
    let call: DocumentWorkerCall;
    try {
      // The user is compared through a function because another one can sign in while `ensure`
      // waits or between two requests.
      call = limitToSignedInUser(await manager.ensure(), () => ownerScopeOf(deps) !== ownerScope);
    } catch (error) {
      // After too many crashes, `ensure` goes on failing until the application restarts, so this
      // case has its own kind.
      const kind = manager.needsRestart?.() ? 'needs-restart' : 'unavailable';
      return fail(kind, `unavailable: manager.ensure() threw: ${detailOf(error)}`);
    }
    try {
      // The `await` is necessary: without it, a rejection would bypass the `catch` below.
      return await readImage(call, image, ownerScope);
    } catch (error) {
      const goneCode = workerGoneCode(error);
      if (goneCode) return fail('unavailable', `worker failure (${goneCode})`);
      return fail('internal', `failed: ${detailOf(error)}`);
    }
  };

  async function readImage(
    call: DocumentWorkerCall,
    { workspaceId, fileId, entry, bytes, requestId }: ImageToRead,
    ownerScope: string,
  ): ReturnType<ImageOcrReader> {
    // The image's own ids must follow the spread, because they replace those of the entry.
    const file = workerFileOf({ ...entry, workspaceId, fileId }, bytes);
    await setWorkerScope(call, { ownerScope, workspaceId });
    await registerWorkerFile(call, file);
    const outcome = await invokeWorker(call, 'read', file, { request_id: requestId });
    if (!outcome.ok) return fail(FAILURE_BY_CODE[outcome.code] ?? 'internal');
    const recognized = renderSnapshotText(outcome.result.snapshot);
    const { text, blockCount, tableCount } = recognized;
    // Blocks that contain only white space count as no text.
    if (isBlank(text)) return fail('unsupported', `empty snapshot: blocks=${blockCount}`);
    // Log only sizes and counts, not the recognized text.
    logger.info(`workspace image ocr ok: textChars=${text.length} blocks=${blockCount} tables=${tableCount}`);
    return { ok: true, ...recognized };
  }
}

/**
 * Uses `||` so that an empty error text becomes `unknown` too.
 */
const detailOf = (error: unknown): string => errorText(error).slice(0, 120) || 'unknown';
