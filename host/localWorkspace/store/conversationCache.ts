// Stores JSON values for the page in encrypted form, for example the user's conversations. Each entry belongs to a user
// and a conversation workspace. The host itself doesn't use the values.
import { isOneOf } from '#shared/protocol/guards.ts';
import { hashIdentity } from '../local-agent-crypto.ts';
import type { ColumnValue } from '../sealedDatabase.ts';
import type { StoreContext } from './context.ts';
import { storeError } from './errors.ts';
import { assertId, CONVERSATION_WORKSPACE_ID_PATTERN } from './inputChecks.ts';
import type { OwnerRequest } from './records.ts';

const CONVERSATION_CACHE_KINDS = ['history', 'messages', 'files'] as const;
type ConversationCacheKind = (typeof CONVERSATION_CACHE_KINDS)[number];

const CONVERSATION_CACHE_KEY_PATTERN = /^[a-zA-Z0-9:_-]{1,128}$/;
const MAX_CONVERSATION_CACHE_BYTES = 5 * 1024 * 1024;

export interface ConversationCacheEntry extends OwnerRequest {
  readonly conversationWorkspaceId: string;
  readonly cacheKind: ConversationCacheKind;
  readonly cacheKey: string;
}

const WHERE_ENTRY =
  'WHERE owner_scope_hash = ? AND conversation_workspace_id = ? AND cache_kind = ? AND cache_key = ?';

/** Returns the cached value, or null if there is none. A damaged entry is deleted. */
export function readConversationCache(context: StoreContext, entry: ConversationCacheEntry): unknown {
  const identity = conversationCacheIdentity(context, entry);
  if (!identity) return null;
  const { database } = context;
  const row = database.get<{ payload_enc: Uint8Array }>(
    `SELECT payload_enc FROM conversation_cache ${WHERE_ENTRY}`,
    ...identity,
  );
  if (!row) return null;
  try {
    return JSON.parse(database.unseal(row.payload_enc));
  } catch {
    database.run(`DELETE FROM conversation_cache ${WHERE_ENTRY}`, ...identity);
    return null;
  }
}

/** Stores a value. Returns false, and stores nothing, if the entry may not be cached. */
export function writeConversationCache(
  context: StoreContext,
  { payload, ...entry }: ConversationCacheEntry & { readonly payload?: unknown },
): boolean {
  const identity = conversationCacheIdentity(context, entry);
  if (!identity) return false;
  const text: string | undefined = JSON.stringify(payload);
  if (text === undefined || Buffer.byteLength(text) > MAX_CONVERSATION_CACHE_BYTES) {
    throw storeError('CONVERSATION_CACHE_TOO_LARGE');
  }
  context.database.run(
    `INSERT INTO conversation_cache
       (owner_scope_hash, conversation_workspace_id, cache_kind, cache_key, payload_enc, updated_at)
     VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET payload_enc = excluded.payload_enc, updated_at = excluded.updated_at`,
    ...identity,
    context.database.seal(text),
    context.timestamp(),
  );
  return true;
}

/**
 * Returns the key columns of an entry, or null if the entry may not be cached. Entries of the kind `files` are always
 * allowed. Other kinds are allowed only if one of the owner's workspaces is bound to the conversation workspace.
 */
function conversationCacheIdentity(
  { database }: StoreContext,
  { ownerScope, conversationWorkspaceId, cacheKind, cacheKey }: ConversationCacheEntry,
): string[] | null {
  const ownerHash = hashIdentity(ownerScope);
  assertId(conversationWorkspaceId, CONVERSATION_WORKSPACE_ID_PATTERN, 'conversation workspace id');
  assertCacheKind(cacheKind);
  assertId(cacheKey, CONVERSATION_CACHE_KEY_PATTERN, 'conversation cache key');
  const isAllowed =
    cacheKind === 'files' ||
    database.get(
      'SELECT 1 FROM linked_workspaces WHERE owner_scope_hash = ? AND conversation_workspace_id = ?',
      ownerHash,
      conversationWorkspaceId,
    ) !== undefined;
  return isAllowed ? [ownerHash, conversationWorkspaceId, cacheKind, cacheKey] : null;
}

function assertCacheKind(cacheKind: unknown): void {
  if (!isOneOf(cacheKind, CONVERSATION_CACHE_KINDS)) {
    throw storeError('CONVERSATION_CACHE_KIND_INVALID');
  }
}

/**
 * Deletes the owner's entries of one kind. If `conversationWorkspaceId` or `cacheKey` is given, deletes only the
 * entries that match.
 */
export function deleteConversationCache(
  { database }: StoreContext,
  {
    ownerScope,
    conversationWorkspaceId,
    cacheKind,
    cacheKey,
  }: Partial<ConversationCacheEntry> & Pick<ConversationCacheEntry, 'ownerScope' | 'cacheKind'>,
): true {
  assertCacheKind(cacheKind);
  const conditions = ['owner_scope_hash = ?', 'cache_kind = ?'];
  const values: ColumnValue[] = [hashIdentity(ownerScope), cacheKind];
  if (conversationWorkspaceId !== undefined) {
    conditions.push('conversation_workspace_id = ?');
    values.push(
      assertId(conversationWorkspaceId, CONVERSATION_WORKSPACE_ID_PATTERN, 'conversation workspace id'),
    );
  }
  if (cacheKey !== undefined) {
    conditions.push('cache_key = ?');
    values.push(assertId(cacheKey, CONVERSATION_CACHE_KEY_PATTERN, 'conversation cache key'));
  }
  database.run(`DELETE FROM conversation_cache WHERE ${conditions.join(' AND ')}`, ...values);
  return true;
}

/**
 * Deletes the owner's entries of the conversation workspace to which this workspace is bound. Call this before the
 * binding ends.
 */
export function deleteBoundConversationCache(
  { database }: StoreContext,
  workspace: { readonly owner_scope_hash: string; readonly conversation_workspace_id: string | null },
): void {
  if (workspace.conversation_workspace_id === null) return;
  database.run(
    'DELETE FROM conversation_cache WHERE owner_scope_hash = ? AND conversation_workspace_id = ?',
    workspace.owner_scope_hash,
    workspace.conversation_workspace_id,
  );
}
