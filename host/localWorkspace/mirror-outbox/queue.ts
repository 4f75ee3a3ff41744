// Finds rows that are due, records how their delivery ended, changes their cloud conversation, and deletes old rows.
import { isWholeNumber, textOrEmpty } from '#shared/simpleValues.ts';
import { SEND_STATUSES } from '#shared/workspaceCopies.ts';
import type { SyncDatabase } from '../cloudSync/syncDatabase.ts';
import { hashIdentity } from '../local-agent-crypto.ts';
import type { SealedDatabase } from '../sealedDatabase.ts';
import { clampLimit } from '../store/inputChecks.ts';
import type { OwnerRequest } from '../store/records.ts';
import {
  LONGEST_RETRY_DELAY_MS,
  type MirrorOutboxRow,
  OUTBOX_RETRY_DELAYS_MS,
  outboxRetryDelayMs,
  publicRow,
  type StoredRow,
  type TerminalSendStatus,
} from './rows.ts';

const DAY_MS = 24 * 60 * 60 * 1000;
const PRUNABLE_RETENTION_MS = 7 * DAY_MS;
const MARKS_RETENTION_MS = 90 * DAY_MS;
const DEFAULT_BATCH_SIZE = 5;
const SHOWN_DIGEST_LENGTH = 16;
/** How long a failing turn holds up the later turns of its conversation. */
const MAX_HOLD_UP_MS = 60 * 60 * 1000;

/**
 * Selects rows that are due. A retry time further away than the longest delay counts as due: the clock must have been
 * set back.
 */
const DUE_CONDITION = `send_status = 'pending' AND owner_scope_hash = ? AND next_retry_at_ms NOT BETWEEN ? AND ?`;

function dueConditionValues(ownerScope: string, now: number): [string, number, number] {
  const nowMs = Math.floor(now);
  return [hashIdentity(ownerScope), nowMs + 1, nowMs + LONGEST_RETRY_DELAY_MS];
}

/** Returns rows that are due, in the order in which they were queued. */
export function listDueRows(
  store: SyncDatabase,
  { ownerScope, limit, now = Date.now() }: OwnerRequest & { readonly limit?: number; readonly now?: number },
): MirrorOutboxRow[] {
  const database = store.current;
  const maxRows = limit === undefined ? DEFAULT_BATCH_SIZE : clampLimit(limit, 1);
  for (;;) {
    const rows = database.all<StoredRow>(
      `SELECT * FROM outbox_entries WHERE ${DUE_CONDITION} ORDER BY id LIMIT ?`,
      ...dueConditionValues(ownerScope, now),
      maxRows,
    );
    const readable = rows.flatMap((row) => openOrMarkUnreadable(store, row));
    if (readable.length > 0 || rows.length === 0) return readable;
  }
}

/** Returns the ids of all rows that are due, without decrypting the rows. */
export function listDueRowIds(
  store: SyncDatabase,
  { ownerScope, now }: OwnerRequest & { readonly now: number },
): number[] {
  return store.current
    .all<{ id: number }>(
      `SELECT id FROM outbox_entries WHERE ${DUE_CONDITION} ORDER BY id`,
      ...dueConditionValues(ownerScope, now),
    )
    .map(({ id }) => id);
}

/**
 * Returns the row if it can be sent now. Returns null if it is no longer pending, can't be decrypted, or has to wait
 * for an earlier turn: the cloud shows the turns of a conversation in the order in which they arrive.
 */
export function openRowIfSendable(store: SyncDatabase, id: number): MirrorOutboxRow | null {
  const row = store.current.get<StoredRow>(
    `SELECT * FROM outbox_entries AS next WHERE id = ? AND send_status = 'pending' AND NOT EXISTS (
       SELECT 1 FROM outbox_entries AS earlier
       WHERE earlier.send_status = 'pending' AND earlier.owner_scope_hash = next.owner_scope_hash
         AND earlier.dshc_conversation_id = next.dshc_conversation_id AND next.dshc_conversation_id <> ''
         AND earlier.server_conversation_id = next.server_conversation_id
         AND earlier.id < next.id AND earlier.failing_ms < ${MAX_HOLD_UP_MS})`,
    id,
  );
  return row ? (openOrMarkUnreadable(store, row)[0] ?? null) : null;
}

/**
 * Returns the decrypted row in a list. If decrypting fails, marks the row as failed, so that it doesn't hold up later
 * rows.
 */
