// `hollarvineDesktop`: the user's workspaces of case files, the host's caches and the sidebar browser.
import { asks, listens, type PageTransport, sends } from './transport.ts';

/** The request methods of `localWorkspace`, in the order in which the page sees them. */
export const LOCAL_WORKSPACE_METHODS = [
  'isAvailable',
  'setIdentityToken',
  'deviceAgentStatus',
  'listWorkspaces',
  'chooseAndCreateWorkspace',
  'pickWorkspaceFolder',
  'createWorkspaceAt',
  'setConversationWorkspaceId',
  'renameWorkspace',
  'deleteWorkspace',
  'setWorkspaceShared',
  'listFiles',
  'scan',
  'importFiles',
  'importFileBytes',
  'importSessionAttachment',
  'listSessionAttachments',
  'removeSessionAttachment',
  'moveSessionAttachmentToMyFile',
  'cleanupSessionAttachments',
  'readDocumentById',
  'readBinaryDocumentById',
  'treeList',
  'treeWatch',
  'treeUnwatch',
  'readDocumentByPath',
  'readBinaryDocumentByPath',
  'openPathInSystem',
  'showPathInFolder',
  'readFileBytesById',
  'createDocument',
  'createBinaryDocument',
  'updateDocumentById',
  'overwriteDocumentBytes',
  'renameDocument',
  'deleteDocument',
  'listDocumentBackups',
  'restoreDocumentBackup',
  'cleanupDocumentBackups',
  'exportDocument',
  'openDocument',
  'openHtmlExternally',
  'openWorkspaceFolder',
  'showItemInFolder',
  'readExternalFile',
  'deleteDocumentBackup',
  'getBootstrapState',
  'getManagementDetails',
  'setActiveWorkspace',
  'reinitializeWorkspaceDirectory',
  'mirrorOutboxEnqueue',
  'mirrorOutboxStatus',
  'mirrorOutboxWatchConversation',
  'mirrorOutboxListWatchedConversations',
  'mirrorOutboxTurnDigests',
  'mirrorInboxTrack',
  'mirrorInboxUntrack',
  'mirrorInboxPull',
  'mirrorInboxEvents',
  'mirrorInboxClear',
  'mirrorInboxStatus',
  'mirrorOutboxCancelPending',
  'mirrorOutboxDeletionMarksWrite',
  'mirrorOutboxDeletionMarksRead',
  'mirrorInboxUntrackBatch',
  'workspaceFileMirrorList',
  'workspaceFileMirrorUpsert',
  'workspaceFileMirrorRecordCloudDeleted',
  'workspaceFileMirrorClearCloudDeleted',
  'workspaceFileMirrorRemoveFiles',
  'workspaceFileMirrorRemoveFilesByName',
  'unlinkWorkspaceDevice',
] as const;

type LocalWorkspaceMethod = (typeof LOCAL_WORKSPACE_METHODS)[number];

/** The channels that are not simply the method's name in kebab case. */
const CHANNEL_NAMES: Partial<Record<LocalWorkspaceMethod, string>> = {
  chooseAndCreateWorkspace: 'choose-and-create',
  openPathInSystem: 'open-path',
  openWorkspaceFolder: 'open-folder',
  showItemInFolder: 'show-in-folder',
  mirrorOutboxWatchConversation: 'mirror-outbox-watch',
  mirrorOutboxListWatchedConversations: 'mirror-outbox-list-watch',
};

const METHODS_WITHOUT_ARGUMENT: ReadonlySet<LocalWorkspaceMethod> = new Set<LocalWorkspaceMethod>([
  'isAvailable',
  'deviceAgentStatus',
  'listWorkspaces',
  'pickWorkspaceFolder',
  'getBootstrapState',
  'mirrorOutboxStatus',
  'mirrorOutboxListWatchedConversations',
  'mirrorInboxStatus',
  'mirrorOutboxDeletionMarksRead',
]);

export interface PagePlatform {
  readonly name: string;
  /** The local path behind a file object that the user dropped or picked. */
  getPathForFile(file: unknown): string;
}

export function createHollarvineDesktopObject(transport: PageTransport, platform: PagePlatform) {
  const pushedOn = (channel: string) => listens(transport, channel);

  return Object.freeze({
    platform: platform.name,
    isDesktop: true,
    onDshFileWritten: pushedOn('morvelin:dsh-file-written'),
    onLocalWorkspaceTreeChanged: pushedOn('morvelin:local-workspace-tree-changed'),
    onArtifactsWritten: pushedOn('local-workspace:artifacts-written'),
    onTaskClaimedExecute: pushedOn('local-workspace:task-claimed-execute'),
    onMirrorConversationRecreated: pushedOn('local-workspace:mirror-conversation-recreated'),
    onMirrorConversationDeleted: pushedOn('local-workspace:mirror-conversation-deleted'),
    onMirrorInboxUpdated: pushedOn('local-workspace:mirror-inbox-updated'),
    onMirrorInboxDeleted: pushedOn('local-workspace:mirror-inbox-deleted'),
    onDownloadSaved: pushedOn('morvelin:download-saved'),
    reportTaskExecuteResult: sends(transport, 'local-workspace:task-execute-result'),
    localWorkspace: createLocalWorkspace(transport, platform),
    conversationCache: Object.freeze({
      read: sends(transport, 'conversation-cache:read'),
      write: sends(transport, 'conversation-cache:write'),
      delete: sends(transport, 'conversation-cache:delete'),
    }),
    resourceCache: Object.freeze({
      read: sends(transport, 'resource-cache:read'),
      write: sends(transport, 'resource-cache:write'),
      invalidate: sends(transport, 'resource-cache:invalidate'),
      invalidatePrefix: sends(transport, 'resource-cache:invalidate-prefix'),
      stats: asks(transport, 'resource-cache:stats'),
    }),
    browserGuest: Object.freeze({
      acquire: sends(transport, 'morvelin:browser-guest-acquire'),
      release: sends(transport, 'morvelin:browser-guest-release'),
      onOpenRequested: pushedOn('morvelin:browser-open-requested'),
    }),
  });
}

function createLocalWorkspace(transport: PageTransport, platform: PagePlatform) {
  const methods = LOCAL_WORKSPACE_METHODS.map((method) => {
    const channel = `local-workspace:${CHANNEL_NAMES[method] ?? toKebabCase(method)}`;
    const create = METHODS_WITHOUT_ARGUMENT.has(method) ? asks : sends;
    return [method, create(transport, channel)] as const;
  });
  const requests = Object.fromEntries(methods) as Record<LocalWorkspaceMethod, ReturnType<typeof sends>>;

  return Object.freeze({
    ...requests,
    setIdentityToken: (token: unknown) => requests.setIdentityToken({ token }),
    getPathForFile(file: unknown): string {
      try {
        return isFileObject(file) ? platform.getPathForFile(file) : '';
      } catch {
        return '';
      }
    },
  });
}

function isFileObject(value: unknown): boolean {
  return typeof value === 'object' && value !== null && 'arrayBuffer' in value;
}

function toKebabCase(name: string): string {
  return name.replaceAll(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
}
