// The classes that synchronise the local workspaces with the user's cloud account. If one is missing, the application
// runs without it.
import type { LocalDeviceAgent } from '../device-agent.ts';
import type { MirrorInboxPuller, MirrorInboxStore } from '../mirror-inbox.ts';
import type { MirrorOutboxSender, MirrorOutboxStore } from '../mirror-outbox.ts';
import type { WorkspaceFileMirrorStore } from '../workspace-file-mirror.ts';

export interface SyncParts {
  readonly MirrorOutboxStore: typeof MirrorOutboxStore;
  readonly MirrorOutboxSender: typeof MirrorOutboxSender;
  readonly MirrorInboxStore: typeof MirrorInboxStore;
  readonly MirrorInboxPuller: typeof MirrorInboxPuller;
  readonly WorkspaceFileMirrorStore: typeof WorkspaceFileMirrorStore;
  readonly LocalDeviceAgent: typeof LocalDeviceAgent;
}
