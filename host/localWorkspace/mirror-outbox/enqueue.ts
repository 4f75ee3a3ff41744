// Adds turns and task reports to the outbox. Each turn has one row, which a newer version of the turn can overwrite. If
// there are too many failed rows, the oldest are deleted.
import { textOrEmpty } from '#shared/simpleValues.ts';
import type { SendStatus } from '#shared/workspaceCopies.ts';
import type { SyncDatabase } from '../cloudSync/syncDatabase.ts';
import { hashIdentity } from '../local-agent-crypto.ts';
import type { SealedDatabase } from '../sealedDatabase.ts';
import type { OwnerRequest } from '../store/records.ts';
import { TRACE_SEND_STATUSES } from './rows.ts';
import {
  isValidEntryId,
  MAX_METADATA_JSON_BYTES,
  type NormalizedTurnEntry,
  normalizeTurnEntry,
} from './turnEntry.ts';

/**
 * The task id follows this prefix, so a second report for the same task gets the same operation id
 * and finds the first row. Task "42" becomes "task-complete-42".
 */
export const TASK_RECEIPT_OPERATION_ID_PREFIX = 'task-complete-';
/** At most this many rows are stored, for all users together. */
const MAX_TOTAL_ROWS = 5000;
/**
 * Counted per user and per status. With 203 rows in one status, the three oldest are deleted.
 */
const MAX_TRACE_ROWS_PER_STATUS = 200;

/**
 * The id is null here, so a caller has to check the outcome before using it.
 */
const REJECTED_AS_FULL = { outcome: 'rejected_capacity', id: null } as const;

type EnqueueOutcome =
  | { readonly outcome: 'inserted' | 'ignored_stale' | 'ignored_conflicted'; readonly id: number }
  | { readonly outcome: 'updated'; readonly id: number; readonly revived: boolean }
  | typeof REJECTED_AS_FULL;

/**
 * Inserts the turn, or overwrites its row if the given version is higher. With version 2 stored,
 * another version 2 is ignored as stale and version 3 replaces it. Lookup and write share a
 * transaction, so the row can't change between them.
 */
export function enqueueTurn(
  store: SyncDatabase,
  { ownerScope, entry }: OwnerRequest & { readonly entry: unknown },
): EnqueueOutcome {
  const turn = normalizeTurnEntry(entry);
  const database = store.current;
  const owner = hashIdentity(ownerScope);
  return database.transaction((): EnqueueOutcome => {
    // Must come before the lookup: the eviction can delete the very row that would have been
    // found, and the update would then hit nothing.
    if (!makeRoom(database, owner)) return REJECTED_AS_FULL;
    const stored = findOperation(database, owner, turn.kind, turn.operationId);
    if (!stored)
      return { outcome: 'inserted', id: insertRow(database, owner, toTurnColumns(turn, database)) };
    const { id } = stored;
    // Checked before the version, so even a newer version doesn't reopen a conflicted row.
    if (stored.send_status === 'conflicted') return { outcome: 'ignored_conflicted', id };
    if (turn.resultVersion <= stored.result_version) return { outcome: 'ignored_stale', id };
    const now = Date.now();
    // The row keeps its id but starts afresh: failures counted for the old version must not
    // shorten the tries of the new one, and the old message id doesn't belong to the new answer.
    // The retry time is now, so the row is due at once.
    updateRow(database, id, {
      ...toTurnColumns(turn, database),
      send_status: 'pending',
      attempts: 0,
      failing_ms: 0,
      next_retry_at_ms: now,
      updated_at_ms: now,
      last_error_code: null,
      assistant_message_id: null,
      recreated_at_ms: null,
    });
    // `stored` was read before the update, so this tells whether the row had already left the
    // queue, for example as synced.
    return { outcome: 'updated', id, revived: stored.send_status !== 'pending' };
  });
}

/** Saves a task report that the device agent couldn't deliver. `attempts` is the number of failed tries so far. */
export function enqueueTaskReceipt(
  store: SyncDatabase,
  request: OwnerRequest & { readonly taskId: string; readonly payload?: unknown; readonly attempts?: number },
) {
  const database = store.current;
  // removeTaskReceipts trims in the same way; otherwise it would miss the row saved here.
  const taskId = textOrEmpty(request.taskId).trim();
  if (!isValidEntryId(taskId)) throw new Error('OUTBOX_TASK_ID_INVALID');
  const payload = JSON.stringify(request.payload ?? {});
  // The limit is in bytes, not characters: "完成" has two characters but takes six bytes in UTF-8.
  if (Buffer.byteLength(payload) > MAX_METADATA_JSON_BYTES) throw new Error('OUTBOX_PAYLOAD_TOO_LARGE');
  // A missing or unreadable number becomes 0, -1 becomes 0, and 2.7 becomes 2.
  const attempts = Math.max(0, Math.floor(Number(request.attempts) || 0));
  const owner = hashIdentity(request.ownerScope);
  const operationId = TASK_RECEIPT_OPERATION_ID_PREFIX + taskId;
  return database.transaction(() => {
    if (!makeRoom(database, owner)) return REJECTED_AS_FULL;
    const stored = findOperation(database, owner, 'task_receipt', operationId);
    // A repeated report replaces just these columns. No version is compared, so the latest report
    // wins while the row is pending.
    const reportColumns = { payload_enc: database.seal(payload), attempts };
    if (!stored) {
      const id = insertRow(database, owner, {
        kind: 'task_receipt',
        operation_id: operationId,
        task_id: taskId,
        result_version: 0,
        status_kind: 'task_receipt',
        question_enc: database.seal(''),
        answer_enc: database.seal(''),
        ...reportColumns,
      });
      return { outcome: 'inserted', id } as const;
    }
    // Ignore the new report if an earlier report for this task was delivered or given up.
    if (stored.send_status !== 'pending') return { outcome: 'ignored_terminal', id: stored.id } as const;
    // The retry time stays as it is, so a repeated report doesn't bring the next try forward.
    updateRow(database, stored.id, { ...reportColumns, updated_at_ms: Date.now() });
    return { outcome: 'updated', id: stored.id } as const;
  });
}

