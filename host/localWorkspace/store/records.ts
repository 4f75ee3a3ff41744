// Reads the database rows of workspaces and files, and builds the records that callers get for them. Most operations
// throw if the workspace's folder is missing or was replaced. If a workspace belongs to another user, callers get the
// same error as if it didn't exist.
import path from 'node:path';
import {
  type FileArea,
  type PublicFile,
  type PublicWorkspace,
  USER_FILE_AREAS,
  type UserFileArea,
  type WorkspaceSource,
  type WorkspaceStatus,
  type WorkspaceType,
  type WrittenFile,
} from '#shared/workspaceRecords.ts';
import { hashIdentity } from '../local-agent-crypto.ts';
import type { StoreContext } from './context.ts';
import { type RecordedFolder, verifyRecordedFolder } from './diskIdentity.ts';
import { storeError } from './errors.ts';
import { capabilityForName } from './fileKinds.ts';
import { assertId, FILE_ID_PATTERN, WORKSPACE_ID_PATTERN } from './inputChecks.ts';

export interface OwnerRequest {
  readonly ownerScope: string;
}

export interface WorkspaceRequest extends OwnerRequest {
  readonly workspaceId: string;
}

export interface WorkspaceRow extends RecordedFolder {
  readonly id: string;
  readonly owner_scope_hash: string;
  readonly name_enc: Uint8Array;
  readonly root_enc: Uint8Array;
  readonly display_enc: Uint8Array;
  readonly status: WorkspaceStatus;
  readonly created_at: string;
  readonly updated_at: string;
  readonly conversation_workspace_id: string | null;
  readonly type: WorkspaceType;
  readonly source: WorkspaceSource;
  readonly is_default: number;
  readonly shared: number;
}

/**
 * A workspace row with its encrypted columns decrypted. For use inside the store only: the record for callers
 * (publicWorkspace) doesn't contain the full path of the folder.
 */
export interface DecodedWorkspace extends WorkspaceRow {
  readonly name: string;
  readonly root: string;
  readonly display: string;
}

export interface FileRow {
  readonly id: string;
  readonly workspace_id: string;
  readonly relative_path_enc: Uint8Array;
  readonly name_enc: Uint8Array;
  readonly summary_enc: Uint8Array;
  readonly content_hash: string;
  readonly version: string;
  readonly size: number;
  readonly mtime_ns: string;
  readonly summary_provider: PublicFile['summary_provider'];
  readonly area: FileArea;
  readonly updated_at: string;
  readonly session_id: string | null;
}

/** What `indexFile` returns about the file. */
export interface IndexedFile
  extends Pick<FileRow, 'id' | 'workspace_id' | 'content_hash' | 'version' | 'size' | 'area'> {
  readonly relative_path: string;
  readonly session_id?: string | null;
  readonly unchanged: boolean;
}

export function findWorkspaceRow(
  { database }: StoreContext,
  { ownerScope, workspaceId }: WorkspaceRequest,
): WorkspaceRow | undefined {
  return database.get<WorkspaceRow>(
    'SELECT * FROM linked_workspaces WHERE id = ? AND owner_scope_hash = ?',
    assertId(workspaceId, WORKSPACE_ID_PATTERN, 'workspace id'),
    hashIdentity(ownerScope),
  );
}

/** Returns the owner's workspace, even if its folder is missing. Throws if the owner has no workspace with this id. */
export function requireWorkspaceRow(context: StoreContext, request: WorkspaceRequest): WorkspaceRow {
  const row = findWorkspaceRow(context, request);
  if (!row) throw storeError('WORKSPACE_NOT_FOUND');
  return row;
}

/** Returns the owner's workspace with the real path of its folder. Throws if the folder is missing or replaced. */
export function requireWorkspace(context: StoreContext, request: WorkspaceRequest): DecodedWorkspace {
  const workspace = decodeWorkspace(context, requireWorkspaceRow(context, request));
  const folder = verifyRecordedFolder(workspace.root, workspace);
  if (folder === null) throw storeError('WORKSPACE_UNAVAILABLE');
  if (workspace.root_birth === null && folder.birth !== null) recordBirth(context, workspace, folder.birth);
  return { ...workspace, root: folder.realPath };
}

