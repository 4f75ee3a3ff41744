// Types and helpers for the tasks that the cloud has queued for this PC.
import { isRecord, toText } from '#shared/simpleValues.ts';
import type { RequiredFile } from '#shared/workspaceCopies.ts';
import type { PublicWorkspace } from '#shared/workspaceRecords.ts';
import type { Clock } from '../../common/clock.ts';
import type { LinkedWorkspaceStore } from '../linked-workspace-store.ts';
import type { CloudAccess } from './cloudAccess.ts';

export type WorkspaceStore = Pick<
  LinkedWorkspaceStore,
  | 'listWorkspaces'
  | 'resolveWorkspaceRecordedRoot'
  | 'listEntries'
  | 'listFiles'
  | 'findFilesByName'
  | 'readDocumentById'
  | 'readFileBytesById'
  | 'createDocument'
  | 'createBinaryDocument'
  | 'importFileFromBytes'
  | 'unlinkWorkspaceCloudBinding'
  | 'setConversationWorkspaceId'
>;

export interface ServerFileReference {
  readonly workspaceFileId: string;
  readonly fileName: string;
}

export interface LocalWorkspaceTask {
  readonly taskId: string;
  readonly claimToken: unknown;
  readonly conversationId: string;
  readonly conversationWorkspaceId: string;
  readonly localWorkspaceId: string;
  readonly instruction: Readonly<Record<string, unknown>>;
  readonly requiredFileRefs: readonly RequiredFile[];
  readonly serverFileRefs: readonly ServerFileReference[];
  readonly conversationSelection: Readonly<Record<string, unknown>>;
}

/** Decides what the cloud may get of the user's files. */
export interface FileRelease {
  /** True if the user's settings let the assistant read files. He may be away from this computer, so he isn't asked. */
  isReadable(): boolean;
  /** Masks phone numbers and other personal data. */
  mask(text: string): string;
}

export interface TaskContext {
  readonly store: WorkspaceStore;
  readonly fileRelease: FileRelease;
  readonly clock: Clock;
  readonly log: (message: string) => void;
  deviceId(): string;
}

/** Thrown if a task can't be carried out. The message is shown to the user. */
export class TaskFailure extends Error {
  override readonly name = 'TaskFailure';
  readonly errorCode: string;

  constructor(errorCode: string, message: string) {
    super(message);
    this.errorCode = errorCode;
  }
}

export function readTasks(data: unknown): LocalWorkspaceTask[] {
  return recordsIn(data).map((task) => ({
    taskId: toText(task.task_id),
    claimToken: task.claim_token,
    conversationId: toText(task.conversation_id),
    conversationWorkspaceId: toText(task.conversation_workspace_id),
    localWorkspaceId: toText(task.local_workspace_id),
    instruction: isRecord(task.instruction) ? task.instruction : { type: 'chat', text: '' },
    requiredFileRefs: recordsIn(task.required_file_refs) as unknown as RequiredFile[],
    serverFileRefs: recordsIn(task.server_file_refs).map((reference) => ({
      workspaceFileId: toText(reference.workspace_file_id).trim(),
      fileName: toText(reference.file_name),
    })),
    conversationSelection: isRecord(task.conversation_selection) ? task.conversation_selection : {},
  }));
}

/** Returns the list's items that are objects. If the value isn't a list, returns an empty one. */
export function recordsIn(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

export function buildTaskPath(
  { taskId }: Pick<LocalWorkspaceTask, 'taskId'>,
  action: 'events' | 'complete',
): string {
  return `/local-workspace-tasks/${encodeURIComponent(taskId)}/${action}`;
}

/** Shows the task's progress on the web. Throws if the user has signed out or the workspace is no longer shared. */
export async function reportProgress(
  context: TaskContext,
  cloudAccess: CloudAccess,
  task: LocalWorkspaceTask,
  message: string,
): Promise<void> {
  const event = { device_id: context.deviceId(), claim_token: task.claimToken, status: 'running', message };
  await cloudAccess.post(buildTaskPath(task, 'events'), event).catch(() => {});
  cloudAccess.ensureCurrent();
  workspaceOf(context, cloudAccess, task);
}

/** Leaves out workspaces that aren't shared: the cloud must not even get their names. */
export function listSharedWorkspaces(store: WorkspaceStore, ownerScope: string): PublicWorkspace[] {
  return store.listWorkspaces({ ownerScope }).filter(({ shared }) => shared !== false);
}

/** Returns the task's workspace. Throws if the workspace was deleted or is no longer shared. */
export function workspaceOf(
  { store }: TaskContext,
  { ownerScope }: CloudAccess,
  { localWorkspaceId }: LocalWorkspaceTask,
): PublicWorkspace {
  const workspace = store.listWorkspaces({ ownerScope }).find(({ id }) => id === localWorkspaceId);
  if (!workspace) throw new TaskFailure('failed_workspace_unavailable', '本机工作空间不存在或已删除');
  if (workspace.shared === false)
    throw new TaskFailure('failed_workspace_unavailable', '这个工作空间已停止与云端同步');
  return workspace;
}

/** Whether the workspace's folder can be read. */
export function isRootAvailable(store: WorkspaceStore, ownerScope: string, workspaceId: string): boolean {
  try {
    store.listEntries({ ownerScope, workspaceId, limit: 1 });
    return true;
  } catch {
    return false;
  }
}
