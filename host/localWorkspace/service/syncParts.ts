// What the local workspace needs of the parts that tie it to the user's cloud account. Each may be missing; whatever
// needs it then answers that it is not available.
import type { KeyProtector } from '../local-agent-crypto.ts';
import type { MirrorInboxPuller, MirrorInboxStore } from '../mirror-inbox.ts';
import type { MirrorOutboxSender, MirrorOutboxStore } from '../mirror-outbox.ts';
import type { OwnerRequest, PublicWorkspace, WorkspaceRequest } from '../store/records.ts';
import type { WorkspaceFileMirrorStore } from '../workspace-file-mirror.ts';

/** Where each part is plugged in: the classes under their own names. */
export interface SyncParts {
  readonly MirrorOutboxStore: typeof MirrorOutboxStore;
  readonly MirrorOutboxSender: typeof MirrorOutboxSender;
  readonly MirrorInboxStore: typeof MirrorInboxStore;
  readonly MirrorInboxPuller: typeof MirrorInboxPuller;
  readonly WorkspaceFileMirrorStore: typeof WorkspaceFileMirrorStore;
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

export interface TaskReceipt {
  readonly taskId: string;
  readonly payload: unknown;
  readonly attempts: number;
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
