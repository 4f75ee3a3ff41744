// Creates workspaces and restores their folders. The user chooses the folder ("user-local"), or the application manages
// it and names it after the workspace's id ("managed-local"). A folder is recognised even after it was moved on the
// same disk: by its file number (inode) and, on some systems, its creation time.
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import path from 'node:path';
import {
  type PublicWorkspace,
  WORKSPACE_SOURCES,
  WORKSPACE_TYPES,
  type WorkspaceCreation,
  type WorkspaceSource,
  type WorkspaceType,
} from '#shared/workspaceRecords.ts';
import { createLocalId, hashIdentity } from '../local-agent-crypto.ts';
import { audited } from './auditLog.ts';
import type { StoreContext } from './context.ts';
import {
  type Folder,
  inspectFolder,
  isOfSameBirth,
  stableIdentityPart,
  verifyRecordedFolder,
} from './diskIdentity.ts';
import { storeError } from './errors.ts';
import { assertId, WORKSPACE_ID_PATTERN } from './inputChecks.ts';
import {
  type OwnerRequest,
  requireWorkspaceRow,
  type WorkspaceRequest,
  type WorkspaceRow,
} from './records.ts';
import { removeWorkspaceIndex } from './workspaceDeletion.ts';
import {
  cleanWorkspaceName,
  findDefaultWorkspace,
  readWorkspace,
  updateWorkspaceRow,
} from './workspaceRegistry.ts';

const DEFAULT_NAME = '本地工作空间';

export interface LinkFolderRequest extends OwnerRequest {
  readonly name: string;
  readonly rootPath: string;
}

export interface CreateWorkspaceRequest extends LinkFolderRequest {
  readonly type?: WorkspaceType;
  readonly source?: WorkspaceSource;
  readonly isDefault?: boolean;
  /** Required for a managed workspace, because it is also the name of the folder. */
  readonly workspaceId?: string;
}

export function createLocalWorkspace(
  context: StoreContext,
  request: CreateWorkspaceRequest,
): WorkspaceCreation {
  return audited(
    context,
    (creation) => (creation?.restored ? 'workspace_restore' : 'workspace_create'),
    (creation) => ({ ownerScope: request.ownerScope, workspaceId: creation?.workspace.id }),
    () => createLocalWorkspaceChecked(context, request),
  );
}

/**
 * Creates a workspace in a folder that the user has chosen. If he already has a workspace for this folder, returns that
 * one.
 */
export function createOrRestoreWorkspace(
  context: StoreContext,
  { ownerScope, name, rootPath }: LinkFolderRequest,
): WorkspaceCreation {
  return createLocalWorkspace(context, { ownerScope, name, rootPath });
}

export function createWorkspace(context: StoreContext, request: LinkFolderRequest): PublicWorkspace {
  return createOrRestoreWorkspace(context, request).workspace;
}

function createLocalWorkspaceChecked(
  context: StoreContext,
  request: CreateWorkspaceRequest,
): WorkspaceCreation {
  const { ownerScope, type = 'user-local', source = 'user', isDefault = false } = request;
  if (!WORKSPACE_TYPES.includes(type)) throw storeError('WORKSPACE_TYPE_INVALID');
  if (!WORKSPACE_SOURCES.includes(source)) throw storeError('WORKSPACE_SOURCE_INVALID');
  const existingDefault = isDefault ? findDefaultWorkspace(context, { ownerScope }) : null;
  if (existingDefault) return { workspace: existingDefault, restored: true };

  const rootPath = path.resolve(request.rootPath);
  if (type === 'managed-local') createManagedFolder(rootPath, request.workspaceId);
  const folder = inspectFolder(rootPath);
  const existingRow = findRowByFolder(context, ownerScope, folder);
  if (existingRow) {
    updateMovedPath(context, existingRow, folder);
    return { workspace: readWorkspace(context, { ownerScope, workspaceId: existingRow.id }), restored: true };
  }
  try {
    const columns = { type, source, is_default: Number(isDefault) };
    const workspaceId = insertWorkspace(context, request, columns, folder);
    return { workspace: readWorkspace(context, { ownerScope, workspaceId }), restored: false };
  } catch (error) {
    // The user's default workspace may have been created meanwhile. The database allows only one.
    const otherDefault =
      isDefault && isUniqueViolation(error) ? findDefaultWorkspace(context, { ownerScope }) : null;
    if (!otherDefault) throw error;
    return { workspace: otherDefault, restored: true };
  }
}

function createManagedFolder(rootPath: string, workspaceId: unknown): void {
  if (path.basename(rootPath) !== assertId(workspaceId, WORKSPACE_ID_PATTERN, 'workspace id')) {
    throw storeError('WORKSPACE_ROOT_MISMATCH');
  }
  createFolderIfMissing(rootPath);
}

/** Does nothing if the path exists, even if it leads to a file: `inspectFolder` then throws the right error. */
function createFolderIfMissing(folder: string): void {
  if (!existsSync(folder)) mkdirSync(folder, { recursive: true, mode: 0o700 });
}

