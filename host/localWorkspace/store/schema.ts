// The tables of the workspace store. Columns whose names end in "_enc" are encrypted. Names, paths and texts of files
// and workspaces are stored only in these columns. Users appear as hashes. There is no schema version: missing tables
// and columns are added each time the database is opened.
import type { SealedDatabase } from '../sealedDatabase.ts';

/**
 * Each statement can run on a database that already has its table or index. A column that is added
 * later must allow NULL or have a default, because SQLite can't add a NOT NULL column without one
 * to an existing table: `root_birth` and `shared` show both forms. No table declares a foreign
 * key, so deleting a row of `linked_files` leaves its rows in `linked_index_tokens`; they must be
 * deleted separately. The unique index on the tokens begins with `token`, so a search can go from
 * the hash of a word straight to its files. It also allows only one weight for each token, file
 * and field.
 */
const TABLES = `
CREATE TABLE IF NOT EXISTS linked_workspaces (
  id TEXT PRIMARY KEY,
  owner_scope_hash TEXT NOT NULL,
  name_enc BLOB NOT NULL,
  root_enc BLOB NOT NULL,
  display_enc BLOB NOT NULL,
  root_identity TEXT NOT NULL,
  status TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  conversation_workspace_id TEXT,
  type TEXT NOT NULL DEFAULT 'user-local',
  source TEXT NOT NULL DEFAULT 'user',
  is_default INTEGER NOT NULL DEFAULT 0,
  shared INTEGER NOT NULL DEFAULT 0,
  root_birth TEXT
);
CREATE INDEX IF NOT EXISTS idx_linked_workspaces_owner ON linked_workspaces (owner_scope_hash, updated_at);

CREATE TABLE IF NOT EXISTS linked_files (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  relative_path_enc BLOB NOT NULL,
  name_enc BLOB NOT NULL,
  summary_enc BLOB NOT NULL,
  content_hash TEXT NOT NULL,
  version TEXT NOT NULL,
  size INTEGER NOT NULL,
  mtime_ns TEXT NOT NULL,
  summary_provider TEXT NOT NULL,
  area TEXT NOT NULL DEFAULT 'my_file',
  updated_at TEXT NOT NULL,
  session_id TEXT
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_linked_files_identity
  ON linked_files (workspace_id, content_hash, relative_path_enc);
CREATE INDEX IF NOT EXISTS idx_linked_files_workspace ON linked_files (workspace_id, updated_at);
CREATE INDEX IF NOT EXISTS idx_linked_files_session ON linked_files (session_id, updated_at);

CREATE TABLE IF NOT EXISTS linked_index_tokens (
  token TEXT NOT NULL,
  file_id TEXT NOT NULL,
  field_type TEXT NOT NULL,
  weight INTEGER NOT NULL
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_linked_index_token_file
  ON linked_index_tokens (token, file_id, field_type);
-- Without it, forgetting one file reads the tokens of all files.
CREATE INDEX IF NOT EXISTS idx_linked_index_tokens_file ON linked_index_tokens (file_id);

CREATE TABLE IF NOT EXISTS conversation_cache (
  owner_scope_hash TEXT NOT NULL,
  conversation_workspace_id TEXT NOT NULL,
  cache_kind TEXT NOT NULL,
  cache_key TEXT NOT NULL,
  payload_enc BLOB NOT NULL,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (owner_scope_hash, conversation_workspace_id, cache_kind, cache_key)
);
CREATE INDEX IF NOT EXISTS idx_conversation_cache_owner_kind
  ON conversation_cache (owner_scope_hash, cache_kind, updated_at);

CREATE TABLE IF NOT EXISTS document_backups (
  id TEXT PRIMARY KEY,
  owner_scope_hash TEXT NOT NULL,
  workspace_id TEXT NOT NULL,
  file_id TEXT NOT NULL,
  name_enc BLOB NOT NULL,
  relative_path_enc BLOB NOT NULL,
  version TEXT NOT NULL,
  area TEXT NOT NULL,
  size INTEGER NOT NULL,
  created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_document_backups_scope
  ON document_backups (owner_scope_hash, workspace_id, file_id, created_at);
CREATE INDEX IF NOT EXISTS idx_document_backups_created ON document_backups (created_at);

CREATE TABLE IF NOT EXISTS audit_events (
  id TEXT PRIMARY KEY,
  owner_scope_hash TEXT NOT NULL,
  operation TEXT NOT NULL,
  workspace_id TEXT NOT NULL,
  file_id_digest TEXT,
  result TEXT NOT NULL,
  error_code TEXT,
  version_digest TEXT,
  duration_ms INTEGER NOT NULL,
  created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_audit_events_created ON audit_events (created_at);

CREATE TABLE IF NOT EXISTS workspace_runtime_state (
  scope_key TEXT PRIMARY KEY,
  active_workspace_id TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS artifact_candidate_records (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  candidate_id TEXT NOT NULL,
  owner_scope_hash TEXT NOT NULL,
  session_id TEXT NOT NULL,
  turn_id TEXT NOT NULL,
  presented_event_seq INTEGER NOT NULL,
  presented_file_index INTEGER NOT NULL,
  source_instance_id TEXT NOT NULL,
  status TEXT NOT NULL,
  artifact_id TEXT,
  file_id TEXT,
  workspace_id TEXT,
  display_name_enc BLOB,
  relative_path_enc BLOB,
  sandbox_path_enc BLOB,
  content_hash TEXT,
  media_type TEXT,
  size_bytes INTEGER,
  content_version TEXT,
  operation TEXT,
  error_code TEXT,
  sandbox_cleaned_at TEXT,
  presented_at TEXT NOT NULL,
  created_at TEXT NOT NULL,
  decided_at TEXT
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_artifact_candidates_idem ON artifact_candidate_records
  (owner_scope_hash, session_id, turn_id, presented_event_seq, presented_file_index);
CREATE INDEX IF NOT EXISTS idx_artifact_candidates_session
  ON artifact_candidate_records (owner_scope_hash, session_id, status, created_at);
CREATE INDEX IF NOT EXISTS idx_artifact_candidates_status
  ON artifact_candidate_records (owner_scope_hash, status, decided_at);

CREATE TABLE IF NOT EXISTS workspace_approval_grants (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  owner_scope_hash TEXT NOT NULL,
  workspace_id TEXT NOT NULL,
  capability_key TEXT NOT NULL,
  tool_name TEXT NOT NULL,
  content_class TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_workspace_approval_grants_key
  ON workspace_approval_grants (owner_scope_hash, workspace_id, capability_key);
CREATE INDEX IF NOT EXISTS idx_workspace_approval_grants_workspace
  ON workspace_approval_grants (owner_scope_hash, workspace_id, updated_at);
`;

