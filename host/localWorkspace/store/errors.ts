// Error codes of the workspace store. The message of an error from `storeError` is one of these codes, so that callers
// can recognise it.
import { errorText } from '../../common/errorText.ts';

/** Errors that users may run into. The page has a message for each. */
export type UserErrorCode =
  | 'SYMLINK_BLOCKED'
  | 'FILE_NOT_FOUND'
  | 'WORKSPACE_UNAVAILABLE'
  | 'FILE_EXISTS'
  | 'FILE_TOO_LARGE'
  | 'FORMAT_UNSUPPORTED'
  | 'FILE_NAME_INVALID'
  | 'SYSTEM_OPEN_FAILED'
  | 'VERSION_CONFLICT'
  | 'WORKSPACE_NOT_ACTIVE_CANDIDATE'
  | 'BACKUP_FAILED'
  | 'BACKUP_NOT_FOUND'
  | 'BACKUP_CORRUPT'
  | 'CONVERSATION_CACHE_TOO_LARGE';

export type LocalWorkspaceErrorCode =
  | UserErrorCode
  // Paths and workspaces
  | 'PATH_OUTSIDE_WORKSPACE'
  | 'WORKSPACE_NOT_FOUND'
  | 'BINARY_CONTENT_INVALID'
  | 'FILE_NAME_CONFLICT'
  // Files
  | 'FILE_AREA_INVALID'
  | 'FILE_NOT_INDEXED'
  | 'NOT_A_DIRECTORY'
  | 'ATTACHMENT_SESSION_ID_INVALID'
  // The list of workspaces
  | 'WORKSPACE_TYPE_INVALID'
  | 'WORKSPACE_SOURCE_INVALID'
  | 'WORKSPACE_ROOT_MISMATCH'
  | 'WORKSPACE_NAME_INVALID'
  | 'WORKSPACE_SHARED_INVALID'
  | 'DEFAULT_WORKSPACE_UNDELETABLE'
  // Backups, conversation cache and grants
  | 'RESTORE_CONFLICT_UNRESOLVED'
  | 'CONVERSATION_CACHE_KIND_INVALID'
  | 'GRANT_CAPABILITY_KEY_INVALID'
  | 'GRANT_TOOL_NAME_INVALID'
  | 'GRANT_CONTENT_CLASS_INVALID'
  // Artifact candidates
  | 'PRESENTED_SEQ_INVALID'
  | 'PRESENTED_INDEX_INVALID'
  | 'CANDIDATE_BINDING_INVALID'
  | 'CANDIDATE_REGISTER_FAILED'
  | 'CANDIDATE_NOT_FOUND'
  | 'CANDIDATE_TERMINAL'
  | 'CANDIDATE_STATE_CHANGED'
  | 'CANDIDATE_STATUS_INVALID'
  | 'OPERATION_INVALID'
  | 'OVERWRITE_TARGET_INVALID'
  | 'OVERWRITE_TARGET_MISMATCH'
  | 'CONTENT_HASH_INVALID';

export function storeError(code: LocalWorkspaceErrorCode): Error {
  return new Error(code);
}

export function isStoreError(error: unknown, code: LocalWorkspaceErrorCode): boolean {
  return errorText(error) === code;
}

const ERROR_CODE_PATTERN = /^[A-Z][A-Z0-9_]{2,40}$/;

/**
 * Returns the error's message if it looks like a code. Otherwise returns `fallback`, because the message may contain a
 * file path.
 */
export function sanitizeErrorCode(error: unknown, fallback = 'INTERNAL_ERROR'): string {
  const message = error instanceof Error ? error.message : '';
  return ERROR_CODE_PATTERN.test(message) ? message : fallback;
}
