// Reads the files of a tool call one by one: text files directly, other documents with the document worker.
import type { Clock, TimerHandle } from '../../common/clock.ts';
import type { CallScope } from '../documentWorker/documentTool.ts';
import { READ_IMAGE_FORMATS, READ_IMAGE_MAX_BYTES } from '../documentWorker/fileFormats.ts';
import type { DocumentWorkerSource } from '../documentWorker/sharedManager.ts';
import { renderSnapshotText } from '../documentWorker/snapshotText.ts';
import {
  fileIdForReadingOn,
  invokeWorker,
  limitToSignedInUser,
  readWorkspaceFileBytes,
  registerWorkerFile,
  setWorkerScope,
  toolErrorForWorkerCode,
  workerFileOf,
} from '../documentWorker/workerFiles.ts';
import type { DocumentWorkerCall } from '../documentWorker/workerProcess.ts';
import type {
  createDefaultWorkspaceResourceStoreAdapter,
  WorkspaceFileEntry,
} from '../resourceContext/index.ts';
import type { ToolEndpointOutcome } from '../tools/toolServices.ts';
import { PLAIN_TEXT_PARSER, type ReadingMaterial, type SkippedMaterial } from './materialTexts.ts';
import { readingToolOf } from './readingTools.ts';
import { type MaterialCall, refuse } from './request.ts';

export const AV_EXTENSIONS: readonly string[] = 'mp3 wav m4a aac flac ogg mp4 mov webm mkv avi'.split(' ');
const AV_SKIP_REASON = '音视频本地暂不支持转写';
const TEXT_EXTENSIONS: readonly string[] = ['txt', 'md', 'markdown', 'csv'];
const TEXT_PAGE_CHARS = 256 * 1024;
const READ_FAILED_REASON = '读取失败';
const NO_TEXT_REASON = '未提取到可识别文字';
const ABANDONED_CHECK_MS = 1000;

export type StoreAdapter = NonNullable<
  Awaited<ReturnType<typeof createDefaultWorkspaceResourceStoreAdapter>>
>;

export interface ReadingContext {
  readonly call: MaterialCall;
  readonly scope: CallScope;
  readonly adapter: StoreAdapter;
  readonly getWorker: DocumentWorkerSource;
  readonly clock: Clock;
  readonly warn: (message: string) => void;
  /** True if nobody waits for the answer any more. */
  isAbandonedByAll(): boolean;
  /** True if the user for whom the call works has signed out. */
  hasUserChanged(): boolean;
}

export interface ReadingResult {
  readonly materials: readonly ReadingMaterial[];
  readonly skipped: readonly SkippedMaterial[];
}

interface UnreadableFile {
  /** The answer to a call that can't go on without the file. */
  readonly refusal: ToolEndpointOutcome;
  /** Tells the model why the file is missing, if the call goes on without it. */
  readonly reason: string;
}

/** Thrown to end the whole call with the answer `outcome`, even if the tool usually skips files that can't be read. */
class RefusedError extends Error {
  override readonly name = 'Refused';
  readonly outcome: ToolEndpointOutcome;

  constructor(outcome: ToolEndpointOutcome) {
    super('refused');
    this.outcome = outcome;
  }
}

export async function readMaterials(
  context: ReadingContext,
  files: readonly WorkspaceFileEntry[],
): Promise<ReadingResult | ToolEndpointOutcome> {
  const { shouldSkipUnreadable = false } = readingToolOf(context.call.toolId);
  const materials: ReadingMaterial[] = [];
  const skipped: SkippedMaterial[] = [];
  const readWithWorker = createWorkerReader(context);
  try {
    for (const file of files) {
      if (context.hasUserChanged()) return refuse('UNAVAILABLE');
      const result = await readMaterial(context, readWithWorker, file);
      if (!('refusal' in result)) materials.push(result);
      else if (shouldSkipUnreadable) skipped.push({ name: file.name, reason: result.reason });
      else return result.refusal;
    }
    return { materials, skipped };
  } catch (error) {
    if (error instanceof RefusedError) return error.outcome;
    throw error;
  }
}

async function readMaterial(
  context: ReadingContext,
  readWithWorker: WorkerReader,
  file: WorkspaceFileEntry,
): Promise<ReadingMaterial | UnreadableFile> {
  const extension = file.extension.toLowerCase();
  if (TEXT_EXTENSIONS.includes(extension)) return readTextFile(context, file);
  if (AV_EXTENSIONS.includes(extension))
    return { refusal: refuse('UNSUPPORTED', { message: AV_SKIP_REASON }), reason: AV_SKIP_REASON };
  const readResult = await readWorkspaceFileBytes(file, context.adapter, { isOfAnyKind: true });
  if (!readResult.ok) return reportUnreadable(context, file, 'binary read', readResult.reason);
  const workerFile = workerFileOf(file, readResult.bytes);
  if (READ_IMAGE_FORMATS.includes(workerFile.format) && workerFile.sizeBytes > READ_IMAGE_MAX_BYTES)
    return { refusal: refuse('TOO_LARGE'), reason: '文件超过本地读取大小上限' };
  return readWithWorker(workerFile);
}

