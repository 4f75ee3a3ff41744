// The sealed database of one sync store. It lies beside the workspace store's and shares its data key.
import path from 'node:path';
import type { KeyProtector } from '../local-agent-crypto.ts';
import { openSealedDatabase, type SealedDatabase, type SealedDatabaseOptions } from '../sealed-database.ts';

export interface SyncStoreOptions {
  readonly baseDir: string;
  readonly keyProtector: KeyProtector | null;
}

export interface SyncDatabaseOptions extends SyncStoreOptions {
  /** Elsewhere than under its usual name in the folder. */
  readonly databasePath?: string;
}

export class SyncDatabase {
  readonly #options: Omit<SealedDatabaseOptions, 'createSchema'>;
  readonly #closedMessage: string;
  #open: SealedDatabase | null = null;

  /** Touches no file; `open` does. */
  constructor(options: SyncDatabaseOptions, fileName: string, closedMessage: string) {
    const baseDir = path.resolve(options.baseDir);
    const databasePath = path.resolve(options.databasePath ?? path.join(baseDir, fileName));
    this.#options = { baseDir, databasePath, keyProtector: options.keyProtector };
    this.#closedMessage = closedMessage;
  }

  open(createSchema: SealedDatabaseOptions['createSchema']): void {
    this.#open ??= openSealedDatabase({ ...this.#options, createSchema });
  }

  close(): void {
    this.#open?.close();
    this.#open = null;
  }

  /** Fails while the database is closed. */
  get current(): SealedDatabase {
    if (!this.#open) throw new Error(this.#closedMessage);
    return this.#open;
  }
}

/** A store whose operations are functions of their own, which get its database first. */
export abstract class OperationStore {
  protected readonly database: SyncDatabase;

  constructor(database: SyncDatabase) {
    this.database = database;
  }

  close(): void {
    this.database.close();
  }

  protected method<Args extends unknown[], Result>(
    operation: (database: SyncDatabase, ...args: Args) => Result,
  ): (...args: Args) => Result {
    return (...args) => operation(this.database, ...args);
  }
}
