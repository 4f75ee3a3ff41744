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
    input: InWorkspace & { readonly conversationWorkspaceId: string };
    answer: PublicWorkspace;
  };
  renameWorkspace: { input: InWorkspace & { readonly name: string }; answer: null };
  deleteWorkspace: { input: InWorkspace; answer: null };
  setWorkspaceShared: { input: InWorkspace & { readonly shared: boolean }; answer: PublicWorkspace };
  getBootstrapState: {
    input: NoFields;
    answer: BootstrapState & { readonly initFailed: boolean; readonly initErrorMessage: string };
  };
  getManagementDetails: { input: InWorkspace; answer: WorkspaceDetails };
  setActiveWorkspace: { input: InWorkspace; answer: true };
  /** `rootPath` says where a linked folder is by now; without it, it is where it was. */
  reinitializeWorkspaceDirectory: {
    input: InWorkspace & { readonly rootPath?: string };
    answer: PublicWorkspace;
  };

  listFiles: {
    input: InWorkspace & { readonly area?: UserFileArea; readonly limit?: number };
    answer: PublicFile[];
  };
  scan: { input: InWorkspace & { readonly limit?: number }; answer: WorkspaceScanSummary };
  treeList: { input: Folder; answer: WorkspaceTreeLevel };
  treeWatch: { input: Folder; answer: { readonly success: true; readonly watched: true } };
  treeUnwatch: { input: Folder; answer: { readonly success: true; readonly watched: false } };

  /** Without paths the user chooses. */
  importFiles: {
    input: InWorkspace & { readonly sourcePaths?: readonly string[]; readonly area?: UserFileArea };
    answer: WrittenFile[];
  };
  /** Null when the user leaves the file out. */
  importFileBytes: {
    input: InWorkspace & GivenBytes & { readonly area?: UserFileArea };
    answer: WrittenFile | null;
  };
  importSessionAttachment: {
    input: OfSession & (GivenBytes | { readonly name?: string; readonly sourcePath: string });
    answer: WrittenFile;
  };
  listSessionAttachments: { input: OfSession; answer: PublicFile[] };
  removeSessionAttachment: { input: OfSession & OfFile; answer: true };
  moveSessionAttachmentToMyFile: { input: OfSession & OfFile; answer: WrittenFile };
  /** In all workspaces. */
  cleanupSessionAttachments: {
    input: Pick<OfSession, 'sessionId'>;
    answer: { readonly removed: number };
  };

  readDocumentById: { input: OfFile & PageOfText; answer: DocumentTextPage };
  readDocumentByPath: { input: AtPath & PageOfText; answer: DocumentTextPage };
  readBinaryDocumentById: { input: OfFile; answer: DocumentBinaryContent };
  readBinaryDocumentByPath: { input: AtPath; answer: DocumentBinaryContent };
  readFileBytesById: { input: OfFile; answer: FileBytesContent };
  readExternalFile: {
    input: { readonly path: string };
    answer: Pick<FileBytesContent, 'bytes' | 'mime_type' | 'size'>;
  };

  createDocument: { input: NewDocument & { readonly content: string }; answer: CreatedDocument };
  createBinaryDocument: { input: NewDocument & { readonly bytes: Uint8Array }; answer: CreatedDocument };
  updateDocumentById: {
    input: OfFile & { readonly content: string; readonly expectedVersion: string };
    answer: UpdatedDocument;
  };
  overwriteDocumentBytes: {
    input: OfFile & { readonly bytes: Uint8Array; readonly cloudFileExt?: string };
    answer: WrittenFile;
  };
  renameDocument: { input: SeenFile & { readonly name: string }; answer: WrittenFile };
  deleteDocument: { input: SeenFile; answer: true };

  listDocumentBackups: {
    input: InWorkspace & { readonly fileId?: string; readonly limit?: number };
    answer: PublicBackup[];
  };
  restoreDocumentBackup: {
    input: SeenFile & OfBackup & { readonly conflict?: string };
    answer: WrittenFile;
  };
  deleteDocumentBackup: { input: OfBackup; answer: true };
  cleanupDocumentBackups: {
    input: InWorkspace & { readonly maxAgeMs?: number | null };
    answer: BackupCleanup;
  };

  /** False when the user has chosen no place for it. */
  exportDocument: { input: OfFile; answer: boolean };
  openDocument: { input: OfFile; answer: true };
  showItemInFolder: { input: OfFile; answer: true };
  openPathInSystem: { input: AtPath; answer: true };
  showPathInFolder: { input: AtPath; answer: true };
  openWorkspaceFolder: { input: InWorkspace; answer: true };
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
      | (Available & (OutboxStatus | WithoutLoop) & { readonly terminalRows: readonly TerminalRowDigest[] })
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
    input: { readonly marks: readonly GivenDeletionMark[] };
    answer: Accepted & { readonly applied: number };
  };
  mirrorOutboxDeletionMarksRead: {
    input: NoFields;
    answer: { readonly available: boolean; readonly marks: readonly DeletionMark[] };
  };

  mirrorInboxTrack: { input: ConversationCopy & { readonly shared?: boolean }; answer: Accepted };
  mirrorInboxUntrack: { input: OfCopy; answer: Accepted };
  mirrorInboxUntrackBatch: {
    input: Partial<Omit<ConversationCopy, 'serverConversationId'>> & {
      readonly serverConversationIds?: readonly string[];
    };
    answer: { readonly untracked: number };
  };
  /** Without an id, all conversations are meant. */
  mirrorInboxPull: { input: Partial<OfCopy>; answer: Accepted };
  mirrorInboxClear: { input: Partial<OfCopy>; answer: Removal };
  mirrorInboxEvents: {
    input: OfCopy;
    answer: { readonly available: boolean; readonly events: readonly InboxEvent[] };
  };
  mirrorInboxStatus: {
    input: NoFields;
    answer: (Available & (InboxStatus | WithoutLoop)) | (Unavailable & { readonly state: SyncLoopState });
  };

  workspaceFileMirrorList: {
    input: OfCopiedWorkspace;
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
    input: OfCopiedWorkspace & { readonly keys: readonly CopyName[] };
    answer: Removal;
  };

  /** What the page has written there; null where there is nothing. */
  'conversationCache.read': { input: KeptDocument; answer: unknown };
  /** False where it may not be kept. */
  'conversationCache.write': { input: KeptDocument & { readonly payload: unknown }; answer: boolean };
  /** An absent conversation workspace or key stands for every one. */
  'conversationCache.delete': {
    input: Partial<KeptDocument> & Pick<KeptDocument, 'cacheKind'>;
    answer: true;
  };

  'resourceCache.read': {
    input: OfResource & { readonly ttlMs?: number };
    answer: ResourceCacheHit | null;
  };
  'resourceCache.write': {
    input: OfResource & { readonly bytes: Uint8Array; readonly mime?: string; readonly version?: string };
    answer: { readonly size: number };
  };
  'resourceCache.invalidate': { input: OfResource; answer: null };
  'resourceCache.invalidatePrefix': { input: { readonly prefix: string }; answer: number };
  'resourceCache.stats': {
    input: NoFields;
    answer: { readonly entryCount: number; readonly totalBytes: number };
  };
}

