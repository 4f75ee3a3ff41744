// What delivering a turn and delivering a task's report have in common: what they work with, and what becomes of a row
// whose delivery failed.
import type { WorkspacePushPayload } from '../../../src/services/dsh/workspaceRequests.ts';
import type { CloudReply } from '../cloud-sync/cloud-call.ts';
import type { FindWorkspace, SweepContext, SyncLoop } from '../cloud-sync/sync-loop.ts';
import type { MirrorOutboxStore } from './outbox-store.ts';
import { LONGEST_RETRY_DELAY_MS, type MirrorOutboxRow, OUTBOX_RETRY_DELAYS_MS } from './rows.ts';

/** What lies beyond it between two tries was sleep, or the application was closed. */
const MAX_COUNTED_PAUSE_MS = 2 * LONGEST_RETRY_DELAY_MS;

export interface DeliveryContext {
  readonly store: MirrorOutboxStore;
  readonly findWorkspace: FindWorkspace;
  readonly now: () => number;
  readonly log: (message: string) => void;
  /** Takes the line about a row that is given up. */
  readonly trace: (line: string) => void;
  /** Null when the sweep has to end: then nothing was sent. */
  readonly post: (sweep: SweepContext, path: string, body: unknown) => Promise<ReplyWithToken | null>;
  readonly notifyRecreated: (notice: WorkspacePushPayload<'onMirrorConversationRecreated'>) => void;
  readonly notifyDeleted: (notice: WorkspacePushPayload<'onMirrorConversationDeleted'>) => void;
  readonly countSent: () => void;
  /** When the cloud answered last, whatever it was asked. */
  readonly lastAnswerAtMs: () => number;
  readonly loop: SyncLoop;
  /** Rows whose 403 has paused the loop once. The next one concerns them alone. */
  readonly forbiddenRowIds: Set<number>;
  /** Conversations that were made for a row while the store couldn't be written, by the row's id. */
  readonly unstoredConversationsByRow: Map<number, string>;
  /** Conversations that were made in this run, by what the turns of theirs named until then (`addressKey`). */
  readonly newConversationsByAddress: Map<string, string>;
}

export interface ReplyWithToken extends CloudReply {
  /** The token with which it was asked. */
  readonly token: string;
}

/**
 * Whether the answer that came still concerns the row. Meanwhile the turn may have been cancelled, or replaced by a newer
 * version, which an answer to the old one must not close.
 */
export function isStillCurrent({ store }: DeliveryContext, row: MirrorOutboxRow): boolean {
  const stored = store.getRow(row.id);
  return stored?.sendStatus === 'pending' && stored.resultVersion === row.resultVersion;
}

/** What a 401 or 403 means: usually that the token is no good, and so nothing else can be sent with it either. */
export function handleRefusedToken(
  delivery: DeliveryContext,
  row: MirrorOutboxRow,
  { status, token }: ReplyWithToken,
  subject: string,
): void {
  const { loop, forbiddenRowIds, log } = delivery;
  if (status === 403 && forbiddenRowIds.has(row.id)) {
    // Otherwise one conversation that the user may not write to would hold up all the others.
    retryLater(delivery, row, { status, code: 'FORBIDDEN', neverExhausts: true });
    return;
  }
  const reason = `${subject} ${status}`;
  if (!loop.pauseForRefusedToken(token, reason)) return;
  if (status === 403) forbiddenRowIds.add(row.id);
  log(`mirror outbox paused: ${reason} (auth invalid; will resume on new identity or slow reprobe)`);
}

/** How long the row has failed since its last try. Where the cloud answered nobody, that isn't the row's fault. */
function failedForMs(
  { lastAnswerAtMs }: DeliveryContext,
  { updatedAtMs }: MirrorOutboxRow,
  now: number,
): number {
  const lastAnswerAt = lastAnswerAtMs();
  // An answer from the future came before the clock was set back.
  const hasCloudAnswered = updatedAtMs <= lastAnswerAt && lastAnswerAt <= now;
  return hasCloudAnswered ? Math.min(now - updatedAtMs, MAX_COUNTED_PAUSE_MS) : 0;
}

export function retryLater(
  delivery: DeliveryContext,
  row: MirrorOutboxRow,
  failure: { readonly status: number; readonly code: string; readonly neverExhausts?: boolean },
): void {
  const { status, code, neverExhausts = false } = failure;
  const { store, log, trace } = delivery;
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
  trace(
    `[mirror-outbox] 发送退避耗尽（${OUTBOX_RETRY_DELAYS_MS.length} 次）：终态未同步到服务端，kind=${row.kind} ` +
      `operation_id=${row.operationId} task_id=${row.taskId} turn_id=${row.turnId} last_status=${status} code=${code}`,
  );
}

/** A request that got no answer says nothing about the row: it waits for as long as the network is away. */
export function retryAfterReply(
  delivery: DeliveryContext,
  row: MirrorOutboxRow,
  { status }: CloudReply,
  code: string,
): void {
  retryLater(delivery, row, { status, code, neverExhausts: status === 0 });
}