/**
 * Adds the creation time of the folder to a row that an earlier version of the application has written without it. If
 * that fails (full disk), the next call tries again.
 */
function recordBirth({ database }: StoreContext, { id }: WorkspaceRow, birth: string): void {
  try {
    database.run('UPDATE linked_workspaces SET root_birth = ? WHERE id = ?', birth, id);
  } catch {}
}

export function decodeWorkspace({ database }: StoreContext, row: WorkspaceRow): DecodedWorkspace {
  return {
    ...row,
    name: database.unseal(row.name_enc),
    root: database.unseal(row.root_enc),
    display: database.unseal(row.display_enc),
  };
}

export function publicWorkspace(workspace: DecodedWorkspace): PublicWorkspace {
  return {
    id: workspace.id,
    name: workspace.name,
    workspace_mode: 'local_files',
    origin: 'local',
    sync_policy: 'never',
    ...(workspace.conversation_workspace_id &&
      ({
        conversation_workspace_id: workspace.conversation_workspace_id,
      } satisfies Partial<PublicWorkspace>)),
    directory_display: workspace.display,
    status: workspace.status,
    type: workspace.type || 'user-local',
    source: workspace.source || 'user',
    is_default: workspace.is_default === 1,
    shared: workspace.shared !== 0,
    created_at: workspace.created_at,
    updated_at: workspace.updated_at,
  };
}

export function assertUserFileArea(area: unknown): UserFileArea {
  const validArea = USER_FILE_AREAS.find((userArea) => userArea === area);
  if (!validArea) throw storeError('FILE_AREA_INVALID');
  return validArea;
}

export function findFileRow(
  { database }: StoreContext,
  workspaceId: string,
  fileId: string,
): FileRow | undefined {
  return database.get<FileRow>(
    'SELECT * FROM linked_files WHERE id = ? AND workspace_id = ?',
    assertId(fileId, FILE_ID_PATTERN, 'file id'),
    workspaceId,
  );
}

export function requireFile(context: StoreContext, workspaceId: string, fileId: string): FileRow {
  const row = findFileRow(context, workspaceId, fileId);
  if (!row) throw storeError('FILE_NOT_FOUND');
  return row;
}

export function publicFile(context: StoreContext, row: FileRow): PublicFile {
  const relativePath = context.database.unseal(row.relative_path_enc);
  return {
    id: row.id,
    workspace_id: row.workspace_id,
    relative_path: relativePath,
    name: path.posix.basename(relativePath),
    summary: context.database.unseal(row.summary_enc),
    content_hash: row.content_hash,
    version: row.version,
    size: row.size,
    summary_provider: row.summary_provider,
    area: row.area || 'my_file',
    ...(row.session_id && ({ session_id: row.session_id } satisfies Partial<PublicFile>)),
    capability: capabilityForName(relativePath),
    updated_at: row.updated_at,
  };
}

export function publicFileFromIndexed(file: IndexedFile): WrittenFile {
  return {
    id: file.id,
    workspace_id: file.workspace_id,
    relative_path: file.relative_path,
    name: path.posix.basename(file.relative_path),
    content_hash: file.content_hash,
    version: file.version,
    size: file.size,
    area: file.area,
    ...(file.session_id && ({ session_id: file.session_id } satisfies Partial<WrittenFile>)),
    capability: capabilityForName(file.relative_path),
  };
}

/** Removes the file from the index. The file on the disk stays. */
export function removeIndexedFile({ database, changedFileIdSets }: StoreContext, fileId: string): void {
  for (const ids of changedFileIdSets) ids.add(fileId);
  database.run('DELETE FROM linked_index_tokens WHERE file_id = ?', fileId);
  database.run('DELETE FROM linked_files WHERE id = ?', fileId);
}
