// Brings files of the workspace before the document worker, which has no other way to them, and has it work on them.
import { hash } from 'node:crypto';
import { isRecord, ownValue, textOrEmpty } from '../../../src/services/dsh/text.ts';
import { isReadAsText } from '../../../src/services/dsh/workspaceResourceRef.ts';
import { getLocalWorkspaceAccess } from '../../localWorkspace/access.ts';
import type { WorkspaceFileEntry, WorkspaceResourceStoreAdapter } from '../resourceContext/index.ts';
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

/** The index may not know yet that the file has changed, and the worker compares. */
export function workerFileOf(entry: WorkspaceFileEntry, bytes: Uint8Array): WorkerFile {
  const format = documentFormatForExtension(entry.extension);
  return { ...entry, format, contentHash: hash('sha256', bytes), sizeBytes: bytes.length, bytes };
}

/** The file's content, also where it is one that the application itself doesn't show. */
export async function readWorkspaceFileBytes(
  entry: WorkspaceFileEntry,
  adapter: Required<WorkspaceResourceStoreAdapter>,
  /** Otherwise only of a kind that the worker is known to work on. */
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

/** The id by which the model reads on in a text that had to be cut. None where `workspace_read` takes no such file. */
export const fileIdForReadingOn = ({ extension, fileId }: Pick<WorkerFile, 'extension' | 'fileId'>) =>
  isReadAsText(extension) ? { fileId } : {};

/** Fails as if there were no worker once the user has signed out: the next one's name must not stand for his files. */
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

/** Tells the worker for whom it works. Needed once before the files of a tool call. */
export async function configureWorker(
  call: DocumentWorkerCall,
  { ownerScope, workspaceId }: { readonly ownerScope: string; readonly workspaceId: string },
): Promise<void> {
  const userId = ownerScope.startsWith(OWNER_PREFIX) ? ownerScope.slice(OWNER_PREFIX.length) : ownerScope;
  await call('configure', { user_id: userId, workspace_id: workspaceId });
}

/** Needed once for each file before the worker can do anything with it. */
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
  /** With the code that the worker gave, or the empty text. */
  | { readonly ok: false; readonly code: string };

/** Has the worker do its work on a registered file. */
export async function invokeWorker(
  call: DocumentWorkerCall,
  capability: 'read' | 'convert' | 'generate',
  { workspaceId, fileId, name, mediaType, format, contentHash, sizeBytes }: WorkerFile,
  /** `request_id` is what a "cancel" names. */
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

/** What a tool answers to a failure that the worker tells of: the status, and the end of the tool's own code. */
export function refusalForCode(code: string): Refusal {
  return ownValue<Refusal>(REFUSAL_BY_CODE, code) ?? [500, 'WORKER_FAILED'];
}
