// The tables of the inbox. Columns that end in "_enc" are encrypted with the data key. Owners are stored as hashes.
import type { SealedDatabase } from '../sealedDatabase.ts';

/**
 * Defines one table for the progress and retry state of each conversation, and one for its
 * messages. Both primary keys begin with the owner's hash and the conversation's id, so one pair
 * of values finds a target and its messages. No foreign key links the tables: code that removes a
 * target must delete its messages itself.
 */
const TABLES = `
CREATE TABLE IF NOT EXISTS inbox_targets (
  owner_scope_hash TEXT NOT NULL,
  server_conversation_id TEXT NOT NULL,
  dshc_conversation_id TEXT NOT NULL DEFAULT '',
  server_workspace_id TEXT NOT NULL DEFAULT '',
  local_workspace_id TEXT NOT NULL DEFAULT '',
  last_sync_seq INTEGER NOT NULL DEFAULT 0,
  server_sync_seq_seen INTEGER NOT NULL DEFAULT 0,
  shared INTEGER NOT NULL DEFAULT 1,
  stopped INTEGER NOT NULL DEFAULT 0,
  attempts INTEGER NOT NULL DEFAULT 0,
  next_retry_at_ms INTEGER NOT NULL DEFAULT 0,
  last_error TEXT NOT NULL DEFAULT '',
  created_at_ms INTEGER NOT NULL,
  updated_at_ms INTEGER NOT NULL,
  PRIMARY KEY (owner_scope_hash, server_conversation_id)
);
CREATE INDEX IF NOT EXISTS idx_inbox_targets_due
  ON inbox_targets (owner_scope_hash, stopped, shared, next_retry_at_ms);

CREATE TABLE IF NOT EXISTS inbox_events (
  owner_scope_hash TEXT NOT NULL,
  server_conversation_id TEXT NOT NULL,
  message_id TEXT NOT NULL,
  sync_seq INTEGER NOT NULL,
  kind TEXT NOT NULL,
  role TEXT NOT NULL DEFAULT '',
  created_at TEXT NOT NULL DEFAULT '',
  request_id TEXT NOT NULL DEFAULT '',
  result_version INTEGER,
  content_digest TEXT NOT NULL DEFAULT '',
  content_enc BLOB,
  metadata_enc BLOB,
  citations_enc BLOB,
  updated_at_ms INTEGER NOT NULL,
  PRIMARY KEY (owner_scope_hash, server_conversation_id, message_id)
);
CREATE INDEX IF NOT EXISTS idx_inbox_events_seq ON inbox_events (owner_scope_hash, server_conversation_id, sync_seq);
`;

/**
 * The statements skip tables and indexes that exist, so stored rows survive. For the same reason,
 * editing a column in the SQL above doesn't by itself change a table that was created earlier.
 */
export function createSchema(database: SealedDatabase): void {
  database.createMissingTables(TABLES);
}
