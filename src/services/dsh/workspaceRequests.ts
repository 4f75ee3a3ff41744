// What the page may ask of its local workspace: for each method the fields that it takes and the value that it answers,
// and what the host tells unasked. The host's channels, the page's bridge and the page itself take their types from here.
import type { WorkspaceMethod, WorkspacePush } from './workspaceChannels.ts';
import type {
  ClaimedTask,
  CloudDeletedRecord,
  ConversationCopy,
  DeletionMark,
  DeviceStatus,
  FileMirrorMapping,
  FinishedTurn,
  InboxEvent,
  InboxStatus,
  OutboxStatus,
  SyncLoopState,
  TaskReceipt,
  TerminalRowDigest,
  TurnDigest,
  WatchedConversation,
} from './workspaceCopies.ts';
import type {
  BackupCleanup,
  BootstrapState,
  CreatedDocument,
  DocumentBinaryContent,
  DocumentTextPage,
  FileBytesContent,
  PublicBackup,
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
  /** The signed-in user's backend token; an empty one signs out. */
  setIdentityToken: { input: { readonly token: string }; answer: true };

  listWorkspaces: { input: NoFields; answer: PublicWorkspace[] };
  /** Null when the user has chosen no folder. */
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
  /** `rootPath` says where a linked folder is by now; without it, it is where it was. */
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

  /** Without paths the user chooses. */
  importFiles: {
    input: WithWorkspaceId & { readonly sourcePaths?: readonly string[]; readonly area?: UserFileArea };
    answer: WrittenFile[];
  };
  /** Null when the user leaves the file out. */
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
  /** In all workspaces. */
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
    answer: PublicBackup[];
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

  /** False when the user has chosen no place for it. */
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
      | (Available & (OutboxStatus | StoppedLoop) & { readonly terminalRows: readonly TerminalRowDigest[] })
      | (Unavailable & { readonly state: SyncLoopState });
  };
  mirrorOutboxWatchConversation: {
    input: ConversationCopy & { readonly dshcConversationId: string; readonly taskId?: string };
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
  /** The first that is given of the turn, the conversation and the workspace says which turns are meant. */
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

  mirrorInboxTrack: { input: ConversationCopy & { readonly shared?: boolean }; answer: Accepted };
  mirrorInboxUntrack: { input: WithServerConversationId; answer: Accepted };
  mirrorInboxUntrackBatch: {
    input: Partial<Omit<ConversationCopy, 'serverConversationId'>> & {
      readonly serverConversationIds?: readonly string[];
    };
    answer: { readonly untracked: number };
  };
  /** Without an id, all conversations are meant. */
  mirrorInboxPull: { input: Partial<WithServerConversationId>; answer: Accepted };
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

  /** What the page has written there; null where there is nothing. */
  'conversationCache.read': { input: CachedDocumentKey; answer: unknown };
  /** False where it may not be kept. */
  'conversationCache.write': { input: CachedDocumentKey & { readonly payload: unknown }; answer: boolean };
  /** An absent conversation workspace or key stands for every one. */
  'conversationCache.delete': {
    input: Partial<CachedDocumentKey> & Pick<CachedDocumentKey, 'cacheKind'>;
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
    /** The copy whose place the new one takes; empty for the first. */
    readonly previousServerConversationId: string;
  };
  onMirrorConversationDeleted: ConversationCopyEvent;
  onMirrorInboxUpdated: ConversationCopyEvent & {
    /** So many changes have come. */
    readonly absorbed: number;
    readonly hasMore: boolean;
  };
  onMirrorInboxDeleted: ConversationCopyEvent;
}

export type WorkspaceInput<Method extends WorkspaceMethod> = WorkspaceRequests[Method]['input'];
export type WorkspaceAnswer<Method extends WorkspaceMethod> = WorkspaceRequests[Method]['answer'];
export type WorkspacePushPayload<Push extends WorkspacePush> = WorkspacePushPayloads[Push];

/** What the page sends, as it reaches the host: its fields are known by their names, and can hold anything. */
export type Unchecked<Given> = { readonly [Field in KeyOf<Given>]?: unknown };
export type PageRequest<Method extends WorkspaceMethod> = Method extends unknown
  ? Unchecked<WorkspaceInput<Method>>
  : never;
type KeyOf<Union> = Union extends unknown ? keyof Union & string : never;

/** The page's method. One that needs no field can do without a record. */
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
  /** Absent for the workspace's own. */
  readonly relativePath?: string;
}

interface WithPath extends WithWorkspaceId {
  readonly relativePath: string;
}

interface WithFileId extends WithWorkspaceId {
  readonly fileId: string;
}

interface WithFileVersion extends WithFileId {
  /** The version that the user saw; without it the file is changed as it is. */
  readonly expectedVersion?: string;
}

interface WithSessionId extends WithWorkspaceId {
  readonly sessionId: string;
}

interface WithBackupId extends WithWorkspaceId {
  readonly backupId: string;
}

/** In UTF-16 code units. */
interface TextRange {
  readonly offset?: number;
  readonly length?: number;
}

interface NamedBytes {
  readonly name: string;
  readonly bytes: Uint8Array;
  /** Gives the extension where the name has none that is supported. */
  readonly mimeType?: string;
}

interface NewDocument extends WithPath {
  /** False, and nothing else, lets a file that is there be replaced. */
  readonly expectedAbsent?: boolean;
  readonly area?: UserFileArea;
}

interface Available {
  readonly available: true;
}
interface Unavailable {
  readonly available: false;
}
/** Only the store is there. */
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

type WithServerConversationId = Pick<ConversationCopy, 'serverConversationId'>;

type ConversationCopyEvent = WithOwnerScope & Required<ConversationCopy>;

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

/** A document of the page's own for a conversation workspace. */
interface CachedDocumentKey {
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
