// Finds, lists and changes the records of a user's workspaces, and checks whether their folders still exist.
import { cutText, toText } from '#shared/simpleValues.ts';
import type { PublicWorkspace } from '#shared/workspaceRecords.ts';
import { hashIdentity } from '../local-agent-crypto.ts';
import type { ColumnValue } from '../sealedDatabase.ts';
import { appendAuditEvent } from './auditLog.ts';
import type { StoreContext } from './context.ts';
import { deleteBoundConversationCache } from './conversationCache.ts';
import { verifyRecordedFolder } from './diskIdentity.ts';
import { storeError } from './errors.ts';
import { assertId, CONVERSATION_WORKSPACE_ID_PATTERN, isMatch, WORKSPACE_ID_PATTERN } from './inputChecks.ts';
import {
  decodeWorkspace,
  findWorkspaceRow,
  type OwnerRequest,
  publicWorkspace,
  requireWorkspaceRow,
  type WorkspaceRequest,
  type WorkspaceRow,
} from './records.ts';

const MAX_NAME_LENGTH = 255;

export function findWorkspaceById(context: StoreContext, request: WorkspaceRequest): PublicWorkspace | null {
  const row = findWorkspaceRow(context, request);
  return row ? publicWorkspace(decodeWorkspace(context, row)) : null;
}

export function readWorkspace(context: StoreContext, request: WorkspaceRequest): PublicWorkspace {
  return publicWorkspace(decodeWorkspace(context, requireWorkspaceRow(context, request)));
}

export function findDefaultWorkspace(
  context: StoreContext,
  { ownerScope }: OwnerRequest,
): PublicWorkspace | null {
  const row = context.database.get<WorkspaceRow>(
    'SELECT * FROM linked_workspaces WHERE owner_scope_hash = ? AND is_default = 1',
    hashIdentity(ownerScope),
  );
  return row ? publicWorkspace(decodeWorkspace(context, row)) : null;
}

/** Returns the user's workspaces, last changed first. */
export function listWorkspaces(context: StoreContext, { ownerScope }: OwnerRequest): PublicWorkspace[] {
  const rows = context.database.all<WorkspaceRow>(
    'SELECT * FROM linked_workspaces WHERE owner_scope_hash = ? ORDER BY updated_at DESC, rowid DESC',
    hashIdentity(ownerScope),
  );
  return rows.map((row) => publicWorkspace(decodeWorkspace(context, row)));
}

/** Whether the workspace's folder exists. False if there is another folder at its path now. */
export function isWorkspaceRootAvailable(context: StoreContext, request: WorkspaceRequest): boolean {
  const row = findWorkspaceRow(context, request);
  if (!row) return false;
  const root = readRecordedRoot(context, row);
  return root !== '' && verifyRecordedFolder(root, row) !== null;
}

/**
 * Returns the recorded path of the workspace's folder, even if the folder is missing. Empty if the path can't be
 * decrypted.
 */
export function resolveWorkspaceRecordedRoot(context: StoreContext, request: WorkspaceRequest): string {
  return readRecordedRoot(context, requireWorkspaceRow(context, request));
}

function readRecordedRoot({ database }: StoreContext, row: WorkspaceRow): string {
  try {
    return database.unseal(row.root_enc);
  } catch {
    return '';
  }
}

/** Counts the files in the workspace's index, including chat attachments. */
export function countWorkspaceFiles(context: StoreContext, request: WorkspaceRequest): number {
  const { id } = requireWorkspaceRow(context, request);
  const sql = 'SELECT COUNT(*) AS count FROM linked_files WHERE workspace_id = ?';
  return context.database.get<{ count: number }>(sql, id)?.count ?? 0;
}

/** The last active workspace is stored separately for each user, device and environment. */
export interface ActiveWorkspaceScope extends OwnerRequest {
  readonly deviceId: string;
  readonly environment: string;
}

function runtimeScopeKey({ ownerScope, deviceId, environment }: ActiveWorkspaceScope): string {
  return hashIdentity(`${ownerScope}|${deviceId}|${environment}`);
}

/** Returns an empty string if no workspace is recorded. The recorded workspace may have been deleted since. */
export function getLastActiveWorkspaceId({ database }: StoreContext, scope: ActiveWorkspaceScope): string {
  const id = database.get<{ active_workspace_id: string }>(
    'SELECT active_workspace_id FROM workspace_runtime_state WHERE scope_key = ?',
    runtimeScopeKey(scope),
  )?.active_workspace_id;
  return isMatch(id, WORKSPACE_ID_PATTERN) ? id : '';
}

