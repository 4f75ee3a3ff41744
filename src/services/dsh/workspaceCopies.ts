// Types for the cloud copies of shared workspaces: turns that are sent to the cloud, messages that were written there,
// files, and this computer as a device of the user's account.
import type { UserFileArea } from './workspaceRecords.ts';

/** Returns the file's name in the cloud. Cloud workspaces have no folders, so the name contains the whole path. */
export const cloudFileNameOf = (relativePath: string): string => relativePath.replaceAll('/', '／');

/** The state of a loop that copies data between this computer and the cloud. */
export type SyncLoopState = 'stopped' | 'idle' | 'sending' | 'paused_auth' | 'paused_no_identity';

interface SyncLoopStatus {
  readonly state: SyncLoopState;
  readonly pauseReason: string;
  readonly lastError: string;
}

export const SEND_STATUSES = [
  'pending',
  'synced',
  'terminal_skipped',
  'terminal_error',
  'conflicted',
  'exhausted',
] as const;
export type SendStatus = (typeof SEND_STATUSES)[number];

export interface OutboxStatus extends SyncLoopStatus {
  /** How many rows were sent since the application started. */
  readonly sentCount: number;
  /** `counts` and `metrics` are null while nobody is signed in. */
  readonly counts: Readonly<Record<SendStatus, number>> | null;
  readonly metrics: OutboxMetrics | null;
}

export interface OutboxMetrics {
  /**
   * When the oldest row that waits to be sent was created. If none waits, this time and `pendingOldestWaitMs` are null.
   */
  readonly pendingOldestCreatedAtMs: number | null;
  readonly pendingOldestWaitMs: number | null;
  readonly attemptsPending: number;
  readonly attemptsTotal: number;
  /** How often the cloud refused a turn because it already had a newer version. */
  readonly staleRejectsTotal: number;
}

/** A row of the outbox that is no longer waiting to be sent. The fields are named like the database columns. */
export interface TerminalOutboxRow {
  readonly id: number;
  readonly kind: 'mirror_turn' | 'task_receipt';
  readonly turn_id: string;
  readonly operation_id: string;
  readonly task_id: string;
  readonly result_version: number;
  readonly send_status: Exclude<SendStatus, 'pending'>;
  readonly attempts: number;
  readonly last_error_code: string | null;
  readonly last_ack: string | null;
  readonly assistant_message_id: string | null;
  readonly updated_at_ms: number;
}

/** A conversation with tasks from the web. The page checks whether all its turns have been copied to the cloud. */
export interface WatchedConversation {
  readonly dshcConversationId: string;
  readonly serverConversationId: string;
  readonly serverWorkspaceId: string;
  readonly localWorkspaceId: string;
  readonly lastTaskId: string;
  readonly updatedAtMs: number;
}

export interface TurnDigest {
  readonly turnId: string;
  readonly operationId: string;
  readonly resultVersion: number;
  readonly contentDigest: string;
  readonly sendStatus: SendStatus;
  readonly assistantMessageId: string;
}

export interface DeletionMark {
  readonly dshcConversationId: string;
  readonly cloudMirrorConversationId: string;
  readonly cloudDeletedAtMs: number | null;
  /**
   * The deletion in the cloud applies to the turns up to this number. Null until the page has determined the number:
   * until then, the conversation isn't copied.
   */
  readonly cloudDeletedThroughTurnSeq: number | null;
  readonly localDeletedAtMs: number | null;
  readonly updatedAtMs: number;
}

export interface InboxStatus extends SyncLoopStatus {
  /** How many changes were fetched since the application started. */
  readonly pulledCount: number;
  readonly targets: readonly InboxTarget[];
}

