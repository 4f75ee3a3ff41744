// Starts the parts that synchronise the local workspaces with the user's cloud account. If a part's database can't be
// opened, the application runs without that part.
import type { WorkspacePush } from '#shared/workspaceChannels.ts';
import type { WorkspacePushPayload } from '#shared/workspaceRequests.ts';
import { errorText } from '../../common/errorText.ts';
import type { SyncStoreOptions } from '../cloudSync/syncDatabase.ts';
import type { FindWorkspace } from '../cloudSync/syncLoop.ts';
import { type FileRelease, LocalDeviceAgent } from '../device-agent.ts';
import type { LinkedWorkspaceStore } from '../linked-workspace-store.ts';
import { MirrorInboxPuller, MirrorInboxStore } from '../mirror-inbox.ts';
import { MirrorOutboxSender, MirrorOutboxStore } from '../mirror-outbox.ts';
import { WorkspaceFileMirrorStore } from '../workspace-file-mirror.ts';
import type { Desktop } from './desktop.ts';

/** Tests replace these classes, so that nothing is sent to the cloud. */
export const SYNC_PARTS = {
  MirrorOutboxStore,
  MirrorOutboxSender,
  MirrorInboxStore,
  MirrorInboxPuller,
  WorkspaceFileMirrorStore,
  LocalDeviceAgent,
};
export type SyncParts = typeof SYNC_PARTS;

/**
 * A sender or puller is null whenever its store is null. `deviceAgent` depends on the workspace
 * store instead, so it can exist without any of these databases.
 */
export interface RunningSync {
  readonly outboxStore: MirrorOutboxStore | null;
  readonly outboxSender: MirrorOutboxSender | null;
  readonly inboxStore: MirrorInboxStore | null;
  readonly inboxPuller: MirrorInboxPuller | null;
  readonly fileMirrorStore: WorkspaceFileMirrorStore | null;
  readonly deviceAgent: LocalDeviceAgent | null;
}

export interface SyncContext {
  readonly storeOptions: SyncStoreOptions;
  /** Null if the store couldn't be opened. The device agent doesn't start then. */
  readonly workspaceStore: LinkedWorkspaceStore | null;
  readonly findWorkspace: FindWorkspace;
  readonly desktop: Pick<Desktop, 'push' | 'announce'>;
  readonly fileRelease: FileRelease;
  isFolderThere(folder: string): Promise<boolean>;
  readonly broadcastArtifactsWritten: (notice: WorkspacePushPayload<'onArtifactsWritten'>) => void;
  now(): number;
}

/**
 * Opens each database before creating the part that uses it, and the outbox before the inbox and
 * the device agent, because their callbacks write to it. The sender and the puller are started
 * here; for the device agent, only the constructor is called.
 */
