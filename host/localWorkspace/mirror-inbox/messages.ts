// The cached messages of cloud conversations. A batch of changes is saved in one transaction, together with the
// position up to which the conversation has been read.
import { isRecord, isWholeNumber, parseJson } from '#shared/simpleValues.ts';
import type { InboxEvent } from '#shared/workspaceCopies.ts';
import type { SyncDatabase } from '../cloudSync/syncDatabase.ts';
import { hashIdentity } from '../local-agent-crypto.ts';
import type { SealedDatabase } from '../sealedDatabase.ts';
import type { OwnerRequest } from '../store/records.ts';
import {
  isBoundedId,
  type NormalizedEvent,
  normalizeIncrementEvent,
  toSafeNumber,
} from './incrementEvent.ts';
import { type ConversationRequest, targetKey } from './targets.ts';

/**
 * Stores downloaded changes as encrypted rows in `inbox_events` and reads them back as plain
 * events. The progress of each conversation is in `inbox_targets`, so whatever adds or clears
 * messages here updates that table in the same transaction. `targetKey` supplies the two values
 * for this condition, in this order.
 */
const WHERE_CONVERSATION = 'WHERE owner_scope_hash = ? AND server_conversation_id = ?';

/**
 * A single invalid event rejects the whole batch before anything is written, so the position can't
 * move past a change that wasn't stored. Absorbing the same page twice leaves the same messages,
 * because rows are replaced by message id and the stored positions only grow.
 */
export function absorbBatch(
  store: SyncDatabase,
  request: ConversationRequest & {
    readonly events: readonly unknown[];
    readonly serverSyncSeq?: unknown;
    readonly hasMore?: boolean;
  },
): { absorbed: number; cursor: number | null } {
  const database = store.current;
  const key = targetKey(request);
  if (!isBoundedId(key[1])) throw new Error('INBOX_CONVERSATION_INVALID');
  if (!Array.isArray(request.events)) throw new Error('INBOX_EVENTS_INVALID');
  const events = request.events.map((raw) => {
    const event = normalizeIncrementEvent(raw);
    if (!event) throw new Error('INBOX_EVENT_INVALID');
    return event;
  });
  // Events needn't be sorted: 7, 9, 8 gives 9. An empty batch gives null, which keeps "no events"
  // apart from position 0.
  const highestSequence = events.reduce<number | null>(
    (highest, { syncSeq }) => Math.max(highest ?? 0, syncSeq),
    null,
  );
  // `toSafeNumber` turns null into 0. Without this check, a null position would count as the valid
  // position 0, and a last page with events up to 9 would return cursor 0 instead of 9.
  const givenSequence = request.serverSyncSeq === null ? null : toSafeNumber(request.serverSyncSeq);
  // With events up to 40 and a server position of 45, the cursor below is 40 while more pages
  // follow, and 45 after the last page. Taking 45 too early would skip changes 41 to 45.
  const serverSequence = isWholeNumber(givenSequence, 0) ? givenSequence : null;
  // After the last page, continue from the server's position, which can be higher than the position of the last event.
  const cursor = request.hasMore ? highestSequence : (serverSequence ?? highestSequence);
  const now = Date.now();
  // Rows and position belong together: a position saved without its rows would make the next
  // download skip them.
  database.transaction(() => {
    // Events are applied in the given order, so if a batch changes a message twice, the later
    // entry decides.
    for (const event of events) applyEvent(database, key, event, now);
    // The conditions after WHERE avoid needless writes: a sweep may check thousands of conversations without news.
    database.run(
      `UPDATE inbox_targets SET last_sync_seq = max(last_sync_seq, ?1), server_sync_seq_seen = max(server_sync_seq_seen, ?2),
         attempts = 0, next_retry_at_ms = 0, last_error = '', stopped = 0, updated_at_ms = ?3
       WHERE owner_scope_hash = ?4 AND server_conversation_id = ?5 AND (?6 > 0 OR last_sync_seq < ?1
         OR server_sync_seq_seen < ?2 OR attempts <> 0 OR next_retry_at_ms <> 0 OR last_error <> '' OR stopped <> 0)`,
      cursor ?? 0,
      serverSequence ?? 0,
      now,
      ...key,
      events.length,
    );
  });
  // This cursor describes only the given batch. It can be lower than the stored `last_sync_seq`,
  // which keeps its larger value.
  return { absorbed: events.length, cursor };
}

/**
 * Must run inside the transaction of `absorbBatch`, which also saves the position.
 */