interface PushedNews {
  onDshFileWritten: {
    readonly sessionId: string;
    readonly workspaceId: string;
    readonly fileId: string;
    readonly fileName: string;
    readonly size: number;
  };
  onLocalWorkspaceTreeChanged: { readonly workspaceId: string; readonly relativePath: string };
  onArtifactsWritten: OfOwner & {
    readonly localWorkspaceId: string;
    readonly conversationWorkspaceId: string;
    readonly names: readonly string[];
  };
  onTaskClaimedExecute: ClaimedTask;
  onMirrorConversationRecreated: CopyNews & {
    /** The copy whose place the new one takes; empty for the first. */
    readonly previousServerConversationId: string;
  };
  onMirrorConversationDeleted: CopyNews;
  onMirrorInboxUpdated: CopyNews & {
    /** So many changes have come. */
    readonly absorbed: number;
    readonly hasMore: boolean;
  };
  onMirrorInboxDeleted: CopyNews;
}

export type WorkspaceInput<Method extends WorkspaceMethod> = WorkspaceRequests[Method]['input'];
export type WorkspaceAnswer<Method extends WorkspaceMethod> = WorkspaceRequests[Method]['answer'];
export type WorkspaceNews<Push extends WorkspacePush> = PushedNews[Push];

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

interface InWorkspace {
  readonly workspaceId: string;
}

interface Folder extends InWorkspace {
  /** Absent for the workspace's own. */
  readonly relativePath?: string;
}

interface AtPath extends InWorkspace {
  readonly relativePath: string;
}

interface OfFile extends InWorkspace {
  readonly fileId: string;
}

interface SeenFile extends OfFile {
  /** The version that the user saw; without it the file is changed as it is. */
  readonly expectedVersion?: string;
}

interface OfSession extends InWorkspace {
  readonly sessionId: string;
}

interface OfBackup extends InWorkspace {
  readonly backupId: string;
}

/** In UTF-16 code units. */
interface PageOfText {
  readonly offset?: number;
  readonly length?: number;
}

interface GivenBytes {
  readonly name: string;
  readonly bytes: Uint8Array;
  /** Gives the extension where the name has none that is supported. */
  readonly mimeType?: string;
}

interface NewDocument extends AtPath {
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
interface WithoutLoop {
  readonly state: 'stopped';
}
interface Accepted {
  readonly accepted: boolean;
}
interface Removal extends Accepted {
  readonly removed: number;
}

interface OfOwner {
  readonly ownerScope: string;
}

type OfCopy = Pick<ConversationCopy, 'serverConversationId'>;

type CopyNews = OfOwner & Required<ConversationCopy>;

export type GivenDeletionMark = Pick<DeletionMark, 'dshcConversationId'> &
  Partial<Omit<DeletionMark, 'updatedAtMs'>>;

interface OfCopiedWorkspace {
  readonly localWorkspaceId: string;
}

export interface CopyName {
  readonly fileName: string;
  readonly area: string;
}

interface CopiedFile extends OfCopiedWorkspace, CopyName {
  readonly localFileId: string;
  readonly conversationWorkspaceId?: string;
}

interface CopiedFiles extends OfCopiedWorkspace {
  readonly localFileIds: readonly string[];
}

/** A document of the page's own for a conversation workspace. */
interface KeptDocument {
  readonly conversationWorkspaceId: string;
  readonly cacheKind: 'history' | 'messages' | 'files';
  readonly cacheKey: string;
}

interface OfResource {
  readonly key: string;
}

export interface ResourceCacheHit {
  readonly bytes: Uint8Array;
  readonly size: number;
  readonly savedAt: string;
  readonly mime?: string;
  readonly version?: string;
}
