// What the local workspace needs of the parts that tie it to the user's cloud account. Each may be missing; whatever
// needs it then answers that it is not available.
import type { KeyProtector } from '../local-agent-crypto.ts';
import type { MirrorOutboxSender, MirrorOutboxStore } from '../mirror-outbox.ts';
import type { OwnerRequest, PublicWorkspace, WorkspaceRequest } from '../store/records.ts';

/** Where each part is plugged in: the classes under their own names. */
export interface SyncParts {
  readonly MirrorOutboxStore: typeof MirrorOutboxStore;
  readonly MirrorOutboxSender: typeof MirrorOutboxSender;
  readonly MirrorInboxStore: new (options: SyncStoreOptions) => MirrorInboxStore;
  readonly MirrorInboxPuller: new (options: MirrorInboxPullerOptions) => MirrorInboxPuller;
  readonly WorkspaceFileMirrorStore: new (options: SyncStoreOptions) => WorkspaceFileMirrorStore;
  readonly LocalDeviceAgent: new (options: LocalDeviceAgentOptions) => LocalDeviceAgent;
}

export interface SyncIdentity extends OwnerRequest {
  /** The backend token as the page handed it over. */
  readonly token: string;
}

/** Null only where the owner has no such workspace; fails while that can't be told. */
export type FindWorkspace = (request: WorkspaceRequest) => PublicWorkspace | null;

export interface SyncStoreOptions {
  readonly baseDir: string;
  readonly keyProtector: KeyProtector | null;
}

/** An encrypted database beside the workspace store's. */
export interface SyncStore {
  initialize(): void;
  close(): void;
}

type Owned<Fields = unknown> = OwnerRequest & Fields;
type InLocalConversation = { readonly dshcConversationId: string };
type InCloudConversation = { readonly serverConversationId: string };
type InWorkspace = { readonly localWorkspaceId: string };

export interface TaskReceipt {
  readonly taskId: string;
  readonly payload: unknown;
  readonly attempts: number;
}

/** Cloud conversations that are followed, with their cached messages. */
export interface MirrorInboxStore extends SyncStore {
  trackConversation(
    conversation: Owned<
      InLocalConversation & InCloudConversation & InWorkspace & { serverWorkspaceId: string; shared: boolean }
    >,
  ): unknown;
  untrackConversation(request: Owned<InCloudConversation>): boolean;
  untrackConversations(
    criteria: Owned<
      InLocalConversation & InWorkspace & { serverConversationIds: string[]; serverWorkspaceId: string }
    >,
  ): number;
  listEvents(request: Owned<InCloudConversation>): unknown[];
  resetConversation(request: Owned<InCloudConversation>): number;
  clearAllConversations(request: Owned): number;
}

/** Which cloud copy belongs to which local file. */
export interface WorkspaceFileMirrorStore extends SyncStore {
  /** These two check the record, which comes from the page. */
  upsertMapping(mapping: Owned<object>): unknown;
  recordCloudDeleted(record: Owned<object>): unknown;
  listMappingsByWorkspace(request: Owned<InWorkspace>): unknown[];
  listCloudDeletedByWorkspace(request: Owned<InWorkspace>): unknown[];
  clearCloudDeleted(request: Owned<InWorkspace & { readonly localFileIds: string[] }>): number;
  removeFiles(request: Owned<InWorkspace & { readonly localFileIds: string[] }>): number;
  removeMappingsByName(
    request: Owned<InWorkspace & { readonly keys: { readonly fileName: string; readonly area: string }[] }>,
  ): number;
}

/** A loop between a store and the cloud. It waits while nobody is signed in. */
interface SyncLoop {
  readonly state: string;
  start(): void;
  stop(): void;
  setIdentity(identity: SyncIdentity): void;
  clearIdentity(): void;
  getStatus(): object;
}

interface SyncLoopOptions<Store> {
  readonly store: Store;
  readonly log: (message: string) => void;
  readonly findWorkspace: FindWorkspace;
  /** The cloud conversation is gone. */
  readonly onConversationDeleted: (notice: object) => void;
}

export interface MirrorInboxPullerOptions extends SyncLoopOptions<MirrorInboxStore> {
  readonly noteDeletionMark: (
    notice: Partial<OwnerRequest> & InLocalConversation & InCloudConversation,
  ) => void;
  readonly onEventsAbsorbed: (notice: object) => void;
}

export interface MirrorInboxPuller extends SyncLoop {
  wake(): void;
  wakeConversation(serverConversationId: string): void;
}

export interface LocalDeviceAgentOptions {
  readonly store: object;
  readonly stateDir: string;
  readonly log: (message: string) => void;
  readonly onArtifactsWritten: (notice: object) => void;
  /** When it fails, the agent runs the task another way. */
  readonly onTaskClaimedExecute: (task: object) => void;
  readonly onReportDeadLetter: (report: Partial<OwnerRequest> & TaskReceipt) => void;
  readonly onReportDelivered: (taskId: string) => void;
}

/** The PC as a device of the user's cloud account. */
export interface LocalDeviceAgent {
  /** The running revocation of the device session that the last `stop` ended. */
  readonly pendingRevoke?: Promise<unknown> | null;
  ensureDeviceId(): string;
  setIdentity(identity: SyncIdentity): void;
  stop(): void;
  getStatus(): object;
  resolveTaskExecuteResult(receipt: object): boolean;
  triggerWorkspaceRegistration(): void;
  unlinkCloudWorkspace(request: { readonly conversationWorkspaceId: string }): Promise<object>;
}
