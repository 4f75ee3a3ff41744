// The sealed cache of cloud conversations. This class joins the operations; each is a function of its own beside it.
import { OperationStore, SyncDatabase, type SyncDatabaseOptions } from '../cloud-sync/sync-database.ts';
import { absorbBatch, clearAllConversations, listEvents, resetConversation } from './messages.ts';
import { createSchema } from './schema.ts';
import {
  getTarget,
  listTargets,
  noteError,
  scheduleRetry,
  stopTarget,
  trackConversation,
  untrackConversation,
  untrackConversations,
} from './targets.ts';

/**
 * The puller reads each conversation's cursor, attempts and retry time from here before a request,
 * so progress lives in this store and not in the puller.
 */
export class MirrorInboxStore extends OperationStore {
  /** Touches no file; `initialize` does. */
  constructor(options: SyncDatabaseOptions) {
    super(new SyncDatabase(options, 'mirror-inbox.sqlite', 'mirror inbox store unavailable'));
  }

  /**
   * Call this after construction and before the operations below; both test files do so.
   */
  initialize(): void {
    this.open(createSchema);
  }

  /**
   * Operations on targets, the conversations to update. Tracking a stopped one again clears the
   * stop but keeps its cursor.
   */
  readonly trackConversation = this.method(trackConversation);
  readonly untrackConversation = this.method(untrackConversation);
  readonly untrackConversations = this.method(untrackConversations);
  readonly getTarget = this.method(getTarget);
  readonly listTargets = this.method(listTargets);
  readonly scheduleRetry = this.method(scheduleRetry);
  readonly noteError = this.method(noteError);
  readonly stopTarget = this.method(stopTarget);

  /**
   * Operations on the cached messages. `absorbBatch` moves the cursor forward, and
   * `resetConversation` sets it back to 0.
   */
  readonly absorbBatch = this.method(absorbBatch);
  readonly resetConversation = this.method(resetConversation);
  readonly clearAllConversations = this.method(clearAllConversations);
  readonly listEvents = this.method(listEvents);
}