function applyEvent(
  database: SealedDatabase,
  key: [string, string],
  event: NormalizedEvent,
  now: number,
): void {
  // A tombstone leaves no row behind, so `inbox_events` holds only upserts. Deleting a message
  // that isn't cached changes nothing.
  if (event.kind === 'tombstone') {
    database.run(
      `DELETE FROM inbox_events ${WHERE_CONVERSATION} AND message_id = ?`,
      ...key,
      event.messageId,
    );
    return;
  }
  // Replaces the whole row with the same owner, conversation and message id. A changed message
  // takes its new `sync_seq`, and so moves to a later place in `listEvents`.
  database.run(
    `INSERT OR REPLACE INTO inbox_events (owner_scope_hash, server_conversation_id, message_id, sync_seq, kind, role,
       created_at, request_id, result_version, content_digest, content_enc, metadata_enc, citations_enc, updated_at_ms)
     VALUES (?, ?, ?, ?, 'upsert', ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    ...key,
    event.messageId,
    event.syncSeq,
    event.role,
    event.createdAt,
    event.requestId,
    event.resultVersion,
    event.contentDigest,
    database.seal(event.content),
    database.seal(event.metadataJson),
    event.citationsJson === null ? null : database.seal(event.citationsJson),
    now,
  );
}

/** Deletes the conversation's cached messages and returns their number. The next download starts from the beginning. */
export function resetConversation(store: SyncDatabase, request: ConversationRequest): number {
  // An empty id returns 0 without touching the database.
  const key = targetKey(request);
  return key[1] === '' ? 0 : clearMessages(store.current, WHERE_CONVERSATION, key);
}

/** Deletes all cached messages of the user and returns their number. The next download starts from the beginning. */
export function clearAllConversations(store: SyncDatabase, { ownerScope }: OwnerRequest): number {
  return clearMessages(store.current, 'WHERE owner_scope_hash = ?', [hashIdentity(ownerScope)]);
}

/**
 * `where` becomes part of the SQL text, so it must be a fixed string with as many placeholders as
 * `key` has values. It is used on both tables and may name only columns that both have.
 */
function clearMessages(database: SealedDatabase, where: string, key: readonly string[]): number {
  return database.transaction(() => {
    const removed = database.run(`DELETE FROM inbox_events ${where}`, ...key);
    // The time is bound first because its placeholder comes before those in `where`. If the
    // positions weren't set to 0, the next download would continue after the deleted messages and
    // they would stay missing.
    database.run(
      `UPDATE inbox_targets SET last_sync_seq = 0, server_sync_seq_seen = 0, updated_at_ms = ? ${where}`,
      Date.now(),
      ...key,
    );
    // Counts deleted messages only, not the targets that were updated.
    return removed;
  });
}

interface StoredEvent {
  readonly message_id: string;
  readonly sync_seq: number;
  readonly role: string;
  readonly created_at: string;
  readonly request_id: string;
  readonly result_version: number | null;
  readonly content_digest: string;
  readonly content_enc: Uint8Array | null;
  readonly metadata_enc: Uint8Array | null;
  readonly citations_enc: Uint8Array | null;
  readonly updated_at_ms: number;
}

/** Returns the messages in the order of their last change. A field that can't be decrypted is returned empty. */
export function listEvents(store: SyncDatabase, request: ConversationRequest): InboxEvent[] {
  const database = store.current;
  // `message_id` decides between rows with equal `sync_seq`, so the order is the same on every
  // read.
  const rows = database.all<StoredEvent>(
    `SELECT * FROM inbox_events ${WHERE_CONVERSATION} ORDER BY sync_seq, message_id`,
    ...targetKey(request),
  );
  return rows.map((row) => {
    // If decrypting fails, or the JSON isn't an object, the event gets `{}` as its metadata. The
    // rest of the message stays readable.
    const metadata = parseJson(unsealOrEmpty(row.metadata_enc, database));
    return {
      kind: 'upsert',
      syncSeq: row.sync_seq,
      messageId: row.message_id,
      role: row.role,
      createdAt: row.created_at,
      requestId: row.request_id,
      resultVersion: row.result_version,
      contentDigest: row.content_digest,
      content: unsealOrEmpty(row.content_enc, database),
      citations: parseJson(unsealOrEmpty(row.citations_enc, database)) ?? null,
      metadata: isRecord(metadata) ? metadata : {},
      updatedAtMs: row.updated_at_ms,
    };
  });
}

/**
 * A missing value and one that can't be decrypted both become an empty string. Catching the error
 * here keeps one damaged field from making the whole conversation fail to load.
 */
function unsealOrEmpty(sealed: Uint8Array | null, database: SealedDatabase): string {
  if (sealed === null) return '';
  try {
    return database.unseal(sealed);
  } catch {
    return '';
  }
}
