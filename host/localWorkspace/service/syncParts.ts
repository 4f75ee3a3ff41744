// What the local workspace needs of the parts that tie it to the user's cloud account. Each may be missing; whatever
// needs it then answers that it is not available.
import type { LocalDeviceAgent } from '../device-agent.ts';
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
  readonly LocalDeviceAgent: typeof LocalDeviceAgent;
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
