// Creates workspaces and makes their folders again. A workspace lives in a folder that the user chose
// ("user-local") or in one that the application keeps itself ("managed-local") and names after the workspace's
// id. A folder is known again by its identity on the disk and its time of birth, not by its path.
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import path from 'node:path';
import {
  type PublicWorkspace,
  WORKSPACE_SOURCES,
  WORKSPACE_TYPES,
  type WorkspaceCreation,
  type WorkspaceSource,
  type WorkspaceType,
} from '../../../src/services/dsh/workspaceRecords.ts';
import { createLocalId, hashIdentity } from '../local-agent-crypto.ts';
import { audited } from './audit-log.ts';
import type { StoreContext } from './context.ts';
import {
  type Folder,
  findRecordedFolder,
  inspectFolder,
  isOfSameBirth,
  stableIdentityPart,
} from './disk-identity.ts';
import { storeError } from './errors.ts';
import { assertId, WORKSPACE_ID_PATTERN } from './input.ts';
import {
  type OwnerRequest,
  requireWorkspaceRow,
  type WorkspaceRequest,
  type WorkspaceRow,
} from './records.ts';
import { removeWorkspaceIndex } from './workspace-deletion.ts';
import {
  displayName,
  findDefaultWorkspace,
  readWorkspace,
  updateWorkspaceRow,
} from './workspace-registry.ts';

const DEFAULT_NAME = '本地工作空间';

export interface LinkFolderRequest extends OwnerRequest {
  readonly name: string;
  readonly rootPath: string;
}

export interface CreateWorkspaceRequest extends LinkFolderRequest {
  readonly type?: WorkspaceType;
  readonly source?: WorkspaceSource;
  readonly isDefault?: boolean;
  /** Needed for a managed workspace. */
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

/** Links a folder that the user chose. */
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
    // The owner's default may have appeared meanwhile; the database lets only one in.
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

/** Leaves what is there to `inspectFolder`, which refuses a file by its code. */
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
    findRecordedFolder(database.unseal(row.root_enc), row)?.realPath === realPath;
  const isSameFolderMoved = (row: WorkspaceRow) =>
    row.root_identity === identity && isOfSameBirth(folder, row) && !isFolderNewerThanRow(folder, row);
  return rows.find(isAtRecordedPath) ?? rows.find(isSameFolderMoved);
}

/** Asked of the rows of earlier versions, which don't tell when the folder was made. */
function isFolderNewerThanRow({ birth }: Folder, { root_birth, created_at }: WorkspaceRow): boolean {
  return birth !== null && root_birth === null && BigInt(birth) / 1_000_000n > Date.parse(created_at);
}

/** A folder that the user moved and then chose again is from now on found at its new place. */
function updateMovedPath(context: StoreContext, row: WorkspaceRow, { realPath }: Folder): void {
  const { database } = context;
  const isMoved = findRecordedFolder(database.unseal(row.root_enc), row) === null;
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
    database.seal(displayName(name) || DEFAULT_NAME),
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
  /** Where the folder is by now, such as on another disk; without it, where it was. */
  readonly rootPath?: string | undefined;
}

/** Makes the missing folder of a managed workspace again, or takes the one that has moved. */
export function restoreManagedWorkspaceRoot(
  context: StoreContext,
  { rootPath, ...request }: FolderRequest,
): PublicWorkspace {
  const row = requireWorkspaceRow(context, request);
  if (row.type !== 'managed-local') throw storeError('WORKSPACE_TYPE_INVALID');
  recreateFolder(context, row, rootPath);
  return readWorkspace(context, request);
}

/**
 * Lets any workspace go on, at the user's request, in a folder that isn't the recorded one. The index stays where the
 * files are there again: other records name them by their ids, and nobody else knows which were attached to a chat.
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
    // None is made there: its disk may have gone since the user chose it.
    if (hasNewPath && !(path.isAbsolute(rootPath) && existsSync(rootPath)))
      throw storeError('WORKSPACE_UNAVAILABLE');
    const folder = recreateFolder(context, row, rootPath);
    if (readdirSync(folder).length === 0) removeWorkspaceIndex(context, row.id);
    return readWorkspace(context, request);
  });
}

/** Gives the folder's real path. */
function recreateFolder(context: StoreContext, row: WorkspaceRow, newPath?: string): string {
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
