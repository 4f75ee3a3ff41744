// The page's `hollarvineDesktop` object: requests about workspaces, caches and the sidebar browser.
import {
  LOCAL_WORKSPACE_CHANNELS,
  type LocalWorkspaceMethod,
  WORKSPACE_CHANNELS,
  WORKSPACE_PUSH_CHANNELS,
  type WorkspaceMethod,
  type WorkspacePush,
} from '#shared/workspaceChannels.ts';
import type { WorkspaceCall, WorkspacePushPayload } from '#shared/workspaceRequests.ts';
import { createShellCalls } from './shellCalls.ts';
import { createMethod, createMethodWithInput, createPushHook, type PageTransport } from './transport.ts';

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
  /** Returns the path of a file that the user has chosen or dropped on the page. */
  getPathForFile(file: unknown): string;
}

export function createHollarvineDesktopObject(transport: PageTransport, platform: PagePlatform) {
  const pushHookFor = <Push extends WorkspacePush>(push: Push) =>
    createPushHook<WorkspacePushPayload<Push>>(transport, WORKSPACE_PUSH_CHANNELS[push]);
  const methodFor = <Method extends WorkspaceMethod>(method: Method) =>
    createWorkspaceMethod(transport, method);
  const shell = createShellCalls(transport);

  return Object.freeze({
    platform: platform.name,
    isDesktop: true,
    onDshFileWritten: pushHookFor('onDshFileWritten'),
    onLocalWorkspaceTreeChanged: pushHookFor('onLocalWorkspaceTreeChanged'),
    onArtifactsWritten: pushHookFor('onArtifactsWritten'),
    onTaskClaimedExecute: pushHookFor('onTaskClaimedExecute'),
    onMirrorConversationRecreated: pushHookFor('onMirrorConversationRecreated'),
    onMirrorConversationDeleted: pushHookFor('onMirrorConversationDeleted'),
    onMirrorInboxUpdated: pushHookFor('onMirrorInboxUpdated'),
    onMirrorInboxDeleted: pushHookFor('onMirrorInboxDeleted'),
    onDownloadSaved: shell.pushHookFor('onDownloadSaved'),
    reportTaskExecuteResult: methodFor('reportTaskExecuteResult'),
    localWorkspace: createLocalWorkspaceObject(transport, platform),
    conversationCache: Object.freeze({
      read: methodFor('conversationCache.read'),
      write: methodFor('conversationCache.write'),
      delete: methodFor('conversationCache.delete'),
    }),
    resourceCache: Object.freeze({
      read: methodFor('resourceCache.read'),
      write: methodFor('resourceCache.write'),
      invalidate: methodFor('resourceCache.invalidate'),
      invalidatePrefix: methodFor('resourceCache.invalidatePrefix'),
      stats: methodFor('resourceCache.stats'),
    }),
    browserGuest: Object.freeze({
      acquire: shell.methodWithInputFor('browserGuest.acquire'),
      release: shell.methodWithInputFor('browserGuest.release'),
      onOpenRequested: shell.pushHookFor('browserGuest.onOpenRequested'),
    }),
  });
}

function createWorkspaceMethod<Method extends WorkspaceMethod>(
  transport: PageTransport,
  method: Method,
): WorkspaceCall<Method> {
  const create = METHODS_WITHOUT_ARGUMENT.has(method) ? createMethod : createMethodWithInput;
  return create(transport, WORKSPACE_CHANNELS[method]) as WorkspaceCall<Method>;
}

function createLocalWorkspaceObject(transport: PageTransport, platform: PagePlatform) {
  const names = Object.keys(LOCAL_WORKSPACE_CHANNELS) as LocalWorkspaceMethod[];
  const methods = Object.fromEntries(
    names.map((method) => [method, createWorkspaceMethod(transport, method)]),
  ) as {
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
