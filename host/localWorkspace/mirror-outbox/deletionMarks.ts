// Records which conversations the user has deleted, here or in the cloud, so that deleted turns aren't sent again.
// Stored times and turn numbers can only increase. This file also cancels turns that wait to be sent.
import { isWholeNumber, textOrEmpty } from '#shared/simpleValues.ts';
import type { DeletionMark } from '#shared/workspaceCopies.ts';
import type { SyncDatabase } from '../cloudSync/syncDatabase.ts';
import { hashIdentity } from '../local-agent-crypto.ts';
import type { OwnerRequest } from '../store/records.ts';

/**
 * Keeps one deletion mark per owner and conversation, and takes waiting turns out of the queue in
 * `outbox_entries`. A new mark is merged with the stored one before the whole row is written. The
 * three exported cancel functions differ only in the column they match and the error code they
 * record; `cancelPendingTurns` does the work. Marking and cancelling don't call each other, so a
 * caller that wants both must ask for both.
 */
type MarkRequest = OwnerRequest & { readonly dshcConversationId: string };

const MARK_COLUMNS = `dshc_conversation_id AS dshcConversationId,
  cloud_mirror_conversation_id AS cloudMirrorConversationId, cloud_deleted_at_ms AS cloudDeletedAtMs,
  cloud_deleted_through_turn_seq AS cloudDeletedThroughTurnSeq, local_deleted_at_ms AS localDeletedAtMs,
  updated_at_ms AS updatedAtMs`;

/**
 * Fields that are left out keep their stored values, so the local and the cloud deletion can be
 * recorded by separate calls.
 */
export function upsertDeletionMark(
  store: SyncDatabase,
  mark: MarkRequest & Partial<Omit<DeletionMark, 'dshcConversationId' | 'updatedAtMs'>>,
): true {
  const database = store.current;
  const dshcConversationId = textOrEmpty(mark.dshcConversationId).trim();
  if (dshcConversationId === '') throw new Error('OUTBOX_DELETION_MARK_INVALID');
  const { ownerScope } = mark;
  // INSERT OR REPLACE below discards the old row completely, so everything that should survive
  // must be read here first.
  const stored = getDeletionMark(store, { ownerScope, dshcConversationId });
  const watermark = mark.cloudDeletedThroughTurnSeq;
  // With turn number 12 stored, giving 9 or nothing keeps 12, and giving 15 stores 15. An empty
  // cloud conversation id likewise keeps the stored one.
  database.run(
    `INSERT OR REPLACE INTO outbox_deletion_marks (owner_scope_hash, dshc_conversation_id,
       cloud_mirror_conversation_id, cloud_deleted_at_ms, cloud_deleted_through_turn_seq, local_deleted_at_ms,
       updated_at_ms)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
    hashIdentity(ownerScope),
    dshcConversationId,
    textOrEmpty(mark.cloudMirrorConversationId).trim() || (stored?.cloudMirrorConversationId ?? ''),
    largerOrNull(stored?.cloudDeletedAtMs, timeOrNull(mark.cloudDeletedAtMs)),
    largerOrNull(stored?.cloudDeletedThroughTurnSeq, isWholeNumber(watermark, 0) ? watermark : null),
    largerOrNull(stored?.localDeletedAtMs, timeOrNull(mark.localDeletedAtMs)),
    Date.now(),
  );
  return true;
}

export function getDeletionMark(
  store: SyncDatabase,
  { ownerScope, dshcConversationId }: MarkRequest,
): DeletionMark | null {
  const row = store.current.get<DeletionMark>(
    `SELECT ${MARK_COLUMNS} FROM outbox_deletion_marks WHERE owner_scope_hash = ? AND dshc_conversation_id = ?`,
    hashIdentity(ownerScope),
    textOrEmpty(dshcConversationId).trim(),
  );
  return row ? { ...row } : null;
}

export function listDeletionMarks(store: SyncDatabase, { ownerScope }: OwnerRequest): DeletionMark[] {
  const rows = store.current.all<DeletionMark>(
    `SELECT ${MARK_COLUMNS} FROM outbox_deletion_marks WHERE owner_scope_hash = ? ORDER BY updated_at_ms DESC`,
    hashIdentity(ownerScope),
  );
  return rows.map((row) => ({ ...row }));
}

/**
 * Returns the number of cancelled turns. Rows that are no longer pending aren't counted or
 * changed.
 */
export function cancelPendingRowsByConversation(
  store: SyncDatabase,
  request: MarkRequest & { readonly errorCode?: string },
): number {
  const { ownerScope, dshcConversationId, errorCode = 'LOCAL_CONVERSATION_DELETED' } = request;
  return cancelPendingTurns(store, ownerScope, 'dshc_conversation_id', dshcConversationId, errorCode);
}

export function cancelPendingTurn(
  store: SyncDatabase,
  { ownerScope, turnId }: OwnerRequest & { readonly turnId: string },
): number {
  return cancelPendingTurns(store, ownerScope, 'turn_id', turnId, 'TURN_CANCELLED');
}

export function cancelPendingRowsByWorkspace(
  store: SyncDatabase,
  request: OwnerRequest & { readonly localWorkspaceId: string; readonly errorCode?: string },
): number {
  const { ownerScope, localWorkspaceId, errorCode = 'WORKSPACE_GONE' } = request;
  return cancelPendingTurns(store, ownerScope, 'local_workspace_id', localWorkspaceId, errorCode);
}

/**
 * `column` is inserted into the SQL text, because a placeholder can't stand for a column name. Its
 * type therefore allows only three fixed names, while the id itself is bound as a value.
 */
function cancelPendingTurns(
  store: SyncDatabase,
  ownerScope: string,
  column: 'dshc_conversation_id' | 'local_workspace_id' | 'turn_id',
  givenId: string,
  errorCode: string,
): number {
  const database = store.current;
  const id = textOrEmpty(givenId).trim();
  // An empty id names no conversation, workspace or turn, and must not match rows whose column is
  // empty.
  if (id === '') return 0;
  // Only pending turns change; rows of another kind, such as task reports, stay queued. If a
  // request for the turn is already under way, `isRowUnchanged` sees that the row isn't pending
  // any more, and the response must then leave it alone.
  return database.run(
    `UPDATE outbox_entries SET send_status = 'terminal_skipped', last_error_code = ?, updated_at_ms = ?
     WHERE owner_scope_hash = ? AND kind = 'mirror_turn' AND send_status = 'pending' AND ${column} = ?`,
    errorCode,
    Date.now(),
    hashIdentity(ownerScope),
    id,
  );
}

/** Rounds a time down, and limits it to the largest number that can be read back from the database. */
function timeOrNull(value: unknown): number | null {
  // NaN must not get through: `Math.max` in `largerOrNull` would return NaN, and the stored time
  // would be replaced by null.
  if (typeof value !== 'number' || !Number.isFinite(value)) return null;
  return Math.min(Math.floor(value), Number.MAX_SAFE_INTEGER);
}

/** Returns the larger number, or null if neither is 0 or more. */
function largerOrNull(stored: number | null | undefined, given: number | null): number | null {
  // -1 stands for a missing number, so 0 still counts as a real value: null and 0 give 0, null and
  // null give null.
  const largest = Math.max(stored ?? -1, given ?? -1);
  return largest >= 0 ? largest : null;
}
