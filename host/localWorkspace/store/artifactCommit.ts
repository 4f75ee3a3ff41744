// Saves an approved candidate as a file of a workspace, in four steps: record the path and content hash in the ledger
// (artifactLedger.ts), write the file, add it to the index, record the result in the ledger. After a crash,
// artifactRecovery.ts finishes the save or gives it up.
import { existsSync } from 'node:fs';
import path from 'node:path';
import { toText } from '#shared/simpleValues.ts';
import type { FileArea } from '#shared/workspaceRecords.ts';
import { errorText } from '../../common/errorText.ts';
import { removeFile } from '../../common/removal.ts';
import { writeFileAtomically } from '../atomicWrite.ts';
import {
  type ArtifactCandidateRecord,
  type ArtifactOperation,
  type CandidateRequest,
  publicCandidate,
  requireCandidateRow,
  updateProposedOrThrow,
} from './artifactLedger.ts';
import { withBackup } from './backups.ts';
import type { StoreContext } from './context.ts';
import { assertVersion } from './diskIdentity.ts';
import { isStoreError, storeError } from './errors.ts';
import { assertSize } from './fileContent.ts';
import { findFileByPath, indexFile } from './fileIndex.ts';
import { DERIVED_BINARY_CREATE_EXTENSIONS, extensionOf } from './fileKinds.ts';
import { type FileLocation, type FileRequest, locatePath, readFileRecord } from './fileLocation.ts';
import { isBareName } from './fileNames.ts';
import { indexOrDeleteNewFile } from './fileWrites.ts';
import { assertId, binaryBuffer, CANDIDATE_ID_PATTERN, isMatch } from './inputChecks.ts';
import { availableImportName, resolve, safeRelativePath, toPosixPath } from './paths.ts';
import { type IndexedFile, requireWorkspace, type WorkspaceRequest } from './records.ts';
import { writeUnderLock } from './runningWrite.ts';

const CONTENT_HASH_PATTERN = /^[a-f0-9]{64}$/;

interface CommitRequest extends CandidateRequest, WorkspaceRequest {
  readonly operation: ArtifactOperation;
  readonly relativePath: string;
  readonly bytes: Uint8Array;
  /** The SHA-256 hash of `bytes`, which isn't verified here. After a crash, it shows whether the file was written. */
  readonly contentHash: string;
  /** When overwriting: the id of the file to replace, and the version of it that the user saw. */
  readonly overwriteFileId?: string;
  readonly expectedVersion?: string;
  readonly displayName?: string;
  readonly mediaType?: string;
}

export type ArtifactCommitResult =
  | {
      readonly status: 'created';
      readonly record: ArtifactCandidateRecord;
      readonly file: {
        readonly file_id: string;
        readonly workspace_id: string;
        readonly relative_path: string;
        readonly version: string;
        readonly size: number;
      };
    }
  | { readonly status: 'already-created'; readonly record: ArtifactCandidateRecord };

export interface ArtifactOverwriteTarget {
  readonly fileId: string;
  readonly workspaceId: string;
  readonly relativePath: string;
  readonly name: string;
  readonly version: string;
  readonly area: FileArea;
}

export function getArtifactOverwriteTarget(
  context: StoreContext,
  request: FileRequest,
): ArtifactOverwriteTarget {
  const { workspace, row, relativePath } = readFileRecord(context, request);
  return {
    fileId: row.id,
    workspaceId: workspace.id,
    relativePath,
    name: path.posix.basename(relativePath),
    version: row.version,
    area: row.area || 'my_file',
  };
}

/**
 * Returns the desired name if neither the workspace's folder nor its index contains this name. Otherwise adds a number:
 * "name (2).ext".
 */
export function suggestArtifactFileName(
  context: StoreContext,
  { desiredName, ...request }: WorkspaceRequest & { readonly desiredName: string },
): string {
  const workspace = requireWorkspace(context, request);
  const name = path.basename(toText(desiredName));
  if (!isBareName(name)) throw storeError('FILE_NAME_INVALID');
  const isTaken =
    existsSync(resolve(workspace, name).target) || findFileByPath(context, workspace, name) !== undefined;
  return isTaken ? availableImportName(workspace, name) : name;
}

