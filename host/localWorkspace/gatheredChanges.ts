// Collects many small changes of a database in one open transaction and saves them together, because this is faster.
// The collected changes are saved before other code changes the database, so that no other change becomes part of this
// transaction.
import type { DatabaseSync } from 'node:sqlite';

/** Once the log has this many pages, SQLite copies them to the database by itself. This is SQLite's default. */
const MAX_LOG_PAGES = 1000;

/**
 * Use this only for changes that can be made again: if the process is killed, changes that aren't saved yet are lost.
 */
export class GatheredChanges {
  readonly #connection: DatabaseSync;
  /** While this is true, a transaction is open. */
  #hasUnsavedChanges = false;
  #isAdding = false;
  /** True while SQLite doesn't copy its log to the database by itself. `checkpoint` must then do it. */
  #isCheckpointingOff = false;
  /** Why unsaved changes were last lost. Each loss sets another error object, so callers can notice a new loss. */
  lastLossError: unknown = null;

  constructor(connection: DatabaseSync) {
    this.#connection = connection;
  }

  /**
   * Runs `work`, which changes the database, but doesn't save the changes yet. If `work` throws, all unsaved changes
   * are lost. `work` must be synchronous.
   */
  add<T>(work: () => T): T {
    if (!this.#hasUnsavedChanges) {
      this.#isCheckpointingOff = true;
      this.#connection.exec('PRAGMA wal_autocheckpoint = 0; BEGIN IMMEDIATE');
      this.#hasUnsavedChanges = true;
    }
    this.#isAdding = true;
    try {
      return work();
    } catch (error) {
      this.#discardChanges(error);
      throw error;
    } finally {
      this.#isAdding = false;
    }
  }

  save(): void {
    if (!this.#hasUnsavedChanges) return;
    try {
      this.#connection.exec('COMMIT');
      this.#hasUnsavedChanges = false;
    } catch (error) {
      this.#discardChanges(error);
      throw error;
    }
  }

  /**
   * Saves the collected changes before other code changes the database. If this fails, `lastLossError` reports the
   * loss, and the other code can continue.
   */
  saveBeforeOthers(): void {
    if (this.#isAdding) return;
    try {
      this.save();
    } catch {}
  }

  /**
   * Copies the saved changes from SQLite's log to the database. After `add`, SQLite no longer does this by itself.
   * Copying takes about as long as saving, so it is better to pause between the two.
   */
  checkpoint(): void {
    if (!this.#isCheckpointingOff || !this.#connection.isOpen) return;
    this.saveBeforeOthers();
    this.#connection.exec(`PRAGMA wal_autocheckpoint = ${MAX_LOG_PAGES}; PRAGMA wal_checkpoint(PASSIVE)`);
    this.#isCheckpointingOff = false;
  }

  #discardChanges(error: unknown): void {
    this.#hasUnsavedChanges = false;
    this.lastLossError = error;
    rollBack(this.#connection);
  }
}

export function rollBack(connection: DatabaseSync): void {
  // After some errors, such as a full disk, SQLite has already ended the transaction.
  if (connection.isTransaction) connection.exec('ROLLBACK');
}