/** A cloud conversation whose changes are fetched. */
export interface InboxTarget {
  readonly serverConversationId: string;
  readonly dshcConversationId: string;
  readonly serverWorkspaceId: string;
  readonly localWorkspaceId: string;
  /** The next request asks for changes after this number. */
  readonly lastSyncSeq: number;
  readonly serverSyncSeqSeen: number;
  readonly shared: boolean;
  /** True if the conversation no longer exists in the cloud. */
  readonly stopped: boolean;
  /** How many downloads of this conversation have failed in a row, counted up to 3. */
  readonly attempts: number;
  readonly nextRetryAtMs: number;
  readonly lastError: string;
  readonly updatedAtMs: number;
}

/** A message of a conversation in the cloud. */
export interface InboxEvent {
  readonly kind: 'upsert';
  readonly syncSeq: number;
  readonly messageId: string;
  readonly role: string;
  readonly createdAt: string;
  readonly requestId: string;
  readonly resultVersion: number | null;
  readonly contentDigest: string;
  readonly content: string;
  readonly citations: unknown;
  readonly metadata: Readonly<Record<string, unknown>>;
  readonly updatedAtMs: number;
}

/** Assigns a cloud copy to the local file from which it was made. */
export interface FileMirrorMapping {
  readonly localFileId: string;
  readonly conversationWorkspaceId: string;
  readonly workspaceFileId: string;
  readonly area: UserFileArea;
  readonly fileName: string;
  readonly syncedDigest: string;
  readonly syncedContentVersion: number | null;
  readonly updatedAtMs: number;
}

export interface CloudDeletedRecord {
  readonly localFileId: string;
  readonly conversationWorkspaceId: string;
  readonly cloudWorkspaceFileId: string;
  readonly area: UserFileArea;
  readonly fileName: string;
  /** The digest of the content that was sent last. The file isn't sent again until its content changes. */
  readonly lastSyncedDigest: string;
  readonly cloudDeletedAtMs: number;
  readonly updatedAtMs: number;
}

export interface DeviceStatus {
  readonly enabled: boolean;
  readonly device_id: string | null;
  readonly session_id: string | null;
  readonly registered: boolean;
  readonly last_error: string | null;
  readonly pending_reports: number;
}

/** A cloud conversation, with the local conversation and the workspaces to which it belongs. */
export interface ConversationCopyIds {
  readonly serverConversationId: string;
  readonly dshcConversationId?: string;
  readonly serverWorkspaceId?: string;
  readonly localWorkspaceId?: string;
}

/** A turn to be copied to the cloud. */
export interface FinishedTurn extends Partial<ConversationCopyIds> {
  readonly turnId: string;
  readonly operationId?: string;
  readonly taskId?: string;
  /** If the same turn is handed over again with a higher version, it replaces the earlier one. */
  readonly resultVersion: number;
  readonly statusKind: 'completed' | 'failed_placeholder_replaced';
  /** The position of the turn in its conversation, counted from 1. */
  readonly turnSeq?: number;
  readonly question: string;
  readonly answer: string;
  readonly title?: string;
  readonly citations?: readonly unknown[];
  readonly assistantMetadata?: object;
  readonly documentArtifacts?: readonly unknown[];
}

/** An instruction that the user has written on the web for this computer. */
export interface ClaimedTask {
  readonly task_id: string;
  readonly conversation_id: string;
  readonly conversation_workspace_id: string;
  readonly local_workspace_id: string;
  readonly instruction: { readonly text?: unknown };
  readonly required_file_refs: readonly RequiredFile[];
}

export interface RequiredFile {
  readonly local_file_id: string;
  readonly purpose: string;
  /** The file's name on the web, if the local copy got another name. */
  readonly file_name?: string;
}

export interface ReceiptFile {
  readonly artifact_id: string;
  readonly name?: string;
}

/** The page's report on how a task from the web has ended. */
export interface TaskReceipt {
  readonly task_id: string;
  /** With any other status, the host does the task itself. */
  readonly status?: 'local-done' | 'local-failed' | (string & {});
  readonly assistant_message?: string;
  /** The id of the answer in the cloud, if the answer has already been copied there. */
  readonly assistant_message_id?: string;
  readonly artifacts?: readonly ReceiptFile[];
  readonly error_code?: string;
  readonly error_message?: string;
}
