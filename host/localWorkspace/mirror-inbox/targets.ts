// The cloud conversations to download: to which workspace each belongs, how far it was read, and when to try again.
import { textOrEmpty, toText } from '#shared/simpleValues.ts';
import type { InboxTarget } from '#shared/workspaceCopies.ts';
import type { SyncDatabase } from '../cloudSync/syncDatabase.ts';
import { hashIdentity } from '../local-agent-crypto.ts';
import type { OwnerRequest } from '../store/records.ts';
import { isBoundedId } from './incrementEvent.ts';

/**
 * Keeps one row per owner and conversation, which records the state of its download. Tracking
 * creates or revives the row, failures postpone or stop it, and untracking deletes it along with
 * the cached messages; `absorbBatch` in the messages file advances its position and clears its
 * failures. All access to a single row goes through `targetKey`, so hashing and trimming are the
 * same everywhere. The length of this list is also the number of failures in a row that lead to a
 * delay.
 */
export const INBOX_RETRY_DELAYS_MS: readonly number[] = [5_000, 15_000, 30_000];
const MAX_ERROR_LENGTH = 100;

export type ConversationRequest = OwnerRequest & { readonly serverConversationId: string };
type NowOption = { readonly now?: number };

/**
 * The aliases match the fields of `InboxTarget`, so only the two flags need converting after a
 * read.
 */
const TARGET_COLUMNS = `server_conversation_id AS serverConversationId, dshc_conversation_id AS dshcConversationId,
  server_workspace_id AS serverWorkspaceId, local_workspace_id AS localWorkspaceId, last_sync_seq AS lastSyncSeq,
  server_sync_seq_seen AS serverSyncSeqSeen, shared, stopped, attempts, next_retry_at_ms AS nextRetryAtMs,
  last_error AS lastError, updated_at_ms AS updatedAtMs`;
const WHERE_TARGET = 'WHERE owner_scope_hash = ? AND server_conversation_id = ?';

/** Returns the owner's hash and the conversation's id, as they are stored in the tables. */
export function targetKey({ ownerScope, serverConversationId }: ConversationRequest): [string, string] {
  // Trimming makes " c1 " and "c1" the same conversation. The id can come out empty, so functions
  // that store rows check it with `isBoundedId`.
  return [hashIdentity(ownerScope), textOrEmpty(serverConversationId).trim()];
}

/** Registers a cloud conversation for downloading, or resumes a stopped one. Empty ids don't overwrite stored ids. */
export function trackConversation(
  store: SyncDatabase,
  target: ConversationRequest &
    Partial<Pick<InboxTarget, 'dshcConversationId' | 'serverWorkspaceId' | 'localWorkspaceId' | 'shared'>>,
): true {
  const database = store.current;
  const [owner, conversation] = targetKey(target);
  // Refuses ids that are empty or longer than 200 characters after trimming.
  if (!isBoundedId(conversation)) throw new Error('INBOX_TARGET_INVALID');
  const now = Date.now();
  // `nullif` turns an empty new id into null, and `coalesce` then falls back to the stored one:
  // stored "w1" with "" given stays "w1", with "w2" given becomes "w2". `last_sync_seq` isn't in
  // the update list, so a resumed conversation continues where reading ended. `shared` is always
  // overwritten, and leaving it out means shared.
  database.run(
    `INSERT INTO inbox_targets (owner_scope_hash, server_conversation_id, dshc_conversation_id, server_workspace_id,
       local_workspace_id, shared, created_at_ms, updated_at_ms)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET
       dshc_conversation_id = coalesce(nullif(excluded.dshc_conversation_id, ''), dshc_conversation_id),
       server_workspace_id = coalesce(nullif(excluded.server_workspace_id, ''), server_workspace_id),
       local_workspace_id = coalesce(nullif(excluded.local_workspace_id, ''), local_workspace_id),
       shared = excluded.shared, stopped = 0, attempts = 0, next_retry_at_ms = 0,
       updated_at_ms = excluded.updated_at_ms`,
    owner,
    conversation,
    textOrEmpty(target.dshcConversationId).trim(),
    textOrEmpty(target.serverWorkspaceId).trim(),
    textOrEmpty(target.localWorkspaceId).trim(),
    target.shared === false ? 0 : 1,
    now,
    now,
  );
  return true;
}

/** Stops downloading the conversation and deletes its cached messages. Returns false if it wasn't registered. */
export function untrackConversation(store: SyncDatabase, request: ConversationRequest): boolean {
  // Cached messages are deleted even if no target exists. The result depends on the target row
  // alone.
  const [, conversation] = targetKey(request);
  return untrack(store, request.ownerScope, [conversation]) > 0;
}

/**
 * Removes each conversation that meets at least one of the criteria, and returns how many targets
 * were deleted. Without any usable criterion nothing matches, so nothing is removed.
 */
export function untrackConversations(
  store: SyncDatabase,
  criteria: OwnerRequest & {
    readonly serverConversationIds?: readonly string[];
    readonly dshcConversationId?: string;
    readonly localWorkspaceId?: string;
    readonly serverWorkspaceId?: string;
  },
): number {
  const { serverConversationIds } = criteria;
  // The ids are bound as one JSON array that `json_each` expands, so the SQL text is the same for
  // any number of ids.
  const ids = (Array.isArray(serverConversationIds) ? serverConversationIds : [])
    .map((id) => toText(id).trim())
    .filter(Boolean);
  // Null matches no row, but an empty string would match every row with an empty id.
  const idOrNull = (id: string | undefined) => textOrEmpty(id).trim() || null;
  // The ids have to be looked up first: `inbox_events` has no workspace columns, so its rows can
  // be found only by conversation id.
  const matched = store.current.all<{ id: string }>(
    `SELECT server_conversation_id AS id FROM inbox_targets WHERE owner_scope_hash = ? AND (
       server_conversation_id IN (SELECT value FROM json_each(?)) OR dshc_conversation_id = ?
       OR local_workspace_id = ? OR server_workspace_id = ?)`,
    hashIdentity(criteria.ownerScope),
    JSON.stringify(ids),
    idOrNull(criteria.dshcConversationId),
    idOrNull(criteria.localWorkspaceId),
    idOrNull(criteria.serverWorkspaceId),
  );
  return untrack(
    store,
    criteria.ownerScope,
    matched.map(({ id }) => id),
  );
}

