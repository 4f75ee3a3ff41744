// Stores grants: which agent tools the user has allowed for a workspace. Saving an invalid grant throws. Looking up or
// revoking a grant with an invalid workspace id or capability key doesn't throw: no grant is found.
import { hashIdentity } from '../local-agent-crypto.ts';
import type { StoreContext } from './context.ts';
import { storeError } from './errors.ts';
import { assertId, isMatch, WORKSPACE_ID_PATTERN } from './inputChecks.ts';
import type { OwnerRequest, WorkspaceRequest } from './records.ts';

/**
 * One lowercase letter and up to 127 more characters: `tool:web_search` fits, `tool:Web` doesn't.
 */
const APPROVAL_GRANT_CAPABILITY_KEY_PATTERN = /^[a-z][a-z0-9._:-]{0,127}$/;
const APPROVAL_GRANT_TOOL_NAME_PATTERN = /^[A-Za-z0-9._-]{1,64}$/;
/**
 * Serves both as the runtime check and as the source of the type, so the two can't drift apart.
 */
const APPROVAL_GRANT_CONTENT_CLASSES = ['local-only', 'metadata', 'excerpt', 'full-content'] as const;
type ContentClass = (typeof APPROVAL_GRANT_CONTENT_CLASSES)[number];

export interface WorkspaceApprovalGrantRow {
  readonly workspace_id: string;
  readonly capability_key: string;
  readonly tool_name: string;
  readonly content_class: ContentClass;
  readonly created_at: string;
  readonly updated_at: string;
}

export interface GrantRequest extends WorkspaceRequest {
  readonly capabilityKey: string;
}

const GRANT_COLUMNS = 'workspace_id, capability_key, tool_name, content_class, created_at, updated_at';
/**
 * The placeholders take their values in the order that `identityOf` returns them.
 */
const WHERE_GRANT = 'WHERE owner_scope_hash = ? AND workspace_id = ? AND capability_key = ?';

/**
 * Checks the input before touching the database, then inserts the grant or, if it exists, renews
 * it in the same statement. A renewal that leaves out `contentClass` sets it back to `local-only`.
 */
export function upsertWorkspaceApprovalGrant(
  context: StoreContext,
  {
    ownerScope,
    workspaceId,
    capabilityKey,
    toolName,
    contentClass = 'local-only',
  }: GrantRequest & { readonly toolName: string; readonly contentClass?: ContentClass },
): WorkspaceApprovalGrantRow {
  assertId(workspaceId, WORKSPACE_ID_PATTERN, 'workspace id');
  if (!isMatch(capabilityKey, APPROVAL_GRANT_CAPABILITY_KEY_PATTERN)) {
    throw storeError('GRANT_CAPABILITY_KEY_INVALID');
  }
  if (!isMatch(toolName, APPROVAL_GRANT_TOOL_NAME_PATTERN)) throw storeError('GRANT_TOOL_NAME_INVALID');
  if (!APPROVAL_GRANT_CONTENT_CLASSES.includes(contentClass)) throw storeError('GRANT_CONTENT_CLASS_INVALID');
  const now = context.timestamp();
  // On a conflict, `created_at` keeps its first value, because it isn't in the update list.
  // `RETURNING` gives the final row in both cases, so no second query is needed.
  const row = context.database.get<WorkspaceApprovalGrantRow>(
    `INSERT INTO workspace_approval_grants
       (owner_scope_hash, workspace_id, capability_key, tool_name, content_class, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET
       tool_name = excluded.tool_name, content_class = excluded.content_class, updated_at = excluded.updated_at
     RETURNING ${GRANT_COLUMNS}`,
    hashIdentity(ownerScope),
    workspaceId,
    capabilityKey,
    toolName,
    contentClass,
    now,
    now,
  );
  return { ...(row as WorkspaceApprovalGrantRow) };
}

/**
 * A malformed request and an unknown grant both give null, so callers can't tell them apart.
 */
export function getWorkspaceApprovalGrantRow(
  { database }: StoreContext,
  request: GrantRequest,
): WorkspaceApprovalGrantRow | null {
  const identity = identityOf(request);
  if (!identity) return null;
  const row = database.get<WorkspaceApprovalGrantRow>(
    `SELECT ${GRANT_COLUMNS} FROM workspace_approval_grants ${WHERE_GRANT}`,
    ...identity,
  );
  return row ? { ...row } : null;
}

export function hasWorkspaceApprovalGrant(context: StoreContext, request: GrantRequest): boolean {
  return getWorkspaceApprovalGrantRow(context, request) !== null;
}

/**
 * Returns the owner's grants, most recently updated first. Without a workspace id, returns the grants of all
 * workspaces.
 */
export function listWorkspaceApprovalGrants(
  { database }: StoreContext,
  { ownerScope, workspaceId }: OwnerRequest & { readonly workspaceId?: string },
): WorkspaceApprovalGrantRow[] {
  // The condition and its parameter below depend on the same test, because placeholders and values
  // must match in number. Unlike in the lookups, a malformed workspace id throws here.
  const workspaceCondition = workspaceId === undefined ? '' : 'AND workspace_id = ?';
  // `id` breaks ties between grants updated at the same time, so that the order is stable.
  const rows = database.all<WorkspaceApprovalGrantRow>(
    `SELECT ${GRANT_COLUMNS} FROM workspace_approval_grants WHERE owner_scope_hash = ? ${workspaceCondition}
     ORDER BY updated_at DESC, id DESC`,
    hashIdentity(ownerScope),
    ...(workspaceId === undefined ? [] : [assertId(workspaceId, WORKSPACE_ID_PATTERN, 'workspace id')]),
  );
  return rows.map((row) => ({ ...row }));
}

/** Deletes the grant. Returns false if there was no such grant. */
export function revokeWorkspaceApprovalGrant({ database }: StoreContext, request: GrantRequest): boolean {
  const identity = identityOf(request);
  // A malformed request never reaches the database. Otherwise one deleted row means true, and a
  // repeated call finds none and returns false.
  return (
    identity !== null &&
    database.run(`DELETE FROM workspace_approval_grants ${WHERE_GRANT}`, ...identity) === 1
  );
}

/**
 * Builds the values for `WHERE_GRANT`, or returns null if the workspace id or the key doesn't
 * match its pattern. The table holds the owner only as a hash, so the owner must be hashed here
 * the same way as when saving.
 */
function identityOf({ ownerScope, workspaceId, capabilityKey }: GrantRequest): string[] | null {
  const isWellFormed =
    isMatch(workspaceId, WORKSPACE_ID_PATTERN) &&
    isMatch(capabilityKey, APPROVAL_GRANT_CAPABILITY_KEY_PATTERN);
  return isWellFormed ? [hashIdentity(ownerScope), workspaceId, capabilityKey] : null;
}
