// The tables of the outbox. Columns that end in "_enc" are encrypted with the data key. The others contain only ids,
// digests, codes, counters and times. Owners are stored as hashes.
import type { SealedDatabase } from '../sealedDatabase.ts';

/**
 * Defines the queue and its side tables, which `createSchema` hands to the database when the store
 * opens. A unique index allows one entry per owner, kind and operation id. AUTOINCREMENT doesn't
 * reuse the ids of deleted rows, so sorting by id still gives the queue order after pruning. The
 * partial index on pending rows matches the search for an earlier waiting turn in
 * `openRowIfSendable`, and stays small because finished rows drop out of it. Watched conversations
 * and deletion marks have one row per owner and local conversation, which the upserts rely on.
 */
const TABLES = `
CREATE TABLE IF NOT EXISTS outbox_entries (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  owner_scope_hash TEXT NOT NULL,
  kind TEXT NOT NULL,
  turn_id TEXT NOT NULL DEFAULT '',
  operation_id TEXT NOT NULL,
  task_id TEXT NOT NULL DEFAULT '',
  result_version INTEGER NOT NULL DEFAULT 1,
  content_digest TEXT NOT NULL DEFAULT '',
  status_kind TEXT NOT NULL DEFAULT 'completed',
  local_workspace_id TEXT NOT NULL DEFAULT '',
  server_workspace_id TEXT NOT NULL DEFAULT '',
  dshc_conversation_id TEXT NOT NULL DEFAULT '',
  server_conversation_id TEXT NOT NULL DEFAULT '',
  question_enc BLOB NOT NULL,
  answer_enc BLOB NOT NULL,
  metadata_enc BLOB,
  payload_enc BLOB,
  send_status TEXT NOT NULL DEFAULT 'pending',
  attempts INTEGER NOT NULL DEFAULT 0,
  next_retry_at_ms INTEGER NOT NULL DEFAULT 0,
  last_error_code TEXT,
  last_ack TEXT,
  assistant_message_id TEXT,
  recreated_at_ms INTEGER,
  created_at_ms INTEGER NOT NULL,
  updated_at_ms INTEGER NOT NULL,
  turn_seq INTEGER,
  failing_ms INTEGER NOT NULL DEFAULT 0
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_outbox_entries_operation
  ON outbox_entries (owner_scope_hash, kind, operation_id);
CREATE INDEX IF NOT EXISTS idx_outbox_entries_due
  ON outbox_entries (send_status, owner_scope_hash, next_retry_at_ms, id);
CREATE INDEX IF NOT EXISTS idx_outbox_entries_retention ON outbox_entries (send_status, updated_at_ms);
CREATE INDEX IF NOT EXISTS idx_outbox_entries_order
  ON outbox_entries (owner_scope_hash, dshc_conversation_id, server_conversation_id, id) WHERE send_status = 'pending';

CREATE TABLE IF NOT EXISTS outbox_watch (
  owner_scope_hash TEXT NOT NULL,
  dshc_conversation_id TEXT NOT NULL,
  server_conversation_id TEXT NOT NULL,
  server_workspace_id TEXT NOT NULL,
  local_workspace_id TEXT NOT NULL,
  last_task_id TEXT NOT NULL DEFAULT '',
  updated_at_ms INTEGER NOT NULL,
  PRIMARY KEY (owner_scope_hash, dshc_conversation_id)
);

CREATE TABLE IF NOT EXISTS outbox_stats (
  owner_scope_hash TEXT PRIMARY KEY,
  stale_rejects_total INTEGER NOT NULL DEFAULT 0,
  updated_at_ms INTEGER NOT NULL DEFAULT 0
);

CREATE TABLE IF NOT EXISTS outbox_deletion_marks (
  owner_scope_hash TEXT NOT NULL,
  dshc_conversation_id TEXT NOT NULL,
  cloud_mirror_conversation_id TEXT NOT NULL DEFAULT '',
  cloud_deleted_at_ms INTEGER,
  cloud_deleted_through_turn_seq INTEGER,
  local_deleted_at_ms INTEGER,
  updated_at_ms INTEGER NOT NULL,
  PRIMARY KEY (owner_scope_hash, dshc_conversation_id)
);
`;

export function createSchema(database: SealedDatabase): void {
  // Each statement has IF NOT EXISTS, so running them on an existing database keeps its tables and
  // rows. For the same reason, a column added to the text above isn't added by these statements to
  // a table that already exists.
  database.createMissingTables(TABLES);
}