/** Saves the candidate as a file. If the candidate was saved before, writes nothing and returns its record. */
export async function commitArtifactCandidate(
  context: StoreContext,
  request: CommitRequest,
): Promise<ArtifactCommitResult> {
  const { operation, contentHash } = request;
  if (!['create', 'overwrite'].includes(operation)) throw storeError('OPERATION_INVALID');
  assertId(request.candidateId, CANDIDATE_ID_PATTERN, 'candidate id');
  const bytes = binaryBuffer(request.bytes);
  if (bytes.length === 0 || bytes.length > context.limits.maxArtifactFileBytes)
    throw storeError('FILE_TOO_LARGE');
  if (!isMatch(contentHash, CONTENT_HASH_PATTERN)) throw storeError('CONTENT_HASH_INVALID');
  const candidate = requireCandidateRow(context, request);
  if (candidate.status === 'created') {
    return { status: 'already-created', record: publicCandidate(context, candidate) };
  }
  if (candidate.status !== 'proposed') throw storeError('CANDIDATE_TERMINAL');
  const relativePath = validateTargetPath(context, request, bytes.length);
  const { database } = context;
  const pendingCommit = { workspace_id: request.workspaceId, content_hash: contentHash, operation };
  updateProposedOrThrow(context, request, {
    ...pendingCommit,
    relative_path_enc: database.seal(relativePath),
  });
  return writeUnderLock(
    context,
    () => locatePath(context, request),
    (location) => {
      const file = writeArtifact(context, request, location, bytes);
      const outcome = {
        status: 'created',
        artifact_id: request.candidateId,
        file_id: file.id,
        workspace_id: file.workspace_id,
        display_name_enc: database.seal(toText(request.displayName) || path.basename(location.target)),
        media_type: toText(request.mediaType),
        size_bytes: file.size,
        content_version: file.version,
        operation,
        error_code: null,
        decided_at: context.timestamp(),
      } as const;
      recordOutcome(context, request, outcome);
      const { id, workspace_id, relative_path, version, size } = file;
      return {
        status: 'created',
        record: publicCandidate(context, { ...requireCandidateRow(context, request), ...outcome }),
        file: { file_id: id, workspace_id, relative_path, version, size },
      };
    },
    { prepare: ({ target }, running) => running.copyForBackup(target) },
  );
}

/** Checks path, format, size and overwrite target before any change. Returns the path with "/" as separator. */
function validateTargetPath(context: StoreContext, request: CommitRequest, size: number): string {
  requireWorkspace(context, request);
  const relativePath = toPosixPath(safeRelativePath(request.relativePath));
  const extension = extensionOf(relativePath);
  if (!DERIVED_BINARY_CREATE_EXTENSIONS.has(extension)) throw storeError('FORMAT_UNSUPPORTED');
  assertSize(context, extension, size);
  if (request.operation === 'overwrite') {
    const { overwriteFileId: fileId } = request;
    if (!fileId) throw storeError('OVERWRITE_TARGET_INVALID');
    if (getArtifactOverwriteTarget(context, { ...request, fileId }).relativePath !== relativePath) {
      throw storeError('OVERWRITE_TARGET_MISMATCH');
    }
  }
  return relativePath;
}

function writeArtifact(
  context: StoreContext,
  { operation, candidateId, overwriteFileId = '', expectedVersion }: CommitRequest,
  location: FileLocation,
  bytes: Uint8Array,
): IndexedFile {
  const { workspace, target } = location;
  const stagingFile = stagingPath(target, candidateId);
  removeFile(stagingFile);
  const write = (lastCheck: () => void) =>
    writeFileAtomically(target, bytes, { temporaryName: path.basename(stagingFile), lastCheck });
  if (operation === 'create') {
    write(() => {
      if (existsSync(target)) throw storeError('FILE_EXISTS');
    });
    return indexOrDeleteNewFile(context, workspace, target, { area: 'output_file' });
  }
  if (!existsSync(target)) throw storeError('FILE_NOT_FOUND');
  const assertUnchanged = () => assertVersion(target, expectedVersion);
  assertUnchanged();
  withBackup(context, location, { id: overwriteFileId, area: 'my_file' }, () => write(assertUnchanged));
  return indexFile(context, workspace, target, { preferredFileId: overwriteFileId, hasReplacedFile: true });
}

/**
 * Records the result after the file was written. If the database can't be written (full disk), only prints a warning:
 * the file stays, and the next run of the application records the result.
 */
function recordOutcome(...args: Parameters<typeof updateProposedOrThrow>): void {
  try {
    updateProposedOrThrow(...args);
  } catch (error) {
    if (isStoreError(error, 'CANDIDATE_STATE_CHANGED')) throw error;
    console.warn(`[local-workspace] artifact outcome write failed: ${errorText(error)}`);
  }
}

/** Returns the path of the temporary file. The content is written to this file, which is then renamed to the target. */
export function stagingPath(target: string, candidateId: string): string {
  return path.join(path.dirname(target), `.hv-artifact-staging-${candidateId}`);
}