async function readTextFile(
  context: ReadingContext,
  file: WorkspaceFileEntry,
): Promise<ReadingMaterial | UnreadableFile> {
  const { workspaceId, fileId, name } = file;
  const pages: string[] = [];
  for (let offset = 0, hasMore = true; hasMore; ) {
    const page = await context.adapter.readTextPage({ workspaceId, fileId, offset, length: TEXT_PAGE_CHARS });
    if (!page.ok) return reportUnreadable(context, file, 'text page', page.reason);
    pages.push(page.content);
    offset += page.content.length;
    hasMore = page.hasMore && page.content !== '';
  }
  const text = pages.join('');
  // Many Chinese text files aren't in UTF-8. Their text arrives here with replacement characters, so it counts as
  // unreadable.
  if (text === '' || /[\0\ufffd]/.test(text))
    return { refusal: refuse('UNSUPPORTED', { message: `文档中${NO_TEXT_REASON}` }), reason: NO_TEXT_REASON };
  // With the line breaks of Windows, the empty lines between paragraphs wouldn't be recognised.
  return { name, fileId, parser: PLAIN_TEXT_PARSER, text: text.replaceAll('\r\n', '\n') };
}

function reportUnreadable(
  { call, warn }: ReadingContext,
  { workspaceId, fileId }: WorkspaceFileEntry,
  step: string,
  reason: string,
): UnreadableFile {
  const fileIds = `workspace=${workspaceId} file=${fileId}`;
  warn(`document reading ${step} failed: tool=${call.toolId} reason=${reason} ${fileIds}`);
  return { refusal: refuse('NOT_FOUND'), reason: READ_FAILED_REASON };
}

type WorkerReader = (file: ReturnType<typeof workerFileOf>) => Promise<ReadingMaterial | UnreadableFile>;

/**
 * Returns a function that reads a file with the document worker. Before the first file, the worker is started and told
 * for which user and workspace it works.
 */
function createWorkerReader(context: ReadingContext): WorkerReader {
  const { call, scope, getWorker, clock, isAbandonedByAll, hasUserChanged } = context;
  const { requestId } = call;
  let readyWorker: { readonly worker: DocumentWorkerCall; cancel(): void } | null = null;

  async function prepareWorker() {
    const manager = getWorker();
    const runningWorker = await manager?.ensure().catch(() => null);
    if (!manager || !runningWorker)
      throw new RefusedError(refuse('UNAVAILABLE', { message: manager?.needsRestart?.() }));
    const worker = limitToSignedInUser(runningWorker, hasUserChanged);
    readyWorker = { worker, cancel: () => void manager.cancel(requestId) };
    await setWorkerScope(worker, scope);
    return readyWorker;
  }

  /**
   * Cancels the work when nobody waits for it any more. Reading a long scan takes minutes, and other conversations need
   * the worker too.
   */
  async function cancelIfAbandoned<Result>(work: Promise<Result>): Promise<Result> {
    let timer: TimerHandle;
    const checkIfAbandoned = () => {
      if (isAbandonedByAll()) readyWorker?.cancel();
      else timer = clock.setTimeout(checkIfAbandoned, ABANDONED_CHECK_MS);
    };
    timer = clock.setTimeout(checkIfAbandoned, ABANDONED_CHECK_MS);
    return work.finally(() => clock.clearTimeout(timer));
  }

  return async (file) => {
    try {
      const { worker } = readyWorker ?? (await prepareWorker());
      await registerWorkerFile(worker, file);
      if (isAbandonedByAll()) throw new Error('nobody waits');
      const outcome = await cancelIfAbandoned(invokeWorker(worker, 'read', file, { request_id: requestId }));
      if (outcome.ok)
        return {
          name: file.name,
          ...fileIdForReadingOn(file),
          ...renderSnapshotText(outcome.result.snapshot),
        };
      const [status, reason] = toolErrorForWorkerCode(outcome.code);
      if (status === 499) throw new RefusedError(refuse('CANCELLED'));
      const refusal = refuse(reason === 'WRITE_FAILED' ? 'WORKER_FAILED' : reason, { status });
      return { refusal, reason: status === 415 ? '本地暂不支持读取该格式' : READ_FAILED_REASON };
    } catch (error) {
      if (error instanceof RefusedError) throw error;
      if (!isAbandonedByAll()) throw new RefusedError(refuse('WORKER_FAILED'));
      readyWorker?.cancel();
      throw new RefusedError(refuse('CANCELLED'));
    }
  };
}
