// The sealed cache of cloud conversations. This class joins the operations; each is a function of its own beside it.
import { SyncDatabase, type SyncDatabaseOptions } from '../cloud-sync/sync-database.ts';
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

export class MirrorInboxStore {
  readonly #database: SyncDatabase;

  /** Touches no file; `initialize` does. */
  constructor(options: SyncDatabaseOptions) {
    this.#database = new SyncDatabase(options, 'mirror-inbox.sqlite', 'mirror inbox store unavailable');
  }

  initialize(): void {
    this.#database.open(createSchema);
  }

  close(): void {
    this.#database.close();
  }

  /** The operation as a method: the database is given, the rest is the caller's. */
  #method<Args extends unknown[], Result>(
    operation: (database: SyncDatabase, ...args: Args) => Result,
  ): (...args: Args) => Result {
    return (...args) => operation(this.#database, ...args);
  }

  readonly trackConversation = this.#method(trackConversation);
  readonly untrackConversation = this.#method(untrackConversation);
  readonly untrackConversations = this.#method(untrackConversations);
  readonly getTarget = this.#method(getTarget);
  readonly listTargets = this.#method(listTargets);
  readonly scheduleRetry = this.#method(scheduleRetry);
  readonly noteError = this.#method(noteError);
  readonly stopTarget = this.#method(stopTarget);

  readonly absorbBatch = this.#method(absorbBatch);
  readonly resetConversation = this.#method(resetConversation);
  readonly clearAllConversations = this.#method(clearAllConversations);
  readonly listEvents = this.#method(listEvents);
}