// Allows only one default workspace for each user. Databases of an early version may contain several: the oldest one
// stays the default.
const ENFORCE_ONE_DEFAULT = `
UPDATE linked_workspaces SET is_default = 0
WHERE is_default = 1 AND EXISTS (
  SELECT 1 FROM linked_workspaces AS older
  WHERE older.owner_scope_hash = linked_workspaces.owner_scope_hash AND older.is_default = 1
    AND (older.created_at, older.id) < (linked_workspaces.created_at, linked_workspaces.id)
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_linked_workspaces_default
  ON linked_workspaces (owner_scope_hash) WHERE is_default = 1;
`;

/**
 * Brings a new or older database to the current tables in two steps. Their order matters: the
 * second step reads and indexes `is_default`, so the table and this column must exist before it.
 * Both steps can run at each opening, because existing tables and indexes are kept, and the update
 * matches no rows once each owner has at most one default workspace.
 */
export function createSchema(database: SealedDatabase): void {
  // In a database from before `is_default`, the existing workspaces get the value 0, so none of
  // them becomes a default here. Indexes depend on added columns too: `idx_linked_files_session`
  // can only be created once `linked_files` has `session_id`, which stays NULL in the rows from
  // before.
  database.createMissingTables(TABLES);
  // The update must come before the unique index, which can't be created while an owner has two
  // defaults. Row values are compared by `created_at` first and by `id` if the times are equal. Of
  // the defaults (T1, b), (T1, a) and (T2, c), only (T1, a) has no smaller one, so it keeps 1 and
  // the others get 0. The order of the updates doesn't matter, since that row always remains for
  // the others to find. The index covers only rows with `is_default = 1`, so an owner may have
  // many other workspaces, but a new default needs the old one cleared first.
  database.exec(ENFORCE_ONE_DEFAULT);
}