function openOrMarkUnreadable(store: SyncDatabase, row: StoredRow): MirrorOutboxRow[] {
  try {
    return [publicRow(row, store.current)];
  } catch {
    markTerminal(store, { id: row.id, sendStatus: 'terminal_error', errorCode: 'ROW_UNREADABLE' });
    return [];
  }
}

/** Returns the row with this id, whatever its owner and status. */
export function getRow(store: SyncDatabase, id: number): MirrorOutboxRow | null {
  const database = store.current;
  const row = database.get<StoredRow>('SELECT * FROM outbox_entries WHERE id = ?', id);
  return row ? publicRow(row, database) : null;
}

export function markSynced(
  store: SyncDatabase,
  {
    id,
    assistantMessageId = '',
    note = '',
  }: { readonly id: number; readonly assistantMessageId?: string; readonly note?: string },
): void {
  const database = store.current;
  database.transaction(() => {
    const row = database.get<{ owner_scope_hash: string }>(
      `UPDATE outbox_entries SET send_status = 'synced', assistant_message_id = ?, last_ack = ?, updated_at_ms = ?
       WHERE id = ? RETURNING owner_scope_hash`,
      assistantMessageId,
      note,
      Date.now(),
      id,
    );
    if (row && note.startsWith('stale_version')) increaseStaleRejects(database, row.owner_scope_hash);
  });
}

/** Counts how often the cloud already had a newer version. The total stays when the rows are deleted. */
function increaseStaleRejects(database: SealedDatabase, owner: string): void {
  database.run(
    `INSERT INTO outbox_stats (owner_scope_hash, stale_rejects_total, updated_at_ms) VALUES (?, 1, ?)
     ON CONFLICT DO UPDATE SET
       stale_rejects_total = stale_rejects_total + 1, updated_at_ms = excluded.updated_at_ms`,
    owner,
    Date.now(),
  );
}

export function markTerminal(
  store: SyncDatabase,
  {
    id,
    sendStatus,
    errorCode = '',
  }: { readonly id: number; readonly sendStatus: TerminalSendStatus; readonly errorCode?: string },
): void {
  if (!SEND_STATUSES.includes(sendStatus) || (sendStatus as string) === 'pending')
    throw new Error('OUTBOX_STATUS_INVALID');
  store.current.run(
    'UPDATE outbox_entries SET send_status = ?, last_error_code = ?, updated_at_ms = ? WHERE id = ?',
    sendStatus,
    errorCode,
    Date.now(),
    id,
  );
}

export function markConflicted(
  store: SyncDatabase,
  {
    id,
    assistantMessageId = '',
    serverDigest = '',
  }: { readonly id: number; readonly assistantMessageId?: string; readonly serverDigest?: string },
): void {
  store.current.run(
    `UPDATE outbox_entries
     SET send_status = 'conflicted', assistant_message_id = ?, last_error_code = ?, updated_at_ms = ? WHERE id = ?`,
    assistantMessageId,
    serverDigest === ''
      ? 'content_conflict'
      : `content_conflict:${serverDigest.slice(0, SHOWN_DIGEST_LENGTH)}`,
    Date.now(),
    id,
  );
}

/**
 * Schedules the next try after a failure, or gives the row up after too many. With `neverExhausts`, the failure isn't
 * counted, but the delay still grows.
 */
export function scheduleRetry(
  store: SyncDatabase,
  {
    id,
    now = Date.now(),
    neverExhausts = false,
    failingMs = 0,
  }: {
    readonly id: number;
    readonly now?: number;
    readonly neverExhausts?: boolean;
    /**
     * The time since the row's last try, which is added to `failing_ms`. 0 if the cloud couldn't be reached in that
     * time.
     */
    readonly failingMs?: number;
  },
): { exhausted: boolean; nextDelayMs: number | null } {
  const database = store.current;
  const row = database.get<{ attempts: number; lastDelayMs: number }>(
    'SELECT attempts, next_retry_at_ms - updated_at_ms AS lastDelayMs FROM outbox_entries WHERE id = ?',
    id,
  );
  if (!row) return { exhausted: false, nextDelayMs: null };
  const { attempts, lastDelayMs } = row;
  const nextDelayMs = neverExhausts
    ? (OUTBOX_RETRY_DELAYS_MS.find((delay) => delay > lastDelayMs) ?? LONGEST_RETRY_DELAY_MS)
    : outboxRetryDelayMs(attempts);
  const nowMs = Math.floor(now);
  if (nextDelayMs === null) {
    database.run(
      `UPDATE outbox_entries SET send_status = 'exhausted', updated_at_ms = ? WHERE id = ?`,
      nowMs,
      id,
    );
    return { exhausted: true, nextDelayMs };
  }
  database.run(
    `UPDATE outbox_entries SET attempts = ?, next_retry_at_ms = ?, updated_at_ms = ?, failing_ms = failing_ms + ?
     WHERE id = ?`,
    neverExhausts ? attempts : attempts + 1,
    nowMs + nextDelayMs,
    nowMs,
    failingMs,
    id,
  );
  return { exhausted: false, nextDelayMs };
}

