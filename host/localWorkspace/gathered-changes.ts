// Many small changes of a database that go to disk together. They wait in an open transaction, be it for several turns
// of the event loop, and are saved before anybody else's next change: no other work ever becomes part of them.
import type { DatabaseSync } from 'node:sqlite';

/** With so many the engine empties its log by itself. */
const MAX_LOG_PAGES = 1000;

/** For changes that can be made again: a kill loses those that aren't saved. */
export class GatheredChanges {
  readonly #connection: DatabaseSync;
  /** The transaction is open. */
  #hasUnsavedChanges = false;
  #isAdding = false;
  /** The engine doesn't empty its log by itself now. */
  #isCheckpointingOff = false;
  /** Why gathered changes were lost the last time. Each loss has an error of its own. */
  lastLossError: unknown = null;

  constructor(connection: DatabaseSync) {
    this.#connection = connection;
  }

  /** Where the work throws, all that waits is lost with it. It must not wait for anything. */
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

  /** Who gathers hears of a loss by `lastLoss`; everybody else's work goes on. */
  saveBeforeOthers(): void {
    if (this.#isAdding) return;
    try {
      this.save();
    } catch {}
  }

  /**
   * Carries saved changes over from the log to the database. After a gathering that is much, and left to whoever gathers:
   * it takes as long as saving them, so the two are better done apart.
   */
  emptyLog(): void {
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
  // After some failures, a full disk for one, the engine has rolled back by itself.
  if (connection.isTransaction) connection.exec('ROLLBACK');
}
