// Information about the outbox for the UI: watched conversations, the number of rows by status, and the stored versions
// of turns. Nothing here decrypts a text.
import { textOrEmpty } from '#shared/simpleValues.ts';
import {
  type OutboxMetrics,
  SEND_STATUSES,
  type SendStatus,
  type TerminalOutboxRow,
  type TurnDigest,
  type WatchedConversation,
} from '#shared/workspaceCopies.ts';
import type { SyncDatabase } from '../cloudSync/syncDatabase.ts';
import { hashIdentity } from '../local-agent-crypto.ts';
import { clampLimit } from '../store/inputChecks.ts';
import type { OwnerRequest } from '../store/records.ts';
import { isValidEntryId } from './turnEntry.ts';

/**
 * Each function hashes the owner scope and filters or writes by that hash, so owners don't see
 * each other's rows. Watching a conversation writes one row; the other functions only read. Most
 * results come straight from `outbox_entries`, so they shrink when `pruneExpiredRows` deletes old
 * rows. The total of stale rejects has its own table and outlives them.
 */
const DEFAULT_LISTED_ROWS = 50;
const MAX_LISTED_ROWS = 200;

/** Adds or updates a watched conversation. If the task id is empty, the stored id stays. */
export function watchConversation(
  store: SyncDatabase,
  conversation: OwnerRequest &
    Omit<WatchedConversation, 'lastTaskId' | 'updatedAtMs'> & { readonly taskId?: string },
): true {
  const database = store.current;
  const dshcConversationId = textOrEmpty(conversation.dshcConversationId).trim();
  const serverConversationId = textOrEmpty(conversation.serverConversationId).trim();
  // Checks the trimmed ids before anything is written, so a refused request leaves the stored row
  // unchanged.
  if (!isValidEntryId(dshcConversationId) || !isValidEntryId(serverConversationId))
    throw new Error('OUTBOX_WATCH_INVALID');
  // The conflict is on owner and local conversation, so watching again replaces the cloud
  // conversation. With "t1" stored and an empty task id given, nullif yields NULL and coalesce
  // keeps "t1". The workspace ids have no such guard: an empty one overwrites the stored one. The
  // new time also restarts the 90 days after which the row is pruned.
  database.run(
    `INSERT INTO outbox_watch (owner_scope_hash, dshc_conversation_id, server_conversation_id, server_workspace_id,
       local_workspace_id, last_task_id, updated_at_ms)
     VALUES (?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET server_conversation_id = excluded.server_conversation_id,
       server_workspace_id = excluded.server_workspace_id, local_workspace_id = excluded.local_workspace_id,
       last_task_id = coalesce(nullif(excluded.last_task_id, ''), last_task_id),
       updated_at_ms = excluded.updated_at_ms`,
    hashIdentity(conversation.ownerScope),
    dshcConversationId,
    serverConversationId,
    textOrEmpty(conversation.serverWorkspaceId).trim(),
    textOrEmpty(conversation.localWorkspaceId).trim(),
    textOrEmpty(conversation.taskId).trim(),
    Date.now(),
  );
  return true;
}

export function listWatchedConversations(
  store: SyncDatabase,
  { ownerScope }: OwnerRequest,
): WatchedConversation[] {
  const rows = store.current.all<WatchedConversation>(
    `SELECT dshc_conversation_id AS dshcConversationId, server_conversation_id AS serverConversationId,
       server_workspace_id AS serverWorkspaceId, local_workspace_id AS localWorkspaceId,
       last_task_id AS lastTaskId, updated_at_ms AS updatedAtMs
     FROM outbox_watch WHERE owner_scope_hash = ? ORDER BY updated_at_ms DESC`,
    hashIdentity(ownerScope),
  );
  // The spread gives each row the ordinary object prototype, whatever kind of object the database
  // returned.
  return rows.map((row) => ({ ...row }));
}

