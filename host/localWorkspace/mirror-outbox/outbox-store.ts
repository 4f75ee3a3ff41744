// The durable queue between finished turns and the user's cloud conversations. This class joins the operations; each
// is a function of its own beside it, where one module holds one subject.
import { errorText } from '../../common/errorText.ts';
import { OperationStore, SyncDatabase, type SyncDatabaseOptions } from '../cloud-sync/sync-database.ts';
import {
  cancelPendingRowsByConversation,
  cancelPendingRowsByWorkspace,
  cancelPendingTurn,
  getDeletionMark,
  listDeletionMarks,
  upsertDeletionMark,
} from './deletion-marks.ts';
import { enqueueTaskReceipt, enqueueTurn, removeTaskReceipts } from './enqueue.ts';
import {
  getRow,
  listDueRowIds,
  listDueRows,
  markConflicted,
  markSynced,
  markTerminal,
  openNextRow,
  pruneExpiredRows,
  readdressPendingRows,
  scheduleRetry,
  takeUpConversation,
  updateConversationTarget,
} from './queue.ts';
import { createSchema } from './schema.ts';
import {
  getObservabilityMetrics,
  getStatusCounts,
  listTerminalRowDigests,
  listTurnDigestsByConversation,
  listWatchedConversations,
  watchConversation,
} from './status.ts';

/**
 * The functions take a SyncDatabase as their first argument, and `method` supplies it, so callers
 * pass just the request. A new operation needs a function in its module and a field here.
 */
export class MirrorOutboxStore extends OperationStore {
  /** Touches no file; `initialize` does. */
  constructor(options: SyncDatabaseOptions) {
    // Rows outlive the process under this file name; with another name, the turns still waiting in
    // the old file would not be found.
    super(new SyncDatabase(options, 'mirror-outbox.sqlite', 'mirror outbox store unavailable'));
  }

  initialize(): void {
    // Must come first, since pruning needs the tables. An error here reaches the caller, because
    // without a database there is no queue.
    this.open(createSchema);
    try {
      // Pruning is mere housekeeping: if it fails, the old rows stay, and the queue can still be
      // used.
      this.pruneExpiredRows();
    } catch (error) {
      console.warn(`[mirror-outbox] expired rows not removed: ${errorText(error)}`);
    }
  }

  readonly enqueueTurn = this.method(enqueueTurn);
  readonly enqueueTaskReceipt = this.method(enqueueTaskReceipt);
  readonly removeTaskReceipts = this.method(removeTaskReceipts);

  /**
   * The sender lists due rows first and then reads each again with getRow just before sending it,
   * so changes made in between count.
   */
  readonly listDueRows = this.method(listDueRows);
  readonly listDueRowIds = this.method(listDueRowIds);
  readonly openNextRow = this.method(openNextRow);
  readonly getRow = this.method(getRow);
  readonly markSynced = this.method(markSynced);
  readonly markTerminal = this.method(markTerminal);
  readonly markConflicted = this.method(markConflicted);
  readonly scheduleRetry = this.method(scheduleRetry);
  readonly updateConversationTarget = this.method(updateConversationTarget);
  readonly readdressPendingRows = this.method(readdressPendingRows);
  readonly takeUpConversation = this.method(takeUpConversation);
  readonly pruneExpiredRows = this.method(pruneExpiredRows);

  /**
   * A mark also affects turns that are added later. If it says deleted through turn 7, turn 7 is
   * skipped and turn 8 is sent. Cancelling affects rows that are pending now.
   */
  readonly upsertDeletionMark = this.method(upsertDeletionMark);
  readonly getDeletionMark = this.method(getDeletionMark);
  readonly listDeletionMarks = this.method(listDeletionMarks);
  readonly cancelPendingRowsByConversation = this.method(cancelPendingRowsByConversation);
  readonly cancelPendingRowsByWorkspace = this.method(cancelPendingRowsByWorkspace);
  readonly cancelPendingTurn = this.method(cancelPendingTurn);

  /**
   * These answer questions about a user's rows, for example for the sender's getStatus.
   */
  readonly watchConversation = this.method(watchConversation);
  readonly listWatchedConversations = this.method(listWatchedConversations);
  readonly getStatusCounts = this.method(getStatusCounts);
  readonly getObservabilityMetrics = this.method(getObservabilityMetrics);
  readonly listTurnDigestsByConversation = this.method(listTurnDigestsByConversation);
  readonly listTerminalRowDigests = this.method(listTerminalRowDigests);
}
