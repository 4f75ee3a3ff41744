-- The tables of the local stores that users have had since December 2026. Don't change them: earlierStores.test.ts checks
-- that the current program can still open such stores.
-- mirror-inbox.sqlite
CREATE TABLE inbox_targets (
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
CREATE TABLE inbox_events (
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
CREATE INDEX idx_inbox_targets_due
  ON inbox_targets (owner_scope_hash, stopped, shared, next_retry_at_ms);
CREATE INDEX idx_inbox_events_seq ON inbox_events (owner_scope_hash, server_conversation_id, sync_seq);
-- mirror-outbox.sqlite
CREATE TABLE outbox_entries (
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
CREATE TABLE outbox_watch (
  owner_scope_hash TEXT NOT NULL,
  dshc_conversation_id TEXT NOT NULL,
  server_conversation_id TEXT NOT NULL,
  server_workspace_id TEXT NOT NULL,
  local_workspace_id TEXT NOT NULL,
  last_task_id TEXT NOT NULL DEFAULT '',
  updated_at_ms INTEGER NOT NULL,
  PRIMARY KEY (owner_scope_hash, dshc_conversation_id)
);
CREATE TABLE outbox_stats (
  owner_scope_hash TEXT PRIMARY KEY,
  stale_rejects_total INTEGER NOT NULL DEFAULT 0,
  updated_at_ms INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE outbox_deletion_marks (
  owner_scope_hash TEXT NOT NULL,
  dshc_conversation_id TEXT NOT NULL,
  cloud_mirror_conversation_id TEXT NOT NULL DEFAULT '',
  cloud_deleted_at_ms INTEGER,
  cloud_deleted_through_turn_seq INTEGER,
  local_deleted_at_ms INTEGER,
  updated_at_ms INTEGER NOT NULL,
  PRIMARY KEY (owner_scope_hash, dshc_conversation_id)
);
CREATE UNIQUE INDEX idx_outbox_entries_operation
  ON outbox_entries (owner_scope_hash, kind, operation_id);
CREATE INDEX idx_outbox_entries_due
  ON outbox_entries (send_status, owner_scope_hash, next_retry_at_ms, id);
CREATE INDEX idx_outbox_entries_retention ON outbox_entries (send_status, updated_at_ms);
CREATE INDEX idx_outbox_entries_order
  ON outbox_entries (owner_scope_hash, dshc_conversation_id, server_conversation_id, id) WHERE send_status = 'pending';
-- state.sqlite
CREATE TABLE linked_workspaces (
  id TEXT PRIMARY KEY,
  owner_scope_hash TEXT NOT NULL,
  name_enc BLOB NOT NULL,
  root_enc BLOB NOT NULL,
  display_enc BLOB NOT NULL,
  root_identity TEXT NOT NULL,
  status TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  conversation_workspace_id TEXT
, type TEXT NOT NULL DEFAULT 'user-local', source TEXT NOT NULL DEFAULT 'user', is_default INTEGER NOT NULL DEFAULT 0, shared INTEGER NOT NULL DEFAULT 0, root_birth TEXT);
CREATE TABLE linked_files (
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
  updated_at TEXT NOT NULL
, session_id TEXT);
CREATE TABLE linked_index_tokens (
  token TEXT NOT NULL,
  file_id TEXT NOT NULL,
  field_type TEXT NOT NULL,
  weight INTEGER NOT NULL
);
CREATE TABLE conversation_cache (
  owner_scope_hash TEXT NOT NULL,
  conversation_workspace_id TEXT NOT NULL,
  cache_kind TEXT NOT NULL,
  cache_key TEXT NOT NULL,
  payload_enc BLOB NOT NULL,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (owner_scope_hash, conversation_workspace_id, cache_kind, cache_key)
);
CREATE TABLE document_backups (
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
CREATE TABLE audit_events (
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
CREATE TABLE workspace_runtime_state (
  scope_key TEXT PRIMARY KEY,
  active_workspace_id TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE TABLE artifact_candidate_records (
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
CREATE TABLE workspace_approval_grants (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  owner_scope_hash TEXT NOT NULL,
  workspace_id TEXT NOT NULL,
  capability_key TEXT NOT NULL,
  tool_name TEXT NOT NULL,
  content_class TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX idx_linked_workspaces_owner ON linked_workspaces (owner_scope_hash, updated_at);
CREATE UNIQUE INDEX idx_linked_files_identity
  ON linked_files (workspace_id, content_hash, relative_path_enc);
CREATE INDEX idx_linked_files_workspace ON linked_files (workspace_id, updated_at);
CREATE UNIQUE INDEX idx_linked_index_token_file
  ON linked_index_tokens (token, file_id, field_type);
CREATE INDEX idx_linked_index_tokens_file ON linked_index_tokens (file_id);
CREATE INDEX idx_conversation_cache_owner_kind
  ON conversation_cache (owner_scope_hash, cache_kind, updated_at);
CREATE INDEX idx_document_backups_scope
  ON document_backups (owner_scope_hash, workspace_id, file_id, created_at);
CREATE INDEX idx_document_backups_created ON document_backups (created_at);
CREATE INDEX idx_audit_events_created ON audit_events (created_at);
CREATE UNIQUE INDEX idx_artifact_candidates_idem ON artifact_candidate_records
  (owner_scope_hash, session_id, turn_id, presented_event_seq, presented_file_index);
CREATE INDEX idx_artifact_candidates_session
  ON artifact_candidate_records (owner_scope_hash, session_id, status, created_at);
CREATE INDEX idx_artifact_candidates_status
  ON artifact_candidate_records (owner_scope_hash, status, decided_at);
CREATE UNIQUE INDEX idx_workspace_approval_grants_key
  ON workspace_approval_grants (owner_scope_hash, workspace_id, capability_key);
CREATE INDEX idx_workspace_approval_grants_workspace
  ON workspace_approval_grants (owner_scope_hash, workspace_id, updated_at);
CREATE UNIQUE INDEX idx_linked_workspaces_default
      ON linked_workspaces (owner_scope_hash) WHERE is_default = 1;
CREATE INDEX idx_linked_files_session ON linked_files (session_id, updated_at);
-- workspace-file-mirror.sqlite
CREATE TABLE workspace_file_mirror_map (
  owner_scope_hash TEXT NOT NULL,
  local_workspace_id TEXT NOT NULL,
  local_file_id TEXT NOT NULL,
  conversation_workspace_id TEXT NOT NULL DEFAULT '',
  workspace_file_id TEXT NOT NULL,
  area TEXT NOT NULL DEFAULT 'my_file',
  file_name_enc BLOB,
  file_name_hmac TEXT NOT NULL DEFAULT '',
  synced_digest TEXT NOT NULL DEFAULT '',
  synced_content_version INTEGER,
  created_at_ms INTEGER NOT NULL,
  updated_at_ms INTEGER NOT NULL,
  PRIMARY KEY (owner_scope_hash, local_workspace_id, local_file_id)
);
CREATE TABLE workspace_file_cloud_deleted (
  owner_scope_hash TEXT NOT NULL,
  local_workspace_id TEXT NOT NULL,
  local_file_id TEXT NOT NULL,
  conversation_workspace_id TEXT NOT NULL DEFAULT '',
  cloud_workspace_file_id TEXT NOT NULL DEFAULT '',
  area TEXT NOT NULL DEFAULT 'my_file',
  file_name_enc BLOB,
  file_name_hmac TEXT NOT NULL DEFAULT '',
  last_synced_digest TEXT NOT NULL DEFAULT '',
  cloud_deleted_at_ms INTEGER NOT NULL,
  created_at_ms INTEGER NOT NULL,
  updated_at_ms INTEGER NOT NULL,
  PRIMARY KEY (owner_scope_hash, local_workspace_id, local_file_id)
);
CREATE INDEX idx_wfm_map_server
  ON workspace_file_mirror_map (owner_scope_hash, conversation_workspace_id, workspace_file_id);
CREATE INDEX idx_wfm_map_name
  ON workspace_file_mirror_map (owner_scope_hash, local_workspace_id, area, file_name_hmac);
CREATE INDEX idx_wfm_deleted_name
  ON workspace_file_cloud_deleted (owner_scope_hash, local_workspace_id, area, file_name_hmac);
