// Types of the page's requests about its workspaces, and of the host's answers. Also types of the messages that the
// host sends without a request.
import type { WorkspaceMethod, WorkspacePush } from './workspaceChannels.ts';
import type {
  ClaimedTask,
  CloudDeletedRecord,
  ConversationCopyIds,
  DeletionMark,
  DeviceStatus,
  FileMirrorMapping,
  FinishedTurn,
  InboxEvent,
  InboxStatus,
  OutboxStatus,
  SyncLoopState,
  TaskReceipt,
  TerminalOutboxRow,
  TurnDigest,
  WatchedConversation,
} from './workspaceCopies.ts';
import type {
  BackupCleanup,
  BackupWithPath,
  BootstrapState,
  CreatedDocument,
  DocumentBinaryContent,
  DocumentTextPage,
  FileBytesContent,
  PublicFile,
  PublicWorkspace,
  UpdatedDocument,
  UserFileArea,
  WorkspaceCreation,
  WorkspaceDetails,
  WorkspaceScanSummary,
  WorkspaceTreeLevel,
  WrittenFile,
} from './workspaceRecords.ts';

interface WorkspaceRequests {
  isAvailable: { input: NoFields; answer: boolean };
  /** Signs the user in with his backend token. An empty token signs him out. */
  setIdentityToken: { input: { readonly token: string }; answer: true };

  listWorkspaces: { input: NoFields; answer: PublicWorkspace[] };
  /** The user chooses the folder in a dialog. The answer is null if he cancels the dialog. */
  chooseAndCreateWorkspace: { input: { readonly name?: string }; answer: WorkspaceCreation | null };
  pickWorkspaceFolder: { input: NoFields; answer: { readonly path: string | null } };
  createWorkspaceAt: {
    input: { readonly name?: string; readonly rootPath: string };
    answer: WorkspaceCreation;
  };
  setConversationWorkspaceId: {
    input: WithWorkspaceId & { readonly conversationWorkspaceId: string };
    answer: PublicWorkspace;
  };
  renameWorkspace: { input: WithWorkspaceId & { readonly name: string }; answer: null };
  deleteWorkspace: { input: WithWorkspaceId; answer: null };
  setWorkspaceShared: { input: WithWorkspaceId & { readonly shared: boolean }; answer: PublicWorkspace };
  getBootstrapState: {
    input: NoFields;
    answer: BootstrapState & { readonly initFailed: boolean; readonly initErrorMessage: string };
  };
  getManagementDetails: { input: WithWorkspaceId; answer: WorkspaceDetails };
  setActiveWorkspace: { input: WithWorkspaceId; answer: true };
  /** Links the workspace to its folder again. Without `rootPath`, the folder is created at its old path if missing. */
  reinitializeWorkspaceDirectory: {
    input: WithWorkspaceId & { readonly rootPath?: string };
    answer: PublicWorkspace;
  };

  listFiles: {
    input: WithWorkspaceId & { readonly area?: UserFileArea; readonly limit?: number };
    answer: PublicFile[];
  };
  scan: { input: WithWorkspaceId & { readonly limit?: number }; answer: WorkspaceScanSummary };
  treeList: { input: WithFolderPath; answer: WorkspaceTreeLevel };
  treeWatch: { input: WithFolderPath; answer: { readonly success: true; readonly watched: true } };
  treeUnwatch: { input: WithFolderPath; answer: { readonly success: true; readonly watched: false } };

  /** Without `sourcePaths`, the user chooses the files in a dialog. */
  importFiles: {
    input: WithWorkspaceId & { readonly sourcePaths?: readonly string[]; readonly area?: UserFileArea };
    answer: WrittenFile[];
  };
  /** The answer is null if a file with this name exists and the user cancels the import. */
  importFileBytes: {
    input: WithWorkspaceId & NamedBytes & { readonly area?: UserFileArea };
    answer: WrittenFile | null;
  };
  importSessionAttachment: {
    input: WithSessionId & (NamedBytes | { readonly name?: string; readonly sourcePath: string });
    answer: WrittenFile;
  };
  listSessionAttachments: { input: WithSessionId; answer: PublicFile[] };
  removeSessionAttachment: { input: WithSessionId & WithFileId; answer: true };
  moveSessionAttachmentToMyFile: { input: WithSessionId & WithFileId; answer: WrittenFile };
  /** Removes the session's attachments from all workspaces. */
  cleanupSessionAttachments: {
    input: Pick<WithSessionId, 'sessionId'>;
    answer: { readonly removed: number };
  };