export function setLastActiveWorkspaceId(
  context: StoreContext,
  { workspaceId, ...scope }: ActiveWorkspaceScope & WorkspaceRequest,
): true {
  context.database.run(
    'INSERT OR REPLACE INTO workspace_runtime_state (scope_key, active_workspace_id, updated_at) VALUES (?, ?, ?)',
    runtimeScopeKey(scope),
    assertId(workspaceId, WORKSPACE_ID_PATTERN, 'workspace id'),
    context.timestamp(),
  );
  return true;
}

type ChangeableColumn =
  | 'name_enc'
  | 'root_enc'
  | 'root_identity'
  | 'root_birth'
  | 'status'
  | 'shared'
  | 'conversation_workspace_id';

/** Each change moves the workspace to the top of the user's list, which is sorted by `updated_at`. */
export function updateWorkspaceRow(
  context: StoreContext,
  { id }: WorkspaceRow,
  changes: Partial<Record<ChangeableColumn, ColumnValue>>,
): void {
  const assignments = Object.keys(changes).map((column) => `${column} = ?, `);
  context.database.run(
    `UPDATE linked_workspaces SET ${assignments.join('')}updated_at = ? WHERE id = ?`,
    ...Object.values(changes),
    context.timestamp(),
    id,
  );
}

export function markWorkspaceDegraded(context: StoreContext, request: WorkspaceRequest): void {
  const startedAt = context.now();
  updateWorkspaceRow(context, requireWorkspaceRow(context, request), { status: 'degraded' });
  appendAuditEvent(context, 'workspace_degraded', request, 'success', null, startedAt);
}

export function markWorkspaceAvailable(context: StoreContext, request: WorkspaceRequest): void {
  updateWorkspaceRow(context, requireWorkspaceRow(context, request), { status: 'available' });
}

/**
 * Returns the name as it is stored: without spaces around it, and cut if it is too long. May return an empty string.
 */
export function cleanWorkspaceName(name: unknown): string {
  return cutText(toText(name).trim(), MAX_NAME_LENGTH);
}

export function renameWorkspace(
  context: StoreContext,
  { name, ...request }: WorkspaceRequest & { readonly name: string },
): void {
  assertId(request.workspaceId, WORKSPACE_ID_PATTERN, 'workspace id');
  const newName = cleanWorkspaceName(name);
  if (newName === '') throw storeError('WORKSPACE_NAME_INVALID');
  updateWorkspaceRow(context, requireWorkspaceRow(context, request), {
    name_enc: context.database.seal(newName),
  });
}

/**
 * Switches sharing on or off. Even when it is off, the workspace keeps the id of its counterpart in the cloud
 * (`conversation_workspace_id`).
 */
export function setWorkspaceShared(
  context: StoreContext,
  { shared, ...request }: WorkspaceRequest & { readonly shared: boolean },
): PublicWorkspace {
  assertId(request.workspaceId, WORKSPACE_ID_PATTERN, 'workspace id');
  if (typeof shared !== 'boolean') throw storeError('WORKSPACE_SHARED_INVALID');
  updateWorkspaceRow(context, requireWorkspaceRow(context, request), { shared: Number(shared) });
  return readWorkspace(context, request);
}

/** Binds the workspace to a conversation workspace of the cloud. */
export function setConversationWorkspaceId(
  context: StoreContext,
  { conversationWorkspaceId, ...request }: WorkspaceRequest & { readonly conversationWorkspaceId: string },
): PublicWorkspace {
  assertId(request.workspaceId, WORKSPACE_ID_PATTERN, 'workspace id');
  assertId(conversationWorkspaceId, CONVERSATION_WORKSPACE_ID_PATTERN, 'conversation workspace id');
  const row = requireWorkspaceRow(context, request);
  if (row.conversation_workspace_id !== conversationWorkspaceId) deleteBoundConversationCache(context, row);
  updateWorkspaceRow(context, row, { conversation_workspace_id: conversationWorkspaceId });
  return readWorkspace(context, request);
}

/** Ends the connection with the cloud. The workspace stays on this computer. */
export function unlinkWorkspaceCloudBinding(
  context: StoreContext,
  request: WorkspaceRequest,
): PublicWorkspace {
  return context.database.transaction(() => {
    const row = requireWorkspaceRow(context, request);
    deleteBoundConversationCache(context, row);
    updateWorkspaceRow(context, row, { conversation_workspace_id: null, shared: 0 });
    return readWorkspace(context, request);
  });
}
