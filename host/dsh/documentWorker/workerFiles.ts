// Sends files of the workspace to the document worker, and asks the worker to read or convert them.
import { hash } from 'node:crypto';
import { isRecord, ownValue, textOrEmpty } from '#shared/simpleValues.ts';
import { hasReadableText } from '#shared/workspaceResourceRef.ts';
import { getLocalWorkspaceAccess } from '../../localWorkspace/access.ts';
import { TRACKED_CHANGES_NOTICE } from '../resourceContext/fileText/extractedText.ts';
import {
  getDocumentExtraction,
  type WorkspaceFileEntry,
  type WorkspaceResourceStoreAdapter,
} from '../resourceContext/index.ts';
import { documentFormatForExtension, isWorkerExtension } from './fileFormats.ts';
import { createUnavailableError, type DocumentWorkerCall } from './workerProcess.ts';

export interface WorkerFile
  extends Pick<
    WorkspaceFileEntry,
    | 'workspaceId'
    | 'fileId'
    | 'name'
    | 'nameForModel'
    | 'extension'
    | 'mediaType'
    | 'contentHash'
    | 'sizeBytes'
  > {
  readonly format: string;
  readonly bytes: Uint8Array;
}

/**
 * Adds the file's content to its entry. Computes hash and size from the content, because the entry may be outdated and
 * the worker refuses a file with a wrong hash.
 */
export function workerFileOf(entry: WorkspaceFileEntry, bytes: Uint8Array): WorkerFile {
  const format = documentFormatForExtension(entry.extension);
  return withContent({ ...entry, format }, bytes);
}

const withContent = <File extends object>(file: File, bytes: Uint8Array) => ({
  ...file,
  contentHash: hash('sha256', bytes),
  sizeBytes: bytes.length,
  bytes,
});

const HIDDEN_PARTS_NOTE = '原表格里隐藏的工作表、行和列没有放进新文件。请告诉用户。';

/** A file from which the worker makes a new one, and what the model has to tell the user about the new file. */
export interface SourceForOthers {
  readonly file: WorkerFile;
  readonly notes: readonly string[];
}

const TRACKED_CHANGES_NOTE =
  '原文件有修订或批注：新文件里是接受全部修订后的文字，对方的修改看起来像已经同意。请提醒用户，对外使用前先核对这些修订。';

const OLD_FORMAT_NOTE =
  '原文件是旧版 Office 格式，没有检查其中隐藏的内容和修订。请提醒用户，对外使用前先核对新文件。';
/** The first bytes of files in the old Office formats, such as .xls and .doc. */
const OLD_FORMAT_START = Buffer.from('d0cf11e0', 'hex');

/**
 * Call this before the worker makes a new file from this one: the user may send the new file to other people. Throws if
 * a spreadsheet can't be read.
 */
export async function prepareForOthers(source: WorkerFile): Promise<SourceForOthers> {
  const { bytes, extension } = source;
  if (OLD_FORMAT_START.equals(bytes.subarray(0, OLD_FORMAT_START.length)))
    return { file: source, notes: [OLD_FORMAT_NOTE] };
  if (extension.toLowerCase() !== 'docx') return leaveOutHiddenParts(source);
  const read = await getDocumentExtraction().extractDocumentText({
    bytes,
    extension,
    byteBudget: 0,
    maxPages: 1,
  });
  const hasTrackedChanges = read.ok && read.preface?.includes(TRACKED_CHANGES_NOTICE);
  return { file: source, notes: hasTrackedChanges ? [TRACKED_CHANGES_NOTE] : [] };
}

/** Removes the hidden sheets, columns and rows of a spreadsheet. */
async function leaveOutHiddenParts(file: WorkerFile): Promise<SourceForOthers> {
  // Some programs give files of the new Excel format the old extension.
  const isSpreadsheet = /^xlsx?$/i.test(file.extension);
  const bytes = isSpreadsheet ? await getDocumentExtraction().removeHiddenParts(file.bytes) : null;
  return bytes ? { file: withContent(file, bytes), notes: [HIDDEN_PARTS_NOTE] } : { file, notes: [] };
}

/**
 * Reads the content of a workspace file. If `readBinaryFile` doesn't support the file's type, reads the file directly
 * from the store, provided that the worker knows the type.
 */