  readDocumentById: { input: WithFileId & TextRange; answer: DocumentTextPage };
  readDocumentByPath: { input: WithPath & TextRange; answer: DocumentTextPage };
  readBinaryDocumentById: { input: WithFileId; answer: DocumentBinaryContent };
  readBinaryDocumentByPath: { input: WithPath; answer: DocumentBinaryContent };
  readFileBytesById: { input: WithFileId; answer: FileBytesContent };
  readExternalFile: {
    input: { readonly path: string };
    answer: Pick<FileBytesContent, 'bytes' | 'mime_type' | 'size'>;
  };

  createDocument: { input: NewDocument & { readonly content: string }; answer: CreatedDocument };
  createBinaryDocument: { input: NewDocument & { readonly bytes: Uint8Array }; answer: CreatedDocument };
  updateDocumentById: {
    input: WithFileId & { readonly content: string; readonly expectedVersion: string };
    answer: UpdatedDocument;
  };
  overwriteDocumentBytes: {
    input: WithFileId & { readonly bytes: Uint8Array; readonly cloudFileExt?: string };
    answer: WrittenFile;
  };
  renameDocument: { input: WithFileVersion & { readonly name: string }; answer: WrittenFile };
  deleteDocument: { input: WithFileVersion; answer: true };

  listDocumentBackups: {
    input: WithWorkspaceId & { readonly fileId?: string; readonly limit?: number };
    answer: BackupWithPath[];
  };
  restoreDocumentBackup: {
    input: WithFileVersion & WithBackupId & { readonly conflict?: string };
    answer: WrittenFile;
  };
  deleteDocumentBackup: { input: WithBackupId; answer: true };
  cleanupDocumentBackups: {
    input: WithWorkspaceId & { readonly maxAgeMs?: number | null };
    answer: BackupCleanup;
  };

  /** The user chooses the destination in a dialog. The answer is false if he cancels the dialog. */
  exportDocument: { input: WithFileId; answer: boolean };
  openDocument: { input: WithFileId; answer: true };
  showItemInFolder: { input: WithFileId; answer: true };
  openPathInSystem: { input: WithPath; answer: true };
  showPathInFolder: { input: WithPath; answer: true };
  openWorkspaceFolder: { input: WithWorkspaceId; answer: true };
  openHtmlExternally: { input: { readonly html: string; readonly name?: string }; answer: true };

  deviceAgentStatus: { input: NoFields; answer: DeviceStatus | { readonly enabled: false } };
  reportTaskExecuteResult: { input: TaskReceipt; answer: Accepted };
  unlinkWorkspaceDevice: {
    input: { readonly conversationWorkspaceId: string };
    answer: {
      readonly ok: boolean;
      readonly alreadyGone?: true;
      readonly reason?: string;
      readonly message?: string;
    };
  };

  mirrorOutboxEnqueue: {
    input: FinishedTurn;
    answer: Accepted & { readonly outcome: string; readonly id: number | null };
  };
  mirrorOutboxStatus: {
    input: NoFields;
    answer:
      | (Available & (OutboxStatus | StoppedLoop) & { readonly terminalRows: readonly TerminalOutboxRow[] })
      | (Unavailable & { readonly state: SyncLoopState });
  };
  mirrorOutboxWatchConversation: {
    input: ConversationCopyIds & { readonly dshcConversationId: string; readonly taskId?: string };
    answer: Accepted;
  };
  mirrorOutboxListWatchedConversations: {
    input: NoFields;
    answer: { readonly conversations: readonly WatchedConversation[] };
  };
  mirrorOutboxTurnDigests: {
    input: { readonly dshcConversationId: string };
    answer: { readonly turns: readonly TurnDigest[] };
  };
  /**
   * Cancels turns that wait to be sent. Uses only one of the ids: the turn's id, or else the conversation's, or else
   * the workspace's.
   */
  mirrorOutboxCancelPending: {
    input: {
      readonly turnId?: string;
      readonly dshcConversationId?: string;
      readonly localWorkspaceId?: string;
    };
    answer: { readonly cancelled: number };
  };
  mirrorOutboxDeletionMarksWrite: {
    input: { readonly marks: readonly DeletionMarkInput[] };
    answer: Accepted & { readonly applied: number };
  };
  mirrorOutboxDeletionMarksRead: {
    input: NoFields;
    answer: { readonly available: boolean; readonly marks: readonly DeletionMark[] };
  };

