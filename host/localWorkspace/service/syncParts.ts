// The parts that tie the local workspace to the user's cloud account. Each may be missing; whatever needs it then
// answers that it is not available.
import type { LocalDeviceAgent } from '../device-agent.ts';
import type { MirrorInboxPuller, MirrorInboxStore } from '../mirror-inbox.ts';
import type { MirrorOutboxSender, MirrorOutboxStore } from '../mirror-outbox.ts';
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
