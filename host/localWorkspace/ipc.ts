// Connects the local workspace with the page, which sends requests through channels, and with the rest of the host.
import type { IpcMain, WebContents } from 'electron';
import { isRecord } from '#shared/simpleValues.ts';
import { WORKSPACE_CHANNELS, type WorkspaceMethod } from '#shared/workspaceChannels.ts';
import type { WorkspaceAnswer, WorkspaceInput } from '#shared/workspaceRequests.ts';
import { findCallerRefusal, livePageOf } from '../common/callerCheck.ts';
import type { MainWindowSource } from '../common/platform.ts';
import {
  deleteFileTexts,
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
import type { OwnerRequest, WorkspaceRequest } from './store/records.ts';

/**
 * For some of the page's methods: the name of the store's operation that answers the request. The operation gets the
 * request together with the signed-in user, and checks the request.
 */
const STORE_OPERATIONS = {
  listWorkspaces: 'listWorkspaces',
  setConversationWorkspaceId: 'setConversationWorkspaceId',
  renameWorkspace: 'renameWorkspace',
  deleteWorkspace: 'deleteWorkspace',

  listFiles: 'listFiles',
  treeList: 'listWorkspaceTreeLevel',
  readDocumentByPath: 'readDocument',
  readBinaryDocumentByPath: 'readBinaryDocument',
  readDocumentById: 'readDocumentById',
  readBinaryDocumentById: 'readBinaryDocumentById',
  readFileBytesById: 'readFileBytesById',
  createDocument: 'createDocument',
  createBinaryDocument: 'createBinaryDocument',
  updateDocumentById: 'updateDocumentById',
  overwriteDocumentBytes: 'overwriteDocumentBytesById',
  renameDocument: 'renameDocument',
  deleteDocument: 'deleteDocument',

  listDocumentBackups: 'listBackupsWithPaths',
  restoreDocumentBackup: 'restoreDocumentBackup',
  cleanupDocumentBackups: 'cleanupDocumentBackups',
  deleteDocumentBackup: 'deleteDocumentBackup',

  listSessionAttachments: 'listSessionAttachments',
  removeSessionAttachment: 'removeSessionAttachment',
  moveSessionAttachmentToMyFile: 'moveSessionAttachmentToMyFile',
  cleanupSessionAttachments: 'cleanupSessionAttachments',

  'conversationCache.read': 'readConversationCache',
  'conversationCache.write': 'writeConversationCache',
  'conversationCache.delete': 'deleteConversationCache',
} as const satisfies { readonly [Method in WorkspaceMethod]?: OperationFor<Method> };

/**
 * These methods read the workspace's folder. The host first checks whether the folder can be reached, which may take
 * long. Methods that write don't wait for this check, because the application may be about to quit.
 */
const READING_METHODS: readonly string[] = [
  'treeList',
  'readDocumentByPath',
  'readBinaryDocumentByPath',
  'readDocumentById',
  'readBinaryDocumentById',
  'readFileBytesById',
] satisfies (keyof typeof STORE_OPERATIONS)[];

/**
 * These methods delete files or versions that can't be restored. `removeSessionAttachment` isn't one of them: the user
 * only takes a file out of a question. The texts of attached scans are deleted with the conversation.
 */
const FINAL_DELETIONS: readonly string[] = [
  'deleteDocumentBackup',
  'cleanupDocumentBackups',
  'cleanupSessionAttachments',
] satisfies (keyof typeof STORE_OPERATIONS)[];

type OwnedInput<Method extends WorkspaceMethod> = OwnerRequest & WorkspaceInput<Method>;
/** If an operation returns nothing, the page gets null. */
type AnswerFor<Result> = undefined extends Result ? null : Result;

/** The names of the store's operations that fit the method: they take exactly its fields and return its answer. */
type OperationFor<Method extends WorkspaceMethod> = {
  [Name in keyof LinkedWorkspaceStore]: LinkedWorkspaceStore[Name] extends (
    request: infer Taken,
  ) => infer Result
    ? [OwnedInput<Method>, keyof OwnedInput<Method>, keyof Taken, AnswerFor<Awaited<Result>>] extends [
        Taken,
        keyof Taken,
        keyof OwnedInput<Method>,
        WorkspaceAnswer<Method>,
      ]
      ? Name
      : never
    : never;
}[keyof LinkedWorkspaceStore];

function createStoreChannels({
  assertFolderAvailable,
  requireOwnerScope,
  requireStore,
}: LocalWorkspaceService) {
  const channels = Object.entries(STORE_OPERATIONS).map(([method, operation]) => [
    method,
    async (request: object) => {
      const runOperation = requireStore()[operation] as (request: object) => unknown;
      const createRequest = () => ({ ...request, ownerScope: requireOwnerScope() });
      if (READING_METHODS.includes(method)) await assertFolderAvailable(createRequest() as WorkspaceRequest);
      const ownedRequest = createRequest();
      // The texts are deleted first: if that fails, the file stays, and the user can try again.
      if (FINAL_DELETIONS.includes(method)) deleteFileTexts();
      return runOperation(ownedRequest);
    },
  ]);
  return Object.fromEntries(channels) as Required<Pick<Channels, keyof typeof STORE_OPERATIONS>>;
}

interface CacheState {
  /** The sign-in in which the disk or the database refused the last text. Null if the last text was stored. */
  refusedSignIn: number | null;
}

/** Called once when the application starts. Opens no files: `initLocalWorkspace` does that. */
export function createLocalWorkspaceHost(deps: LocalWorkspaceDeps) {
  let service: LocalWorkspaceService | null = null;
  const cacheState: CacheState = { refusedSignIn: null };
  const currentSignIn = () => service?.currentSignIn() ?? null;
  const entryPoints: Required<LocalWorkspaceEntryPoints> = {
    getDshLocalWorkspaceAccess: (): LocalWorkspaceAccess | null => service?.access() ?? null,
    findChanges: async (workspaceId) => service?.findChanges(workspaceId),
    notifyDshArtifactsWritten: (written) => service?.notifyArtifactsWritten(written),
  };
  return {
    ...entryPoints,
    /** The number of the current sign-in, or null after a sign-out. */
    currentSignIn,
    /**
     * True if the page couldn't store the last text of the signed-in user, for example because the disk is full. The page
     * tries again by itself.
     */
    hasUnstoredText: (): boolean =>
      cacheState.refusedSignIn !== null && cacheState.refusedSignIn === currentSignIn(),
    initLocalWorkspace(mainWindow: MainWindowSource): void {
      service = createLocalWorkspaceService(deps, mainWindow);
      registerLocalWorkspaceIpc(deps.shell.ipcMain, service, mainWindow, cacheState);
      registerLocalWorkspaceEntryPoints(entryPoints);
    },
    shutdownLocalWorkspace: async (): Promise<void> => service?.shutdown(),
  };
}

function registerLocalWorkspaceIpc(
  ipcMain: Pick<IpcMain, 'handle'>,
  service: LocalWorkspaceService,
  { getMainWindow, getTrustedRendererOrigin }: MainWindowSource,
  cacheState: CacheState,
): void {
  const storeChannels = createStoreChannels(service);
  const channels: Required<Channels> = {
    ...storeChannels,
    async 'conversationCache.write'(...request) {
      try {
        const answer = await storeChannels['conversationCache.write'](...request);
        cacheState.refusedSignIn = null;
        return answer;
      } catch (error) {
        // Errors of the system and the database have a code. The store's own errors have none: for example, the text
        // may be too long, or nobody is signed in.
        if ((error as NodeJS.ErrnoException).code) cacheState.refusedSignIn = service.currentSignIn();
        throw error;
      }
    },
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
  let arePreviewsRemoved = false;

  for (const method of Object.keys(WORKSPACE_CHANNELS) as WorkspaceMethod[]) {
    const handleRequest = channels[method] as (request: object, page: WebContents) => unknown;
    ipcMain.handle(WORKSPACE_CHANNELS[method], async (event, payload: unknown) => {
      if (findCallerRefusal(event, livePageOf(getMainWindow()), getTrustedRendererOrigin()) !== null) {
        throw new Error('untrusted IPC caller');
      }
      if (!arePreviewsRemoved) {
        // Old previews are removed at the page's first request and not earlier, so that the window opens without delay.
        arePreviewsRemoved = true;
        void removeEarlierPreviews(service.tempDir(), startedAt);
      }
      return (await handleRequest(isRecord(payload) ? payload : {}, event.sender)) ?? null;
    });
  }
}
