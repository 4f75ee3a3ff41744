// Records of the user's workspaces, their files, and earlier versions of the files. The workspace store creates these
// records, and the page shows them.

/** A workspace accepts no larger files. The limit for text files is lower. */
export const MAX_CASE_FILE_BYTES = 100 * 1024 * 1024;

export const WORKSPACE_TYPES = ['user-local', 'managed-local'] as const;
export const WORKSPACE_SOURCES = ['user', 'system', 'legacy'] as const;
export type WorkspaceType = (typeof WORKSPACE_TYPES)[number];
export type WorkspaceSource = (typeof WORKSPACE_SOURCES)[number];
export type WorkspaceStatus = 'available' | 'degraded';

/** What the page gets to know about a workspace of the signed-in user. */
export interface PublicWorkspace {
  readonly id: string;
  readonly name: string;
  readonly workspace_mode: 'local_files';
  readonly origin: 'local';
  readonly sync_policy: 'never';
  /** The cloud workspace that belongs to this workspace, if there is one. */
  readonly conversation_workspace_id?: string;
  /** The base name that the folder had when the workspace was created. */
  readonly directory_display: string;
  readonly status: WorkspaceStatus;
  readonly type: WorkspaceType;
  readonly source: WorkspaceSource;
  /** True for the workspace that the application has created for the user. */
  readonly is_default: boolean;
  /** True if the workspace is copied to the user's cloud account. */
  readonly shared: boolean;
  readonly created_at: string;
  readonly updated_at: string;
}

export interface WorkspaceCreation {
  readonly workspace: PublicWorkspace;
  /** True if the user already had this workspace. */
  readonly restored: boolean;
}

/** Which workspace is active for the signed-in user. */
export interface BootstrapState {
  /** "pending" until the host has chosen the active workspace for the first time. */
  readonly state: 'pending' | 'unavailable' | 'ready';
  readonly ownerScope: string;
  readonly activeWorkspaceId: string | null;
  readonly activeWorkspaceIsDefault: boolean;
  /**
   * Contains the id of the default workspace if it should become active, but its folder is missing although it had
   * files.
   */
  readonly degradedWorkspaceIds: readonly string[];
}

export interface WorkspaceDetails extends Pick<PublicWorkspace, 'name' | 'type' | 'source' | 'status'> {
  readonly workspaceId: string;
  readonly isDefault: boolean;
  readonly directoryAvailable: boolean;
  /** The recorded path of the folder, even if the folder is no longer there. */
  readonly rootPath: string;
}

export interface WorkspaceScanSummary {
  readonly success: true;
  readonly scanned: number;
  /** How many files are new or have changed. */
  readonly parsed: number;
  readonly unchanged: number;
}

export const SESSION_ATTACHMENT_AREA = 'session_attachment';
/**
 * The areas of a workspace that a caller may choose: `my_file` is for the user's own files, `output_file` for files
 * from the application and the agent.
 */
export const USER_FILE_AREAS = ['my_file', 'output_file'] as const;
export type UserFileArea = (typeof USER_FILE_AREAS)[number];
export type FileArea = UserFileArea | typeof SESSION_ATTACHMENT_AREA;

export type PreviewKind =
  'markdown' | 'plaintext' | 'html' | 'sheet' | 'docx' | 'pdf' | 'pptx' | 'image' | 'unsupported';

/** Says what can be done with a file. The answer depends only on the file's name. */
export interface FileCapability {
  /** The extension without its dot. Empty if the name has no extension. */
  readonly file_ext: string;
  readonly mime_type: string;
  readonly preview_kind: PreviewKind;
  readonly can_preview: boolean;
  readonly can_read_text: boolean;
  readonly can_read_binary: boolean;
  readonly can_edit_directly: boolean;
  readonly can_open_system: boolean;
  readonly can_export: boolean;
  readonly readonly: boolean;
  readonly reason: '' | 'FORMAT_UNSUPPORTED';
}

/** A file, as returned by the operations that write it. */
export interface WrittenFile {
  readonly id: string;
  readonly workspace_id: string;
  readonly relative_path: string;
  readonly name: string;
  readonly content_hash: string;
  readonly version: string;
  /** In bytes. */
  readonly size: number;
  readonly area: FileArea;
  /** Set only if the file is an attachment of a chat session. */
  readonly session_id?: string;
  readonly capability: FileCapability;
}

/** What the page gets to know about a file of a workspace. */
export interface PublicFile extends WrittenFile {
  readonly summary: string;
  readonly summary_provider: 'rule' | 'metadata';
  readonly updated_at: string;
}

export interface WorkspaceTreeEntry {
  readonly name: string;
  readonly path: string;
  readonly is_directory: boolean;
  readonly size: number;
  readonly mtime_ms: number;
}

interface SuccessResult {
  readonly success: true;
  readonly code: 'OK';
}

interface WorkspaceSuccessResult extends SuccessResult {
  readonly workspace_id: string;
}

/** The content of one folder. Subfolders come before files. */
export interface WorkspaceTreeLevel extends WorkspaceSuccessResult {
  readonly relative_path: string;
  readonly entries: WorkspaceTreeEntry[];
  /** True if the folder contains more entries than are listed. */
  readonly truncated: boolean;
}

export interface DocumentTextPage extends WorkspaceSuccessResult {
  readonly relative_path: string;
  readonly content: string;
  readonly offset: number;
  readonly has_more: boolean;
  readonly version: string;
  readonly capability: FileCapability;
}

export interface DocumentBinaryContent extends WorkspaceSuccessResult {
  readonly relative_path: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly mime_type: string;
  readonly version: string;
  readonly capability: FileCapability;
}

export interface FileBytesContent extends WorkspaceSuccessResult {
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly mime_type: string;
  readonly size: number;
  /** Pass this version when you change the file: the request fails if somebody else has changed the file since. */
  readonly version: string;
}

export interface WrittenDocument extends WorkspaceSuccessResult {
  readonly relative_path: string;
  readonly version: string;
}

export interface CreatedDocument extends WrittenDocument {
  readonly file_id: string;
  readonly changes: { readonly created: true };
}

export interface UpdatedDocument extends WrittenDocument {
  readonly changes: { readonly updated: true };
}

/** An earlier version of a file, stored when the file was replaced or deleted. */
export interface PublicBackup {
  readonly id: string;
  readonly workspace_id: string;
  readonly file_id: string;
  readonly name: string;
  readonly version: string;
  readonly area: FileArea;
  readonly size: number;
  /** When the file was replaced or deleted. */
  readonly created_at: string;
}

export interface BackupWithPath extends PublicBackup {
  /** Where the file was when it was replaced or deleted. */
  readonly relative_path: string;
}

export interface BackupCleanup extends SuccessResult {
  readonly removed: number;
}