export function startSync(syncParts: SyncParts, context: SyncContext): RunningSync {
  const { storeOptions, findWorkspace } = context;
  // Both functions are called without `desktop`, so they must not rely on `this`.
  const { push, announce } = context.desktop;
  const createLog = (prefix: string) => (message: string) => console.info(`${prefix} ${message}`);
  // `Push` ties the listener's name to its payload type, so a notice of the wrong kind doesn't
  // compile.
  const createAnnouncer =
    <Push extends WorkspacePush>(listener: Push, subject: string) =>
    (notice: WorkspacePushPayload<Push>) =>
      announce(listener, notice, subject);

  const outboxStore = openSyncStore(
    syncParts.MirrorOutboxStore,
    storeOptions,
    '[mirror-outbox] 外发队列初始化失败，跨重启续投不可用（本次运行回落内存语义）',
  );
  // A null store makes the sender null too, and the later `?.` calls on it do nothing.
  const outboxSender =
    outboxStore &&
    new syncParts.MirrorOutboxSender({
      store: outboxStore,
      log: createLog('[mirror-outbox]'),
      findWorkspace,
      onConversationRecreated: createAnnouncer(
        'onMirrorConversationRecreated',
        '[mirror-outbox] conversation-recreated',
      ),
      onConversationDeleted: createAnnouncer(
        'onMirrorConversationDeleted',
        '[mirror-outbox] conversation-deleted',
      ),
    });
  outboxSender?.start();

  const inboxStore = openSyncStore(
    syncParts.MirrorInboxStore,
    storeOptions,
    '[mirror-inbox] 下行缓存初始化失败，本会话下行拉取不可用',
  );
  const inboxPuller =
    inboxStore &&
    new syncParts.MirrorInboxPuller({
      store: inboxStore,
      log: createLog('[mirror-inbox]'),
      findWorkspace,
      // Copies a deletion reported by the inbox into the outbox's database. The recorded time is
      // the local clock's at this moment. A failed write is ignored, so that it doesn't disturb
      // the inbox.
      noteDeletionMark({ ownerScope, dshcConversationId, serverConversationId }) {
        try {
          outboxStore?.upsertDeletionMark({
            ownerScope,
            dshcConversationId,
            cloudDeletedAtMs: context.now(),
            cloudMirrorConversationId: serverConversationId,
          });
        } catch {}
      },
      onEventsAbsorbed: createAnnouncer('onMirrorInboxUpdated', '[mirror-inbox] absorbed'),
      onConversationDeleted: createAnnouncer('onMirrorInboxDeleted', '[mirror-inbox] conversation-deleted'),
    });
  inboxPuller?.start();

  // No worker is created for this store: it is opened here, handed to the caller and closed by
  // `stopSync`.
  const fileMirrorStore = openSyncStore(
    syncParts.WorkspaceFileMirrorStore,
    storeOptions,
    '[workspace-file-mirror] 文件镜像库初始化失败，文件身份映射/删除状态桥面不可用',
  );

  const deviceAgent =
    context.workspaceStore &&
    new syncParts.LocalDeviceAgent({
      store: context.workspaceStore,
      fileRelease: context.fileRelease,
      isFolderThere: context.isFolderThere,
      stateDir: storeOptions.baseDir,
      log: createLog('[device-agent]'),
      onCloudAnswer: () => outboxSender?.noteCloudAnswer(),
      onArtifactsWritten: context.broadcastArtifactsWritten,
      onTaskClaimedExecute: (task) => push('onTaskClaimedExecute', task),
      // Stores the receipt before waking the sender, which could otherwise look too early and find
      // nothing. If storing fails, the sender isn't woken, and the error goes to the log instead
      // of the device agent.
      onReportDeadLetter(report) {
        try {
          outboxStore?.enqueueTaskReceipt(report);
          outboxSender?.nudge();
        } catch (error) {
          console.warn(`[mirror-outbox] 任务回执死信入队失败 task_id=${report.taskId}: ${errorText(error)}`);
        }
      },
      // Once a report has been delivered, a receipt queued for the same owner and task is no
      // longer needed. If removing it fails, the error is dropped.
      onReportDelivered(taskId, ownerScope) {
        try {
          outboxStore?.removeTaskReceipts({ ownerScope, taskId });
        } catch {}
      },
    });

  return { outboxStore, outboxSender, inboxStore, inboxPuller, fileMirrorStore, deviceAgent };
}

/** An encrypted database that belongs to one part of the synchronisation. */
interface SyncStore {
  initialize(): void;
  close(): void;
}

/** Returns null if the database can't be opened. */
function openSyncStore<Store extends SyncStore>(
  StoreClass: new (options: SyncStoreOptions) => Store,
  options: SyncStoreOptions,
  errorPrefix: string,
): Store | null {
  // The constructor is inside the `try` as well, so an error there also costs only this one part.
  try {
    const store = new StoreClass(options);
    store.initialize();
    return store;
  } catch (error) {
    console.error(`${errorPrefix}：${errorText(error)}`);
    return null;
  }
}

/**
 * Stops the outbox and the inbox, without waiting for running requests. Closes all databases of the synchronisation.
 */
export function stopSync({
  outboxSender,
  outboxStore,
  inboxPuller,
  inboxStore,
  fileMirrorStore,
}: RunningSync): void {
  // Each worker stops before its database closes, so that it doesn't begin new work on a closed
  // one. `deviceAgent` isn't touched here.
  outboxSender?.stop();
  closeQuietly(outboxStore);
  inboxPuller?.stop();
  closeQuietly(inboxStore);
  closeQuietly(fileMirrorStore);
}

/**
 * Swallows the error, because a failed close must not keep the remaining databases open. Null
 * stands for a database that couldn't be opened.
 */
function closeQuietly(store: SyncStore | null): void {
  try {
    store?.close();
  } catch {}
}
