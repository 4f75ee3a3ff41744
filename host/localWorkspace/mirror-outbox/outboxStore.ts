// The queue of turns and task reports that wait to be sent to the cloud, in an encrypted database. The class offers the
// functions of the neighbouring files as methods.
import { errorText } from '../../common/errorText.ts';
import { SelfRepairingStore, SyncDatabase, type SyncDatabaseOptions } from '../cloudSync/syncDatabase.ts';
import {
  cancelPendingRowsByConversation,
  cancelPendingRowsByWorkspace,
  cancelPendingTurn,
  getDeletionMark,
  listDeletionMarks,
  upsertDeletionMark,
} from './deletionMarks.ts';
import { enqueueTaskReceipt, enqueueTurn, removeTaskReceipts } from './enqueue.ts';
import {
  assignConversation,
  getRow,
  listDueRowIds,
  listDueRows,
  markConflicted,
  markSynced,
  markTerminal,
  openRowIfSendable,
  pruneExpiredRows,
  readdressPendingRows,
  scheduleRetry,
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
 * Binds the queue, status, enqueue and deletion mark functions to one shared database, so that
 * callers pass only the request. A queued row is found by a due query, reopened just before
 * sending, and then either gets a final status or a later retry time. The methods keep no state of
 * their own between calls: what they share is in the tables. `initialize` creates those tables, so
 * it has to come before the other calls.
 */
export class MirrorOutboxStore extends SelfRepairingStore {
  /** Doesn't open the database: call `initialize` for that. */
  constructor(options: SyncDatabaseOptions) {
    super(new SyncDatabase(options, 'mirror-outbox.sqlite', 'mirror outbox store unavailable'));
  }

  initialize(): void {
    this.open(createSchema);
    try {
      // Has to follow `open`, because it deletes from tables that `createSchema` creates. Without
      // an argument, it counts from the current time: a synced row last changed 8 days ago goes,
      // one changed 6 days ago stays.
      this.pruneExpiredRows();
    } catch (error) {
      // Old rows that stay behind aren't pending, so no due query picks them up, and the store can
      // start without this cleanup. An error from `open` isn't caught here and reaches the caller.
      console.warn(`[mirror-outbox] expired rows not removed: ${errorText(error)}`);
    }
  }

  /**
   * These fields are set after the base constructor returns, so code in that constructor can't
   * call them yet.
   */
  readonly enqueueTurn = this.createMethod(enqueueTurn);
  readonly enqueueTaskReceipt = this.createMethod(enqueueTaskReceipt);
  readonly removeTaskReceipts = this.createMethod(removeTaskReceipts);

  /**
   * Marks unreadable rows as failed and queries again if a whole batch was unreadable. The loop
   * ends because marked rows are no longer pending.
   */
  readonly listDueRows = this.createMethod(listDueRows);
  readonly listDueRowIds = this.createMethod(listDueRowIds);
  readonly openRowIfSendable = this.createMethod(openRowIfSendable);
  /**
   * Throws if the question or answer can't be decrypted, and leaves the row's status as it is,
   * unlike `openRowIfSendable`.
   */
  readonly getRow = this.createMethod(getRow);
  readonly markSynced = this.createMethod(markSynced);
  readonly markTerminal = this.createMethod(markTerminal);
  readonly markConflicted = this.createMethod(markConflicted);
  /**
   * Counted failures wait 5 s, 15 s and so on up to 300 s. The seventh finds `attempts` at 6, past
   * the end of the delays, and exhausts the row.
   */
  readonly scheduleRetry = this.createMethod(scheduleRetry);
  readonly updateConversationTarget = this.createMethod(updateConversationTarget);
  readonly readdressPendingRows = this.createMethod(readdressPendingRows);
  readonly assignConversation = this.createMethod(assignConversation);
  readonly pruneExpiredRows = this.createMethod(pruneExpiredRows);

  readonly upsertDeletionMark = this.createMethod(upsertDeletionMark);
  readonly getDeletionMark = this.createMethod(getDeletionMark);
  readonly listDeletionMarks = this.createMethod(listDeletionMarks);
  readonly cancelPendingRowsByConversation = this.createMethod(cancelPendingRowsByConversation);
  readonly cancelPendingRowsByWorkspace = this.createMethod(cancelPendingRowsByWorkspace);
  readonly cancelPendingTurn = this.createMethod(cancelPendingTurn);

  readonly watchConversation = this.createMethod(watchConversation);
  readonly listWatchedConversations = this.createMethod(listWatchedConversations);
  readonly getStatusCounts = this.createMethod(getStatusCounts);
  readonly getObservabilityMetrics = this.createMethod(getObservabilityMetrics);
  readonly listTurnDigestsByConversation = this.createMethod(listTurnDigestsByConversation);
  readonly listTerminalRowDigests = this.createMethod(listTerminalRowDigests);
}