/** Deletes the task's report, whatever its status. Called when the report no longer needs to be sent. */
export function removeTaskReceipts(
  store: SyncDatabase,
  { ownerScope, taskId }: OwnerRequest & { readonly taskId: string },
): number {
  // Returns the number of deleted rows, which is 0 if the task has no report.
  return store.current.run(
    `DELETE FROM outbox_entries WHERE owner_scope_hash = ? AND kind = 'task_receipt' AND task_id = ?`,
    hashIdentity(ownerScope),
    textOrEmpty(taskId).trim(),
  );
}

type Columns = Readonly<Record<string, string | number | Uint8Array | null>>;

/**
 * The texts and the metadata are sealed. The kind, operation id and version stay readable because
 * findOperation searches and compares them.
 */
function toTurnColumns(turn: NormalizedTurnEntry, database: SealedDatabase): Columns {
  return {
    kind: turn.kind,
    turn_id: turn.turnId,
    operation_id: turn.operationId,
    task_id: turn.taskId,
    result_version: turn.resultVersion,
    content_digest: turn.contentDigest,
    status_kind: turn.statusKind,
    local_workspace_id: turn.localWorkspaceId,
    server_workspace_id: turn.serverWorkspaceId,
    dshc_conversation_id: turn.dshcConversationId,
    server_conversation_id: turn.serverConversationId,
    question_enc: database.seal(turn.question),
    answer_enc: database.seal(turn.answer),
    metadata_enc: database.seal(turn.metadataJson),
    turn_seq: turn.turnSeq,
  };
}

/**
 * Columns that are not given, such as send_status, get the table's default. As in updateRow, the
 * keys become part of the SQL.
 */
function insertRow(database: SealedDatabase, owner: string, columns: Columns): number {
  const now = Date.now();
  const row = { owner_scope_hash: owner, ...columns, created_at_ms: now, updated_at_ms: now };
  const names = Object.keys(row);
  const inserted = database.get<{ id: number }>(
    `INSERT INTO outbox_entries (${names.join(', ')}) VALUES (${names.map(() => '?').join(', ')}) RETURNING id`,
    ...Object.values(row),
  );
  // An INSERT without a conflict clause either returns its row or throws, so the cast holds.
  return (inserted as { id: number }).id;
}

/** The keys of `columns` become part of the SQL: never use keys from outside this file. */
function updateRow(database: SealedDatabase, id: number, columns: Columns): void {
  const assignments = Object.keys(columns).map((name) => `${name} = ?`);
  // Object.keys and Object.values have the same order, so each value meets its own column. The id
  // comes last, for the WHERE.
  database.run(
    `UPDATE outbox_entries SET ${assignments.join(', ')} WHERE id = ?`,
    ...Object.values(columns),
    id,
  );
}

function findOperation(database: SealedDatabase, owner: string, kind: string, operationId: string) {
  return database.get<{ id: number; send_status: SendStatus; result_version: number }>(
    `SELECT id, send_status, result_version FROM outbox_entries
     WHERE owner_scope_hash = ? AND kind = ? AND operation_id = ?`,
    owner,
    kind,
    operationId,
  );
}

/**
 * Evicts rows of this user but counts those of all users, so rows of others can also fill the
 * table. A count of 4999 leaves room for one more; 5000 doesn't.
 */
function makeRoom(database: SealedDatabase, owner: string): boolean {
  evictTraceRowsOverCap(database, owner);
  return (
    (database.get<{ count: number }>('SELECT count(*) AS count FROM outbox_entries')?.count ?? 0) <
    MAX_TOTAL_ROWS
  );
}

function evictTraceRowsOverCap(database: SealedDatabase, owner: string): void {
  let evicted = 0;
  // SQLite accepts OFFSET only after a LIMIT, and -1 means no limit. The id decides between rows
  // with equal times, so the choice of the oldest is definite.
  for (const status of TRACE_SEND_STATUSES) {
    evicted += database.run(
      `DELETE FROM outbox_entries WHERE id IN (
         SELECT id FROM outbox_entries WHERE owner_scope_hash = ? AND send_status = ?
         ORDER BY updated_at_ms DESC, id DESC LIMIT -1 OFFSET ${MAX_TRACE_ROWS_PER_STATUS})`,
      owner,
      status,
    );
  }
  if (evicted === 0) return;
  const statuses = TRACE_SEND_STATUSES.join('/');
  console.warn(
    `[mirror-outbox] 留痕终态行超上限（每状态 ${MAX_TRACE_ROWS_PER_STATUS}），丢弃最旧 ${evicted} 行` +
      `（状态：${statuses}；ID 级计数留痕，正文不落日志）`,
  );
}
