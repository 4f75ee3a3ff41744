// What the host tells of the copies that shared workspaces have in the user's cloud account: turns on their way there,
// messages that were written there, files, and this computer as a device of the account.
import type { UserFileArea } from './workspaceRecords.ts';

/** The name under which the web shows a file: a cloud workspace has no folders. */
export const cloudFileNameOf = (relativePath: string): string => relativePath.replaceAll('/', '／');

/** Of a loop between this computer and the cloud. */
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
  /** In this run. */
  readonly sentCount: number;
  /** Null while the loop has no user, as are the metrics. */
  readonly counts: Readonly<Record<SendStatus, number>> | null;
  readonly metrics: OutboxMetrics | null;
}

export interface OutboxMetrics {
  /** Null while nothing waits. */
  readonly pendingOldestCreatedAtMs: number | null;
  readonly pendingOldestWaitMs: number | null;
  readonly attemptsPending: number;
  readonly attemptsTotal: number;
  /** How often the cloud held a newer version already. */
  readonly staleRejectsTotal: number;
}

/** A row that waits for nothing any more, by the names of its columns. */
export interface TerminalRowDigest {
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
  /** The last turn that the deletion in the cloud covers; null covers all. */
  readonly cloudDeletedThroughTurnSeq: number | null;
  readonly localDeletedAtMs: number | null;
  readonly updatedAtMs: number;
}

export interface InboxStatus extends SyncLoopStatus {
  /** In this run. */
  readonly pulledCount: number;
  readonly targets: readonly InboxTarget[];
}

/** A cloud conversation that is followed. */
export interface InboxTarget {
  readonly serverConversationId: string;
  readonly dshcConversationId: string;
  readonly serverWorkspaceId: string;
  readonly localWorkspaceId: string;
  /** The next pull asks for what came after it. */
  readonly lastSyncSeq: number;
  readonly serverSyncSeqSeen: number;
  readonly shared: boolean;
  /** The conversation is gone in the cloud. */
  readonly stopped: boolean;
  /** Failed pulls in a row. */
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

/** Which cloud copy belongs to a file. */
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
  /** What the file held when its copy went: until it changes, it isn't sent again. */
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

/** What a conversation in the cloud belongs to. */
export interface ConversationCopy {
  readonly serverConversationId: string;
  readonly dshcConversationId?: string;
  readonly serverWorkspaceId?: string;
  readonly localWorkspaceId?: string;
}

/** A turn to be copied to the cloud. */
export interface FinishedTurn extends Partial<ConversationCopy> {
  readonly turnId: string;
  readonly operationId?: string;
  readonly taskId?: string;
  /** A higher one takes the place of what was handed over before. */
  readonly resultVersion: number;
  readonly statusKind: 'completed' | 'failed_placeholder_replaced';
  /** Counted from 1. */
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
  /** What the instruction calls it, where another file had that name here. */
  readonly file_name?: string;
}

export interface ReceiptFile {
  readonly artifact_id: string;
  readonly name?: string;
}

/** How such a task has ended on the page. */
export interface TaskReceipt {
  readonly task_id: string;
  /** Any other leaves the task to the host. */
  readonly status?: 'local-done' | 'local-failed' | (string & {});
  readonly assistant_message?: string;
  /** Of an answer that was copied to the cloud already. */
  readonly assistant_message_id?: string;
  readonly artifacts?: readonly ReceiptFile[];
  readonly error_code?: string;
  readonly error_message?: string;
}
