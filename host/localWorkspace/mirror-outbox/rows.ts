// The rows of the outbox: their types, how they are decrypted, and how long a row waits between two tries.
import { isRecord, isWholeNumber, parseJson } from '#shared/simpleValues.ts';
import type { SendStatus } from '#shared/workspaceCopies.ts';
import type { SealedDatabase } from '../sealedDatabase.ts';

export type TerminalSendStatus = Exclude<SendStatus, 'pending'>;

/** The statuses of failed rows. The latest of these rows are kept for diagnosis. */
export const TRACE_SEND_STATUSES = [
  'conflicted',
  'exhausted',
  'terminal_error',
] as const satisfies SendStatus[];

export const OUTBOX_RETRY_DELAYS_MS: readonly number[] = [5_000, 15_000, 30_000, 60_000, 120_000, 300_000];
export const LONGEST_RETRY_DELAY_MS = Math.max(...OUTBOX_RETRY_DELAYS_MS);

/** Returns how long to wait after a failed try, or null after too many. `attempt` is 0 for the first failure. */
export function outboxRetryDelayMs(attempt: unknown): number | null {
  return isWholeNumber(attempt, 0) ? (OUTBOX_RETRY_DELAYS_MS[attempt] ?? null) : null;
}

export interface MirrorOutboxRow {
  readonly id: number;
  readonly kind: 'mirror_turn' | 'task_receipt';
  readonly turnId: string;
  readonly operationId: string;
  readonly taskId: string;
  readonly resultVersion: number;
  readonly contentDigest: string;
  readonly statusKind: string;
  readonly localWorkspaceId: string;
  readonly serverWorkspaceId: string;
  readonly dshcConversationId: string;
  readonly serverConversationId: string;
  readonly question: string;
  readonly answer: string;
  readonly metadata: Readonly<Record<string, unknown>>;
  /** The content of a task report. Null for a turn, or if the content can't be read. */
  readonly payload: unknown;
  readonly sendStatus: SendStatus;
  readonly attempts: number;
  readonly nextRetryAtMs: number;
  readonly lastErrorCode: string;
  readonly lastAck: string;
  readonly assistantMessageId: string;
  /**
   * Set if a cloud conversation was created for this row. If that conversation disappears, the row doesn't get another
   * one.
   */
  readonly recreatedAtMs: number | null;
  readonly turnSeq: number | null;
  readonly createdAtMs: number;
  readonly updatedAtMs: number;
}

export interface StoredRow {
  readonly id: number;
  readonly owner_scope_hash: string;
  readonly kind: MirrorOutboxRow['kind'];
  readonly turn_id: string;
  readonly operation_id: string;
  readonly task_id: string;
  readonly result_version: number;
  readonly content_digest: string;
  readonly status_kind: string;
  readonly local_workspace_id: string;
  readonly server_workspace_id: string;
  readonly dshc_conversation_id: string;
  readonly server_conversation_id: string;
  readonly question_enc: Uint8Array;
  readonly answer_enc: Uint8Array;
  readonly metadata_enc: Uint8Array | null;
  readonly payload_enc: Uint8Array | null;
  readonly send_status: SendStatus;
  readonly attempts: number;
  readonly next_retry_at_ms: number;
  readonly last_error_code: string | null;
  readonly last_ack: string | null;
  readonly assistant_message_id: string | null;
  readonly recreated_at_ms: number | null;
  readonly created_at_ms: number;
  readonly updated_at_ms: number;
  readonly turn_seq: number | null;
}

/** Decrypts a row. Throws if the question or the answer can't be decrypted. */
export function publicRow(row: StoredRow, database: SealedDatabase): MirrorOutboxRow {
  const metadata = readSealedJson(row.metadata_enc, database);
  return {
    id: row.id,
    kind: row.kind,
    turnId: row.turn_id,
    operationId: row.operation_id,
    taskId: row.task_id,
    resultVersion: row.result_version,
    contentDigest: row.content_digest,
    statusKind: row.status_kind,
    localWorkspaceId: row.local_workspace_id,
    serverWorkspaceId: row.server_workspace_id,
    dshcConversationId: row.dshc_conversation_id,
    serverConversationId: row.server_conversation_id,
    question: database.unseal(row.question_enc),
    answer: database.unseal(row.answer_enc),
    metadata: isRecord(metadata) ? metadata : {},
    payload: readSealedJson(row.payload_enc, database) ?? null,
    sendStatus: row.send_status,
    attempts: row.attempts,
    nextRetryAtMs: row.next_retry_at_ms,
    lastErrorCode: row.last_error_code ?? '',
    lastAck: row.last_ack ?? '',
    assistantMessageId: row.assistant_message_id ?? '',
    recreatedAtMs: row.recreated_at_ms,
    turnSeq: row.turn_seq,
    createdAtMs: row.created_at_ms,
    updatedAtMs: row.updated_at_ms,
  };
}

/** Returns undefined if the column is empty or can't be read. */
function readSealedJson(sealed: Uint8Array | null, database: SealedDatabase): unknown {
  if (sealed === null) return undefined;
  try {
    return parseJson(database.unseal(sealed));
  } catch {
    return undefined;
  }
}