export async function readWorkspaceFileBytes(
  entry: WorkspaceFileEntry,
  adapter: Required<WorkspaceResourceStoreAdapter>,
  /** If true, also reads files of types that the worker doesn't know. */
  { isOfAnyKind = false } = {},
): ReturnType<typeof adapter.readBinaryFile> {
  const readResult = await adapter.readBinaryFile(entry);
  const isWanted = isOfAnyKind || isWorkerExtension(entry.extension);
  if (readResult.ok || readResult.reason !== 'unsupported' || !isWanted) return readResult;
  const access = getLocalWorkspaceAccess();
  if (access === null) return { ok: false, reason: 'store-unavailable' };
  try {
    const { workspaceId, fileId } = entry;
    const file = { ownerScope: access.ownerScope(), workspaceId, fileId };
    return { ok: true, bytes: access.store.readFileBytesById(file).bytes };
  } catch {
    return { ok: false, reason: 'file-not-found' };
  }
}

/**
 * Returns the file's id, with which the model can read the rest of a shortened text. Returns an empty object if
 * `workspace_read` can't read files of this type.
 */
export const fileIdForReadingOn = ({ extension, fileId }: Pick<WorkerFile, 'extension' | 'fileId'>) =>
  hasReadableText(extension) ? { fileId } : {};

/**
 * Returns a version of `call` that fails after the user has signed out. Without this check, the worker could process
 * the user's files in the next user's name.
 */
export function limitToSignedInUser(
  call: DocumentWorkerCall,
  hasUserChanged: () => boolean,
): DocumentWorkerCall {
  return async (method, params) => {
    if (hasUserChanged()) throw createUnavailableError('the user has signed out');
    return call(method, params);
  };
}

const OWNER_PREFIX = 'vokt-customer:';

/**
 * Tells the worker for which user and workspace it works. Needed once for each tool call, before the files are sent.
 */
export async function setWorkerScope(
  call: DocumentWorkerCall,
  { ownerScope, workspaceId }: { readonly ownerScope: string; readonly workspaceId: string },
): Promise<void> {
  const userId = ownerScope.startsWith(OWNER_PREFIX) ? ownerScope.slice(OWNER_PREFIX.length) : ownerScope;
  await call('configure', { user_id: userId, workspace_id: workspaceId });
}

/** Sends a file to the worker. Needed before the worker can do anything with the file. */
export async function registerWorkerFile(
  call: DocumentWorkerCall,
  { workspaceId, fileId, name, mediaType, bytes }: WorkerFile,
): Promise<void> {
  await call('register_workspace_file', {
    workspace_id: workspaceId,
    file_id: fileId,
    filename: name,
    content_type: mediaType,
    content_b64: Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64'),
  });
}

export type WorkerOutcome =
  | { readonly ok: true; readonly result: Readonly<Record<string, unknown>> }
  /** `code` is the worker's error code, or an empty string if the worker sent no code. */
  | { readonly ok: false; readonly code: string };

/** Asks the worker to read or convert a registered file, or to generate a document from it. */
export async function invokeWorker(
  call: DocumentWorkerCall,
  capability: 'read' | 'convert' | 'generate',
  { workspaceId, fileId, name, mediaType, format, contentHash, sizeBytes }: WorkerFile,
  /** With `request_id`, the task can be cancelled later. */
  params: { readonly request_id: string; readonly output_format?: string },
): Promise<WorkerOutcome> {
  const result = await call('invoke', {
    capability,
    workspace_id: workspaceId,
    file_id: fileId,
    filename: name,
    media_type: mediaType,
    format,
    content_hash: contentHash,
    size: sizeBytes,
    ...params,
  });
  if (result.status === 'succeeded') return { ok: true, result };
  return { ok: false, code: textOrEmpty(isRecord(result.error) ? result.error.code : '') };
}

const REFUSAL_BY_CODE = {
  permission_denied: [403, 'FORBIDDEN'],
  source_not_found: [404, 'NOT_FOUND'],
  unsupported_format: [415, 'UNSUPPORTED'],
  unsupported_capability: [415, 'UNSUPPORTED'],
  policy_rejected: [413, 'TOO_LARGE'],
  source_version_conflict: [409, 'VERSION_MISMATCH'],
  cancelled: [499, 'CANCELLED'],
  provider_unavailable: [503, 'WORKER_FAILED'],
  provider_timeout: [503, 'WORKER_FAILED'],
  artifact_unreadable: [500, 'WRITE_FAILED'],
  artifact_integrity_mismatch: [500, 'WRITE_FAILED'],
  artifact_write_failed: [500, 'WRITE_FAILED'],
} as const;

type Refusal = (typeof REFUSAL_BY_CODE)[keyof typeof REFUSAL_BY_CODE] | readonly [500, 'WORKER_FAILED'];

/**
 * Translates the worker's error code into a tool's answer: the HTTP status, and the last part of the tool's own error
 * code.
 */
export function toolErrorForWorkerCode(code: string): Refusal {
  return ownValue<Refusal>(REFUSAL_BY_CODE, code) ?? [500, 'WORKER_FAILED'];
}
