// The local workspace as the rest of the host and the page see it: four entry points, and 81 request channels.
import type { IpcMain } from 'electron';
import { isRecord } from '../../src/services/dsh/text.ts';
import { livePageOf, refuseCaller } from '../common/callerCheck.ts';
import type { MainWindowSource } from '../common/platform.ts';
import {
  type LocalWorkspaceAccess,
  type LocalWorkspaceEntryPoints,
  registerLocalWorkspaceEntryPoints,
} from './access.ts';
import type { Channels } from './channels/channel.ts';
import { createDeviceAgentChannels } from './channels/deviceAgent.ts';
import { createDocumentChannels } from './channels/documents.ts';
import { createExternalFileChannels, removeEarlierPreviews } from './channels/externalFiles.ts';
import { createFileMirrorChannels } from './channels/fileMirror.ts';
import { createMirrorInboxChannels } from './channels/mirrorInbox.ts';
import { createMirrorOutboxChannels } from './channels/mirrorOutbox.ts';
import { createResourceCacheChannels } from './channels/resourceCache.ts';
import { createTreeWatchChannels } from './channels/treeWatch.ts';
import { createWorkspaceChannels } from './channels/workspaces.ts';
import type { LinkedWorkspaceStore } from './linked-workspace-store.ts';
import {
  createLocalWorkspaceService,
  type LocalWorkspaceDeps,
  type LocalWorkspaceService,
} from './service/localWorkspaceService.ts';

/**
 * The channels that hand the page's record to one operation of the workspace store, which checks it. They need the
 * store, then an identity.
 */
const STORE_CHANNELS = {
  'local-workspace:list-workspaces': 'listWorkspaces',
  'local-workspace:set-conversation-workspace-id': 'setConversationWorkspaceId',
  'local-workspace:rename-workspace': 'renameWorkspace',
  'local-workspace:delete-workspace': 'deleteWorkspace',

  'local-workspace:list-files': 'listFiles',
  'local-workspace:scan': 'scanWorkspace',
  'local-workspace:tree-list': 'listWorkspaceTreeLevel',
  'local-workspace:read-document-by-path': 'readDocument',
  'local-workspace:read-binary-document-by-path': 'readBinaryDocument',
  'local-workspace:read-document-by-id': 'readDocumentById',
  'local-workspace:read-binary-document-by-id': 'readBinaryDocumentById',
  'local-workspace:read-file-bytes-by-id': 'readFileBytesById',
  'local-workspace:create-document': 'createDocument',
  'local-workspace:create-binary-document': 'createBinaryDocument',
  'local-workspace:update-document-by-id': 'updateDocumentById',
  'local-workspace:overwrite-document-bytes': 'overwriteDocumentBytesById',
  'local-workspace:rename-document': 'renameDocument',
  'local-workspace:delete-document': 'deleteDocument',

  'local-workspace:list-document-backups': 'listDocumentBackups',
  'local-workspace:restore-document-backup': 'restoreDocumentBackup',
  'local-workspace:cleanup-document-backups': 'cleanupDocumentBackups',
  'local-workspace:delete-document-backup': 'deleteDocumentBackup',

  'local-workspace:list-session-attachments': 'listSessionAttachments',
  'local-workspace:remove-session-attachment': 'removeSessionAttachment',
  'local-workspace:move-session-attachment-to-my-file': 'moveSessionAttachmentToMyFile',
  'local-workspace:cleanup-session-attachments': 'cleanupSessionAttachments',

  'conversation-cache:read': 'readConversationCache',
  'conversation-cache:write': 'writeConversationCache',
  'conversation-cache:delete': 'deleteConversationCache',
} as const satisfies Record<string, keyof LinkedWorkspaceStore>;

function createStoreChannels({ requireOwnerScope, requireStore }: LocalWorkspaceService): Channels {
  const channels = Object.entries(STORE_CHANNELS).map(([channel, operation]): [string, Channels[string]] => [
    channel,
    (request) => {
      const run = requireStore()[operation] as (request: object) => unknown;
      return run({ ...request, ownerScope: requireOwnerScope() });
    },
  ]);
  return Object.fromEntries(channels);
}

/** Made once a run; it touches nothing before `initLocalWorkspace`. */
export function createLocalWorkspaceHost(deps: LocalWorkspaceDeps) {
  let service: LocalWorkspaceService | null = null;
  const entryPoints: LocalWorkspaceEntryPoints = {
    getDshLocalWorkspaceAccess: (): LocalWorkspaceAccess | null => service?.access() ?? null,
    notifyDshArtifactsWritten: (written) => service?.notifyArtifactsWritten(written),
  };
  return {
    ...entryPoints,
    /** The channels come last, so that no request reaches a half-built service. */
    initLocalWorkspace(mainWindow: MainWindowSource): void {
      service = createLocalWorkspaceService(deps, mainWindow);
      registerLocalWorkspaceIpc(deps.shell.ipcMain, service, mainWindow);
      registerLocalWorkspaceEntryPoints(entryPoints);
    },
    shutdownLocalWorkspace: async (): Promise<void> => service?.shutdown(),
  };
}

function registerLocalWorkspaceIpc(
  ipcMain: Pick<IpcMain, 'handle'>,
  service: LocalWorkspaceService,
  { getMainWindow, getTrustedRendererOrigin }: MainWindowSource,
): void {
  const channels: Channels = {
    ...createStoreChannels(service),
    ...createWorkspaceChannels(service),
    ...createDocumentChannels(service),
    ...createTreeWatchChannels(service),
    ...createExternalFileChannels(service),
    ...createResourceCacheChannels(service),
    ...createDeviceAgentChannels(service),
    ...createMirrorOutboxChannels(service),
    ...createMirrorInboxChannels(service),
    ...createFileMirrorChannels(service),
  };
  const startedAt = service.clock.now();
  let previewsAreRemoved = false;

  for (const [channel, answer] of Object.entries(channels)) {
    ipcMain.handle(channel, async (event, payload: unknown) => {
      if (refuseCaller(event, livePageOf(getMainWindow()), getTrustedRendererOrigin()) !== null) {
        throw new Error('untrusted IPC caller');
      }
      if (!previewsAreRemoved) {
        // With the page's first request the window is open, and no longer waits for the disk.
        previewsAreRemoved = true;
        void removeEarlierPreviews(service.tempDir(), startedAt);
      }
      return (await answer(isRecord(payload) ? payload : {}, event.sender)) ?? null;
    });
  }
}