/** `id` is the row's id. The other fields describe the cloud conversation to which the row is sent. */
interface ConversationTarget {
  readonly id: number;
  readonly serverConversationId: string;
  readonly serverWorkspaceId?: string | null;
  readonly markRecreated?: boolean;
}

/**
 * Changes the row's cloud conversation. If `serverWorkspaceId` is null, the stored workspace id stays. `markRecreated`
 * means that the conversation was created for this row.
 */
export function updateConversationTarget(store: SyncDatabase, target: ConversationTarget): void {
  const now = Date.now();
  store.current.run(
    `UPDATE outbox_entries SET server_conversation_id = ?, server_workspace_id = coalesce(?, server_workspace_id),
       recreated_at_ms = coalesce(?, recreated_at_ms), updated_at_ms = ? WHERE id = ?`,
    target.serverConversationId,
    target.serverWorkspaceId ?? null,
    target.markRecreated ? now : null,
    now,
    target.id,
  );
}

interface ReaddressRequest extends OwnerRequest {
  readonly dshcConversationId: string;
  readonly fromServerConversationId: string;
  readonly toServerConversationId: string;
  readonly serverWorkspaceId?: string | null;
  /** Moves only turns with a higher number than this. */
  readonly minTurnSeq?: number | null;
}

/**
 * Saves the id of a new cloud conversation in the row that needed it, and in the other waiting turns of the same local
 * conversation. Returns the number of those other turns.
 */
export function assignConversation(
  store: SyncDatabase,
  { row, siblings }: { readonly row: ConversationTarget; readonly siblings: ReaddressRequest },
): number {
  return store.current.transaction(() => {
    updateConversationTarget(store, { ...row, markRecreated: true });
    return readdressPendingRows(store, siblings);
  });
}

/** Moves a conversation's waiting turns to its new copy in the cloud, so that they don't create more copies. */
export function readdressPendingRows(store: SyncDatabase, request: ReaddressRequest): number {
  const database = store.current;
  const conversation = textOrEmpty(request.dshcConversationId).trim();
  const target = textOrEmpty(request.toServerConversationId).trim();
  if (conversation === '' || target === '') return 0;
  return database.run(
    `UPDATE outbox_entries SET server_conversation_id = ?, server_workspace_id = coalesce(?, server_workspace_id),
       recreated_at_ms = NULL, updated_at_ms = ?
     WHERE owner_scope_hash = ? AND kind = 'mirror_turn' AND send_status = 'pending'
       AND dshc_conversation_id = ? AND server_conversation_id = ? AND turn_seq > ?`,
    target,
    request.serverWorkspaceId ?? null,
    Date.now(),
    hashIdentity(request.ownerScope),
    conversation,
    textOrEmpty(request.fromServerConversationId).trim(),
    isWholeNumber(request.minTurnSeq) ? request.minTurnSeq : 0,
  );
}

/**
 * Deletes old rows that were delivered or skipped, and returns their number. Waiting and failed rows stay. Also deletes
 * old deletion marks and watched conversations.
 */
export function pruneExpiredRows(
  store: SyncDatabase,
  { now = Date.now() }: { readonly now?: number } = {},
): number {
  const database = store.current;
  const removed = database.run(
    `DELETE FROM outbox_entries WHERE send_status IN ('synced', 'terminal_skipped') AND updated_at_ms < ?`,
    Math.floor(now - PRUNABLE_RETENTION_MS),
  );
  for (const table of ['outbox_watch', 'outbox_deletion_marks'])
    database.run(`DELETE FROM ${table} WHERE updated_at_ms < ?`, Math.floor(now - MARKS_RETENTION_MS));
  return removed;
}
