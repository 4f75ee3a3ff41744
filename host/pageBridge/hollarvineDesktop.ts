// `hollarvineDesktop`: the user's workspaces of case files, the host's caches and the sidebar browser.
import {
  LOCAL_WORKSPACE_CHANNELS,
  type LocalWorkspaceMethod,
  WORKSPACE_CHANNELS,
  WORKSPACE_PUSH_CHANNELS,
  type WorkspaceMethod,
  type WorkspacePush,
} from '../../src/services/dsh/workspaceChannels.ts';
import type { WorkspaceCall, WorkspaceNews } from '../../src/services/dsh/workspaceRequests.ts';
import { createShellCalls } from './shellCalls.ts';
import { asks, listens, type PageTransport, sends } from './transport.ts';

const METHODS_WITHOUT_ARGUMENT: ReadonlySet<WorkspaceMethod> = new Set<WorkspaceMethod>([
  'isAvailable',
  'deviceAgentStatus',
  'listWorkspaces',
  'pickWorkspaceFolder',
  'getBootstrapState',
  'mirrorOutboxStatus',
  'mirrorOutboxListWatchedConversations',
  'mirrorInboxStatus',
  'mirrorOutboxDeletionMarksRead',
  'resourceCache.stats',
]);

export interface PagePlatform {
  readonly name: string;
  /** The local path behind a file object that the user dropped or picked. */
  getPathForFile(file: unknown): string;
}

export function createHollarvineDesktopObject(transport: PageTransport, platform: PagePlatform) {
  const pushed = <Push extends WorkspacePush>(push: Push) =>
    listens<WorkspaceNews<Push>>(transport, WORKSPACE_PUSH_CHANNELS[push]);
  const request = <Method extends WorkspaceMethod>(method: Method) => requests(transport, method);
  const shell = createShellCalls(transport);

  return Object.freeze({
    platform: platform.name,
    isDesktop: true,
    onDshFileWritten: pushed('onDshFileWritten'),
    onLocalWorkspaceTreeChanged: pushed('onLocalWorkspaceTreeChanged'),
    onArtifactsWritten: pushed('onArtifactsWritten'),
    onTaskClaimedExecute: pushed('onTaskClaimedExecute'),
    onMirrorConversationRecreated: pushed('onMirrorConversationRecreated'),
    onMirrorConversationDeleted: pushed('onMirrorConversationDeleted'),
    onMirrorInboxUpdated: pushed('onMirrorInboxUpdated'),
    onMirrorInboxDeleted: pushed('onMirrorInboxDeleted'),
    onDownloadSaved: shell.hears('onDownloadSaved'),
    reportTaskExecuteResult: request('reportTaskExecuteResult'),
    localWorkspace: createLocalWorkspace(transport, platform),
    conversationCache: Object.freeze({
      read: request('conversationCache.read'),
      write: request('conversationCache.write'),
      delete: request('conversationCache.delete'),
    }),
    resourceCache: Object.freeze({
      read: request('resourceCache.read'),
      write: request('resourceCache.write'),
      invalidate: request('resourceCache.invalidate'),
      invalidatePrefix: request('resourceCache.invalidatePrefix'),
      stats: request('resourceCache.stats'),
    }),
    browserGuest: Object.freeze({
      acquire: shell.sends('browserGuest.acquire'),
      release: shell.sends('browserGuest.release'),
      onOpenRequested: shell.hears('browserGuest.onOpenRequested'),
    }),
  });
}

function requests<Method extends WorkspaceMethod>(
  transport: PageTransport,
  method: Method,
): WorkspaceCall<Method> {
  const create = METHODS_WITHOUT_ARGUMENT.has(method) ? asks : sends;
  return create(transport, WORKSPACE_CHANNELS[method]) as WorkspaceCall<Method>;
}

function createLocalWorkspace(transport: PageTransport, platform: PagePlatform) {
  const names = Object.keys(LOCAL_WORKSPACE_CHANNELS) as LocalWorkspaceMethod[];
  const methods = Object.fromEntries(names.map((method) => [method, requests(transport, method)])) as {
    readonly [Method in LocalWorkspaceMethod]: WorkspaceCall<Method>;
  };

  return Object.freeze({
    ...methods,
    setIdentityToken: (token: string) => methods.setIdentityToken({ token }),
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
