// Helpers for sending turns and task reports to the cloud: the context that both need, and how failures are handled.
import type { WorkspacePushPayload } from '#shared/workspaceRequests.ts';
import type { CloudReply } from '../cloudSync/cloudCall.ts';
import type { FindWorkspace, SweepContext, SyncLoop } from '../cloudSync/syncLoop.ts';
import type { MirrorOutboxStore } from './outboxStore.ts';
import { LONGEST_RETRY_DELAY_MS, type MirrorOutboxRow, OUTBOX_RETRY_DELAYS_MS } from './rows.ts';

/**
 * At most this much of the time between two tries counts as failing. In a longer gap, the computer probably slept or
 * the application was closed.
 */
const MAX_COUNTED_FAILING_MS = 2 * LONGEST_RETRY_DELAY_MS;

export interface DeliveryContext {
  readonly store: MirrorOutboxStore;
  readonly findWorkspace: FindWorkspace;
  readonly now: () => number;
  readonly log: (message: string) => void;
  /** Logs that a row is given up after too many failed tries. */
  readonly logExhausted: (line: string) => void;
  /** Sends a request to the cloud. Returns null, without sending anything, if the sweep has to end. */
  readonly post: (sweep: SweepContext, path: string, body: unknown) => Promise<ReplyWithToken | null>;
  readonly notifyRecreated: (notice: WorkspacePushPayload<'onMirrorConversationRecreated'>) => void;
  readonly notifyDeleted: (notice: WorkspacePushPayload<'onMirrorConversationDeleted'>) => void;
  readonly increaseSentCount: () => void;
  /** When the cloud could last be reached. */
  readonly lastCloudAnswerAtMs: () => number;
  readonly loop: SyncLoop;
  /** Ids of rows whose 403 response has already paused the loop. Another 403 only postpones the row itself. */
  readonly forbiddenRowIds: Set<number>;
  /** Ids of new cloud conversations that aren't saved in the store yet, by row id. Saving fails if the disk is full. */
  readonly unstoredConversationsByRow: Map<number, string>;
  /** New cloud conversations by the address (`addressKey`) that their turns had before. Empty after a restart. */
  readonly newConversationsByAddress: Map<string, string>;
}

export interface ReplyWithToken extends CloudReply {
  /** The token that was sent with the request. */
  readonly token: string;
}

/**
 * Returns false if the row changed during the request: its turn may have been cancelled, or replaced by a newer
 * version. Then the response must not change the row.
 */
export function isRowUnchanged({ store }: DeliveryContext, row: MirrorOutboxRow): boolean {
  const stored = store.getRow(row.id);
  return stored?.sendStatus === 'pending' && stored.resultVersion === row.resultVersion;
}

/** Handles a 401 or 403: pauses the whole loop, because the token is probably invalid. */
export function handleRefusedToken(
  delivery: DeliveryContext,
  row: MirrorOutboxRow,
  { status, token }: ReplyWithToken,
  subject: string,
): void {
  const { loop, forbiddenRowIds, log } = delivery;
  if (status === 403 && forbiddenRowIds.has(row.id)) {
    // The row's second 403: the user probably has no access to this conversation. Don't hold up other rows.
    retryLater(delivery, row, { status, code: 'FORBIDDEN', neverExhausts: true });
    return;
  }
  const reason = `${subject} ${status}`;
  if (!loop.pauseForRefusedToken(token, reason)) return;
  if (status === 403) forbiddenRowIds.add(row.id);
  log(`mirror outbox paused: ${reason} (auth invalid; will resume on new identity or slow reprobe)`);
}

/**
 * Returns how long the row has been failing since its last try. Returns 0 if the cloud couldn't be reached in that
 * time: the row isn't the cause then.
 */
function failedForMs(
  { lastCloudAnswerAtMs }: DeliveryContext,
  { updatedAtMs }: MirrorOutboxRow,
  now: number,
): number {
  const lastAnswerAt = lastCloudAnswerAtMs();
  // A time in the future means that the clock was set back: ignore that answer.
  const hasCloudAnswered = updatedAtMs <= lastAnswerAt && lastAnswerAt <= now;
  return hasCloudAnswered ? Math.min(now - updatedAtMs, MAX_COUNTED_FAILING_MS) : 0;
}

export function retryLater(
  delivery: DeliveryContext,
  row: MirrorOutboxRow,
  failure: { readonly status: number; readonly code: string; readonly neverExhausts?: boolean },
): void {
  const { status, code, neverExhausts = false } = failure;
  const { store, log, logExhausted } = delivery;
  const now = delivery.now();
  const { exhausted } = store.scheduleRetry({
    id: row.id,
    now,
    neverExhausts,
    failingMs: failedForMs(delivery, row, now),
  });
  if (!exhausted) {
    log(`mirror outbox row retry scheduled: operation_id=${row.operationId} status=${status}`);
    return;
  }
  logExhausted(
    `[mirror-outbox] 发送退避耗尽（${OUTBOX_RETRY_DELAYS_MS.length} 次）：终态未同步到服务端，kind=${row.kind} ` +
      `operation_id=${row.operationId} task_id=${row.taskId} turn_id=${row.turnId} last_status=${status} code=${code}`,
  );
}

/** Schedules another try. A try without a response (status 0) doesn't count: the network was probably down. */
export function retryAfterFailure(
  delivery: DeliveryContext,
  row: MirrorOutboxRow,
  { status }: CloudReply,
  code: string,
): void {
  retryLater(delivery, row, { status, code, neverExhausts: status === 0 });
}