function findRowByFolder(
  { database }: StoreContext,
  ownerScope: string,
  folder: Folder,
): WorkspaceRow | undefined {
  const { realPath, identity } = folder;
  const rows = database.all<WorkspaceRow>(
    "SELECT * FROM linked_workspaces WHERE owner_scope_hash = ? AND root_identity LIKE '%' || ? ORDER BY created_at",
    hashIdentity(ownerScope),
    stableIdentityPart(identity),
  );
  const isAtRecordedPath = (row: WorkspaceRow) =>
    verifyRecordedFolder(database.unseal(row.root_enc), row)?.realPath === realPath;
  const isSameFolderMoved = (row: WorkspaceRow) =>
    row.root_identity === identity && isOfSameBirth(folder, row) && !isFolderNewerThanRow(folder, row);
  return rows.find(isAtRecordedPath) ?? rows.find(isSameFolderMoved);
}

/**
 * Whether the folder was created after the row, so that the row belongs to another folder. Needed for rows of earlier
 * versions, which don't contain the folder's creation time.
 */
function isFolderNewerThanRow({ birth }: Folder, { root_birth, created_at }: WorkspaceRow): boolean {
  return birth !== null && root_birth === null && BigInt(birth) / 1_000_000n > Date.parse(created_at);
}

/** If the user has moved a workspace's folder and then chosen it again, records its new path. */
function updateMovedPath(context: StoreContext, row: WorkspaceRow, { realPath }: Folder): void {
  const { database } = context;
  const isMoved = verifyRecordedFolder(database.unseal(row.root_enc), row) === null;
  if (row.type === 'user-local' && isMoved) {
    updateWorkspaceRow(context, row, { root_enc: database.seal(realPath) });
  }
}

function insertWorkspace(
  context: StoreContext,
  { ownerScope, name, workspaceId = createLocalId('lws') }: CreateWorkspaceRequest,
  { type, source, is_default }: Pick<WorkspaceRow, 'type' | 'source' | 'is_default'>,
  { realPath, identity, birth }: Folder,
): string {
  const { database } = context;
  const id = assertId(workspaceId, WORKSPACE_ID_PATTERN, 'workspace id');
  const now = context.timestamp();
  database.run(
    `INSERT INTO linked_workspaces (id, owner_scope_hash, name_enc, root_enc, display_enc, root_identity, status,
       created_at, updated_at, type, source, is_default, root_birth)
     VALUES (?, ?, ?, ?, ?, ?, 'available', ?, ?, ?, ?, ?, ?)`,
    id,
    hashIdentity(ownerScope),
    database.seal(cleanWorkspaceName(name) || DEFAULT_NAME),
    database.seal(realPath),
    database.seal(path.basename(realPath)),
    identity,
    now,
    now,
    type,
    source,
    is_default,
    birth,
  );
  return id;
}

function isUniqueViolation(error: unknown): boolean {
  return error instanceof Error && error.message.startsWith('UNIQUE constraint failed');
}

interface FolderRequest extends WorkspaceRequest {
  /** The new path of the folder. If absent, the recorded path is used. */
  readonly rootPath?: string | undefined;
}

/** Creates the missing folder of a managed workspace again. If the folder has moved, records its new path. */
export function restoreManagedWorkspaceRoot(
  context: StoreContext,
  { rootPath, ...request }: FolderRequest,
): PublicWorkspace {
  const row = requireWorkspaceRow(context, request);
  if (row.type !== 'managed-local') throw storeError('WORKSPACE_TYPE_INVALID');
  setWorkspaceFolder(context, row, rootPath);
  return readWorkspace(context, request);
}

/**
 * Continues a workspace in the folder `rootPath` or, without this path, in its recorded folder, which is created again
 * if it is missing. If the folder is empty, clears the index. Otherwise the index stays: other records refer to its
 * file ids, and only the index knows which files were attached to a chat.
 */
export function reinitializeWorkspaceDirectory(
  context: StoreContext,
  { rootPath, ...request }: FolderRequest,
): PublicWorkspace {
  return context.database.transaction(() => {
    const row = requireWorkspaceRow(context, request);
    const hasNewPath = rootPath !== undefined;
    if (!WORKSPACE_TYPES.includes(row.type) || (hasNewPath && row.type !== 'user-local'))
      throw storeError('WORKSPACE_TYPE_INVALID');
    // Don't create this folder if it is missing: its disk may have been removed since the user chose it.
    if (hasNewPath && !(path.isAbsolute(rootPath) && existsSync(rootPath)))
      throw storeError('WORKSPACE_UNAVAILABLE');
    const folder = setWorkspaceFolder(context, row, rootPath);
    if (readdirSync(folder).length === 0) removeWorkspaceIndex(context, row.id);
    return readWorkspace(context, request);
  });
}

/**
 * Creates the folder if it is missing, and records it as the workspace's folder. Returns its path with all links
 * resolved.
 */
function setWorkspaceFolder(context: StoreContext, row: WorkspaceRow, newPath?: string): string {
  const { database } = context;
  const rootPath = newPath ?? database.unseal(row.root_enc);
  createFolderIfMissing(rootPath);
  const { realPath, identity, birth } = inspectFolder(rootPath);
  updateWorkspaceRow(context, row, {
    root_enc: database.seal(realPath),
    root_identity: identity,
    root_birth: birth,
    status: 'available',
  });
  return realPath;
}
