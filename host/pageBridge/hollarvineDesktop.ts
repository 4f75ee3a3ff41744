// `hollarvineDesktop`: the user's workspaces of case files, the host's caches and the sidebar browser.
import { SHELL_CHANNELS, SHELL_PUSH_CHANNELS } from '../../src/services/dsh/shellChannels.ts';
import {
  LOCAL_WORKSPACE_CHANNELS,
  type LocalWorkspaceMethod,
  WORKSPACE_CHANNELS,
  WORKSPACE_PUSH_CHANNELS,
} from '../../src/services/dsh/workspaceChannels.ts';
import { asks, listens, type PageTransport, sends } from './transport.ts';

const METHODS_WITHOUT_ARGUMENT: ReadonlySet<string> = new Set<LocalWorkspaceMethod>([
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
    onDshFileWritten: pushedOn(WORKSPACE_PUSH_CHANNELS.onDshFileWritten),
    onLocalWorkspaceTreeChanged: pushedOn(WORKSPACE_PUSH_CHANNELS.onLocalWorkspaceTreeChanged),
    onArtifactsWritten: pushedOn(WORKSPACE_PUSH_CHANNELS.onArtifactsWritten),
    onTaskClaimedExecute: pushedOn(WORKSPACE_PUSH_CHANNELS.onTaskClaimedExecute),
    onMirrorConversationRecreated: pushedOn(WORKSPACE_PUSH_CHANNELS.onMirrorConversationRecreated),
    onMirrorConversationDeleted: pushedOn(WORKSPACE_PUSH_CHANNELS.onMirrorConversationDeleted),
    onMirrorInboxUpdated: pushedOn(WORKSPACE_PUSH_CHANNELS.onMirrorInboxUpdated),
    onMirrorInboxDeleted: pushedOn(WORKSPACE_PUSH_CHANNELS.onMirrorInboxDeleted),
    onDownloadSaved: pushedOn(SHELL_PUSH_CHANNELS.onDownloadSaved),
    reportTaskExecuteResult: sends(transport, WORKSPACE_CHANNELS.reportTaskExecuteResult),
    localWorkspace: createLocalWorkspace(transport, platform),
    conversationCache: Object.freeze({
      read: sends(transport, WORKSPACE_CHANNELS['conversationCache.read']),
      write: sends(transport, WORKSPACE_CHANNELS['conversationCache.write']),
      delete: sends(transport, WORKSPACE_CHANNELS['conversationCache.delete']),
    }),
    resourceCache: Object.freeze({
      read: sends(transport, WORKSPACE_CHANNELS['resourceCache.read']),
      write: sends(transport, WORKSPACE_CHANNELS['resourceCache.write']),
      invalidate: sends(transport, WORKSPACE_CHANNELS['resourceCache.invalidate']),
      invalidatePrefix: sends(transport, WORKSPACE_CHANNELS['resourceCache.invalidatePrefix']),
      stats: asks(transport, WORKSPACE_CHANNELS['resourceCache.stats']),
    }),
    browserGuest: Object.freeze({
      acquire: sends(transport, SHELL_CHANNELS['browserGuest.acquire']),
      release: sends(transport, SHELL_CHANNELS['browserGuest.release']),
      onOpenRequested: pushedOn(SHELL_PUSH_CHANNELS['browserGuest.onOpenRequested']),
    }),
  });
}

function createLocalWorkspace(transport: PageTransport, platform: PagePlatform) {
  const methods = Object.entries(LOCAL_WORKSPACE_CHANNELS).map(([method, channel]) => {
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