/**
 * Deletes messages and targets of all given conversations in one transaction, so a failure can't
 * leave a target without its messages or the reverse. Only deleted targets are counted, and an id
 * listed twice counts once.
 */
function untrack(store: SyncDatabase, ownerScope: string, conversations: readonly string[]): number {
  const database = store.current;
  const owner = hashIdentity(ownerScope);
  return database.transaction(() => {
    let removed = 0;
    for (const conversation of conversations.filter(Boolean)) {
      database.run(`DELETE FROM inbox_events ${WHERE_TARGET}`, owner, conversation);
      removed += database.run(`DELETE FROM inbox_targets ${WHERE_TARGET}`, owner, conversation);
    }
    return removed;
  });
}

/**
 * The flags are stored as the integers 0 and 1.
 */
interface StoredTarget extends Omit<InboxTarget, 'shared' | 'stopped'> {
  readonly shared: number;
  readonly stopped: number;
}

/**
 * Also returns stopped conversations. Null means that the conversation isn't registered.
 */
export function getTarget(store: SyncDatabase, request: ConversationRequest): InboxTarget | null {
  const row = store.current.get<StoredTarget>(
    `SELECT ${TARGET_COLUMNS} FROM inbox_targets ${WHERE_TARGET}`,
    ...targetKey(request),
  );
  return row ? toPublicTarget(row) : null;
}

/** Lists the conversations to download, the last changed first. */
export function listTargets(
  store: SyncDatabase,
  { ownerScope, includeStopped = false }: OwnerRequest & { readonly includeStopped?: boolean },
): InboxTarget[] {
  // The retry time isn't checked here, so conversations that are still waiting are listed too.
  // Callers can tell them by `nextRetryAtMs`.
  const rows = store.current.all<StoredTarget>(
    `SELECT ${TARGET_COLUMNS} FROM inbox_targets
     WHERE owner_scope_hash = ? ${includeStopped ? '' : 'AND stopped = 0'} ORDER BY updated_at_ms DESC`,
    hashIdentity(ownerScope),
  );
  return rows.map(toPublicTarget);
}

function toPublicTarget(row: StoredTarget): InboxTarget {
  return { ...row, shared: row.shared !== 0, stopped: row.stopped !== 0 };
}

/** Postpones the next download after each of the first three failures in a row. After that, every sweep tries again. */
export function scheduleRetry(
  store: SyncDatabase,
  { now = Date.now(), ...request }: ConversationRequest & NowOption,
): { exhausted: boolean; nextDelayMs: number | null } {
  // `attempts` picks the delay: 0, 1 and 2 give 5, 15 and 30 seconds and are then raised by one.
  // At 3 there is no delay left, so the count stays 3, the retry time becomes 0 and the result is
  // `exhausted`. A successful `absorbBatch` sets the count back to 0.
  const target = getTarget(store, request);
  // An unregistered conversation isn't reported as exhausted, and no row is created for it.
  if (!target) return { exhausted: false, nextDelayMs: null };
  const nextDelayMs = inboxRetryDelayMs(target.attempts);
  const nowMs = Math.floor(now);
  store.current.run(
    `UPDATE inbox_targets SET attempts = ?, next_retry_at_ms = ?, updated_at_ms = ? ${WHERE_TARGET}`,
    nextDelayMs === null ? target.attempts : target.attempts + 1,
    nextDelayMs === null ? 0 : nowMs + nextDelayMs,
    nowMs,
    ...targetKey(request),
  );
  return { exhausted: nextDelayMs === null, nextDelayMs };
}

/**
 * `attempt` counts earlier failures from 0. Any index outside the list gives null.
 */
export function inboxRetryDelayMs(attempt: number): number | null {
  return INBOX_RETRY_DELAYS_MS[attempt] ?? null;
}

/**
 * Records the error code, cut to 100 characters, but leaves the retry state alone. Postponing the
 * next try takes a separate call of `scheduleRetry`.
 */
export function noteError(
  store: SyncDatabase,
  { code, now = Date.now(), ...request }: ConversationRequest & NowOption & { readonly code: string },
): void {
  store.current.run(
    `UPDATE inbox_targets SET last_error = ?, updated_at_ms = ? ${WHERE_TARGET}`,
    toText(code).slice(0, MAX_ERROR_LENGTH),
    Math.floor(now),
    ...targetKey(request),
  );
}

/** Stops downloading this conversation, but keeps its cached messages. */
export function stopTarget(
  store: SyncDatabase,
  { code = '', now = Date.now(), ...request }: ConversationRequest & NowOption & { readonly code?: string },
): void {
  // The read position stays as it is. `trackConversation` and a successful `absorbBatch` both set
  // `stopped` back to 0.
  store.current.run(
    `UPDATE inbox_targets SET stopped = 1, last_error = ?, updated_at_ms = ? ${WHERE_TARGET}`,
    toText(code).slice(0, MAX_ERROR_LENGTH),
    Math.floor(now),
    ...targetKey(request),
  );
}