  mirrorInboxTrack: { input: ConversationCopyIds & { readonly shared?: boolean }; answer: Accepted };
  mirrorInboxUntrack: { input: WithServerConversationId; answer: Accepted };
  mirrorInboxUntrackBatch: {
    input: Partial<Omit<ConversationCopyIds, 'serverConversationId'>> & {
      readonly serverConversationIds?: readonly string[];
    };
    answer: { readonly untracked: number };
  };
  /** Downloads the changes of all cloud conversations, beginning with the given one. */
  mirrorInboxPull: { input: Partial<WithServerConversationId>; answer: Accepted };
  /** Deletes the cached messages of the given cloud conversation. Without an id, deletes those of all conversations. */
  mirrorInboxClear: { input: Partial<WithServerConversationId>; answer: Removal };
  mirrorInboxEvents: {
    input: WithServerConversationId;
    answer: { readonly available: boolean; readonly events: readonly InboxEvent[] };
  };
  mirrorInboxStatus: {
    input: NoFields;
    answer: (Available & (InboxStatus | StoppedLoop)) | (Unavailable & { readonly state: SyncLoopState });
  };

  workspaceFileMirrorList: {
    input: WithLocalWorkspaceId;
    answer: {
      readonly available: boolean;
      readonly mappings: readonly FileMirrorMapping[];
      readonly cloudDeleted: readonly CloudDeletedRecord[];
    };
  };
  workspaceFileMirrorUpsert: {
    input: CopiedFile &
      Pick<FileMirrorMapping, 'workspaceFileId' | 'syncedDigest'> & {
        readonly syncedContentVersion?: number;
      };
    answer: Accepted;
  };
  workspaceFileMirrorRecordCloudDeleted: {
    input: CopiedFile & Pick<CloudDeletedRecord, 'cloudWorkspaceFileId' | 'lastSyncedDigest'>;
    answer: Accepted;
  };
  workspaceFileMirrorClearCloudDeleted: { input: CopiedFiles; answer: Removal };
  workspaceFileMirrorRemoveFiles: { input: CopiedFiles; answer: Removal };
  workspaceFileMirrorRemoveFilesByName: {
    input: WithLocalWorkspaceId & { readonly keys: readonly FileCopyKey[] };
    answer: Removal;
  };

  /** The answer is the value that the page has written, or null if there is none. */
  'conversationCache.read': { input: ConversationCacheKey; answer: unknown };
  /**
   * The answer is false if the value wasn't stored, because no local workspace belongs to the conversation workspace.
   */
  'conversationCache.write': { input: ConversationCacheKey & { readonly payload: unknown }; answer: boolean };
  /** Without `conversationWorkspaceId` or `cacheKey`, the values of all workspaces or keys are deleted. */
  'conversationCache.delete': {
    input: Partial<ConversationCacheKey> & Pick<ConversationCacheKey, 'cacheKind'>;
    answer: true;
  };

  'resourceCache.read': {
    input: WithResourceKey & { readonly ttlMs?: number };
    answer: ResourceCacheHit | null;
  };
  'resourceCache.write': {
    input: WithResourceKey & {
      readonly bytes: Uint8Array;
      readonly mime?: string;
      readonly version?: string;
    };
    answer: { readonly size: number };
  };
  'resourceCache.invalidate': { input: WithResourceKey; answer: null };
  'resourceCache.invalidatePrefix': { input: { readonly prefix: string }; answer: number };
  'resourceCache.stats': {
    input: NoFields;
    answer: { readonly entryCount: number; readonly totalBytes: number };
  };
}

interface WorkspacePushPayloads {
  onDshFileWritten: {
    readonly sessionId: string;
    readonly workspaceId: string;
    readonly fileId: string;
    readonly fileName: string;
    readonly size: number;
  };
  onLocalWorkspaceTreeChanged: { readonly workspaceId: string; readonly relativePath: string };
  onArtifactsWritten: WithOwnerScope & {
    readonly localWorkspaceId: string;
    readonly conversationWorkspaceId: string;
    readonly names: readonly string[];
  };
  onTaskClaimedExecute: ClaimedTask;
  onMirrorConversationRecreated: ConversationCopyEvent & {
    /** The id of the copy that was replaced, or an empty string if the conversation had no copy. */
    readonly previousServerConversationId: string;
  };
  onMirrorConversationDeleted: ConversationCopyEvent;
  onMirrorInboxUpdated: ConversationCopyEvent & {
    /** The number of changes that have arrived. */
    readonly absorbed: number;
    readonly hasMore: boolean;
  };
  onMirrorInboxDeleted: ConversationCopyEvent;
}