export function getStatusCounts(
  store: SyncDatabase,
  { ownerScope }: OwnerRequest,
): Record<SendStatus, number> {
  const rows = store.current.all<{ status: SendStatus; count: number }>(
    'SELECT send_status AS status, count(*) AS count FROM outbox_entries WHERE owner_scope_hash = ? GROUP BY 1',
    hashIdentity(ownerScope),
  );
  // GROUP BY returns nothing for a status without rows, so such a status gets 0 here.
  const countOf = (status: SendStatus) => rows.find((row) => row.status === status)?.count ?? 0;
  // The keys come from `SEND_STATUSES`, so the result has every status in that list. With 2
  // pending and 5 synced rows, the others are present as 0.
  return Object.fromEntries(SEND_STATUSES.map((status) => [status, countOf(status)])) as Record<
    SendStatus,
    number
  >;
}

export function getObservabilityMetrics(
  store: SyncDatabase,
  { ownerScope, now = Date.now() }: OwnerRequest & { readonly now?: number },
): OutboxMetrics {
  const owner = hashIdentity(ownerScope);
  // An aggregate without GROUP BY returns one row even if the owner has no entries; `oldest` is
  // then null and the sums are 0. A pending row with 2 attempts and an exhausted one with 6 give
  // `pending` 2 and `total` 8. Failures recorded with `neverExhausts` don't raise `attempts`, so
  // they are missing from both sums.
  const sums = store.current.get<{ oldest: number | null; pending: number; total: number; stale: number }>(
    `SELECT min(created_at_ms) FILTER (WHERE send_status = 'pending') AS oldest,
       coalesce(sum(attempts) FILTER (WHERE send_status = 'pending'), 0) AS pending,
       coalesce(sum(attempts), 0) AS total,
       coalesce((SELECT stale_rejects_total FROM outbox_stats WHERE owner_scope_hash = ?), 0) AS stale
     FROM outbox_entries WHERE owner_scope_hash = ?`,
    owner,
    owner,
  );
  const { oldest, pending, total, stale } = sums ?? { oldest: null, pending: 0, total: 0, stale: 0 };
  // The wait can't go below 0: if the clock was set back and a row was created at 10,000 while
  // `now` is 9,000, the result is 0, not -1,000.
  return {
    pendingOldestCreatedAtMs: oldest,
    pendingOldestWaitMs: oldest === null ? null : Math.max(0, Math.floor(now) - oldest),
    attemptsPending: pending,
    attemptsTotal: total,
    staleRejectsTotal: stale,
  };
}

export function listTurnDigestsByConversation(
  store: SyncDatabase,
  { ownerScope, dshcConversationId }: OwnerRequest & { readonly dshcConversationId: string },
): TurnDigest[] {
  const database = store.current;
  const conversation = textOrEmpty(dshcConversationId).trim();
  // The column defaults to an empty text, so an empty id would match turns that were stored
  // without a conversation.
  if (conversation === '') return [];
  // Lists turns of any status in queue order. Delivered and skipped turns disappear after the
  // retention time, so a turn that isn't listed may still have been sent.
  const rows = database.all<TurnDigest>(
    `SELECT turn_id AS turnId, operation_id AS operationId, result_version AS resultVersion,
       content_digest AS contentDigest, send_status AS sendStatus,
       coalesce(assistant_message_id, '') AS assistantMessageId
     FROM outbox_entries WHERE owner_scope_hash = ? AND kind = 'mirror_turn' AND dshc_conversation_id = ? ORDER BY id`,
    hashIdentity(ownerScope),
    conversation,
  );
  return rows.map((row) => ({ ...row }));
}

/** Returns rows that are no longer pending, the last changed first. Fields are named like the database columns. */
export function listTerminalRowDigests(
  store: SyncDatabase,
  { ownerScope, limit }: OwnerRequest & { readonly limit?: number },
): TerminalOutboxRow[] {
  // "Not pending" includes synced and skipped rows, not just failures. The id decides the order of
  // rows changed in the same millisecond, so that the limit cuts the list at a predictable place.
  const rows = store.current.all<TerminalOutboxRow>(
    `SELECT id, kind, turn_id, operation_id, task_id, result_version, send_status, attempts, last_error_code,
       last_ack, assistant_message_id, updated_at_ms
     FROM outbox_entries WHERE owner_scope_hash = ? AND send_status <> 'pending'
     ORDER BY updated_at_ms DESC, id DESC LIMIT ?`,
    hashIdentity(ownerScope),
    clampLimit(limit, DEFAULT_LISTED_ROWS, MAX_LISTED_ROWS),
  );
  return rows.map((row) => ({ ...row }));
}
