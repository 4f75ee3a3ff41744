// The encrypted cache of cloud conversations. The class offers the functions of the neighbouring files as methods.
import { SelfRepairingStore, SyncDatabase, type SyncDatabaseOptions } from '../cloudSync/syncDatabase.ts';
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
 * Binds the functions for targets and for messages to one `SyncDatabase`, each wrapped by
 * `createMethod` as a field. The constructor passes on only the options, the file name and an
 * error text, so `initialize` has to run before the other methods can work on the tables. Both
 * groups share one database file, which lets a function change a conversation's messages and its
 * read position in a single transaction.
 */
export class MirrorInboxStore extends SelfRepairingStore {
  /** Doesn't open the database: call `initialize` for that. */
  constructor(options: SyncDatabaseOptions) {
    super(new SyncDatabase(options, 'mirror-inbox.sqlite', 'mirror inbox store unavailable'));
  }

  /**
   * `createSchema` uses only IF NOT EXISTS statements, so messages cached in an earlier run are
   * kept.
   */
  initialize(): void {
    this.open(createSchema);
  }

  readonly trackConversation = this.createMethod(trackConversation);
  readonly untrackConversation = this.createMethod(untrackConversation);
  readonly untrackConversations = this.createMethod(untrackConversations);
  readonly getTarget = this.createMethod(getTarget);
  readonly listTargets = this.createMethod(listTargets);
  readonly scheduleRetry = this.createMethod(scheduleRetry);
  readonly noteError = this.createMethod(noteError);
  readonly stopTarget = this.createMethod(stopTarget);

  readonly absorbBatch = this.createMethod(absorbBatch);
  readonly resetConversation = this.createMethod(resetConversation);
  readonly clearAllConversations = this.createMethod(clearAllConversations);
  readonly listEvents = this.createMethod(listEvents);
}