export type WorkspaceInput<Method extends WorkspaceMethod> = WorkspaceRequests[Method]['input'];
export type WorkspaceAnswer<Method extends WorkspaceMethod> = WorkspaceRequests[Method]['answer'];
export type WorkspacePushPayload<Push extends WorkspacePush> = WorkspacePushPayloads[Push];

/** A request before the host has checked it. Its fields have known names, but may contain any value. */
export type Unchecked<Given> = { readonly [Field in KeyOf<Given>]?: unknown };
export type PageRequest<Method extends WorkspaceMethod> = Method extends unknown
  ? Unchecked<WorkspaceInput<Method>>
  : never;
type KeyOf<Union> = Union extends unknown ? keyof Union & string : never;

/** The page's method for a request. The argument is optional if the request has no required fields. */
export type WorkspaceCall<Method extends WorkspaceMethod> = (
  ...request: object extends WorkspaceInput<Method>
    ? [input?: WorkspaceInput<Method>]
    : [input: WorkspaceInput<Method>]
) => Promise<WorkspaceAnswer<Method>>;

type NoFields = object;

interface WithWorkspaceId {
  readonly workspaceId: string;
}

interface WithFolderPath extends WithWorkspaceId {
  /** Missing for the root folder of the workspace. */
  readonly relativePath?: string;
}

interface WithPath extends WithWorkspaceId {
  readonly relativePath: string;
}

interface WithFileId extends WithWorkspaceId {
  readonly fileId: string;
}

interface WithFileVersion extends WithFileId {
  /** The version that the user saw. The request fails if the file has changed since. */
  readonly expectedVersion?: string;
}

interface WithSessionId extends WithWorkspaceId {
  readonly sessionId: string;
}

interface WithBackupId extends WithWorkspaceId {
  readonly backupId: string;
}

/** The part of a text to read, in UTF-16 code units. */
interface TextRange {
  readonly offset?: number;
  readonly length?: number;
}

interface NamedBytes {
  readonly name: string;
  readonly bytes: Uint8Array;
  /** Determines the extension if the name has no supported one. */
  readonly mimeType?: string;
}

interface NewDocument extends WithPath {
  /** An existing file is replaced only if this is false. */
  readonly expectedAbsent?: boolean;
  readonly area?: UserFileArea;
}

interface Available {
  readonly available: true;
}
interface Unavailable {
  readonly available: false;
}
/** The status if no loop runs that copies data to or from the cloud. */
interface StoppedLoop {
  readonly state: 'stopped';
}
interface Accepted {
  readonly accepted: boolean;
}
interface Removal extends Accepted {
  readonly removed: number;
}

interface WithOwnerScope {
  readonly ownerScope: string;
}

type WithServerConversationId = Pick<ConversationCopyIds, 'serverConversationId'>;

type ConversationCopyEvent = WithOwnerScope & Required<ConversationCopyIds>;

export type DeletionMarkInput = Pick<DeletionMark, 'dshcConversationId'> &
  Partial<Omit<DeletionMark, 'updatedAtMs'>>;

interface WithLocalWorkspaceId {
  readonly localWorkspaceId: string;
}

export interface FileCopyKey {
  readonly fileName: string;
  readonly area: string;
}

interface CopiedFile extends WithLocalWorkspaceId, FileCopyKey {
  readonly localFileId: string;
  readonly conversationWorkspaceId?: string;
}

interface CopiedFiles extends WithLocalWorkspaceId {
  readonly localFileIds: readonly string[];
}

/** The key of a value that the page caches for a conversation workspace. */
interface ConversationCacheKey {
  readonly conversationWorkspaceId: string;
  readonly cacheKind: 'history' | 'messages' | 'files';
  readonly cacheKey: string;
}

interface WithResourceKey {
  readonly key: string;
}

export interface ResourceCacheHit {
  readonly bytes: Uint8Array;
  readonly size: number;
  readonly savedAt: string;
  readonly mime?: string;
  readonly version?: string;
}
