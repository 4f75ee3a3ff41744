// The encrypted database of one sync store. It is in the same folder as the workspace store's database and uses the
// same key.
import { existsSync, renameSync } from 'node:fs';
import path from 'node:path';
import { isRecord } from '#shared/simpleValues.ts';
import { errorText } from '../../common/errorText.ts';
import { removeFile } from '../../common/removal.ts';
import type { KeyProtector } from '../local-agent-crypto.ts';
import { openSealedDatabase, type SealedDatabase, type SealedDatabaseOptions } from '../sealedDatabase.ts';

export interface SyncStoreOptions {
  readonly baseDir: string;
  readonly keyProtector: KeyProtector | null;
}

export interface SyncDatabaseOptions extends SyncStoreOptions {
  /** Default: the store's usual file name in `baseDir`. */
  readonly databasePath?: string;
}

type CreateSchema = SealedDatabaseOptions['createSchema'];

export class SyncDatabase {
  readonly #options: Omit<SealedDatabaseOptions, 'createSchema'>;
  readonly #closedMessage: string;
  #createSchema: CreateSchema = () => {};
  #sealedDatabase: SealedDatabase | null = null;

  /** Doesn't open or create the file yet: `open` does that. */
  constructor(options: SyncDatabaseOptions, fileName: string, closedMessage: string) {
    const baseDir = path.resolve(options.baseDir);
    const databasePath = path.resolve(options.databasePath ?? path.join(baseDir, fileName));
    this.#options = { baseDir, databasePath, keyProtector: options.keyProtector };
    this.#closedMessage = closedMessage;
  }

  open(createSchema: CreateSchema): void {
    this.#createSchema = createSchema;
    this.#sealedDatabase ??= openSealedDatabase({ ...this.#options, createSchema });
  }

  close(): void {
    const open = this.#sealedDatabase;
    this.#sealedDatabase = null;
    open?.close();
  }

  /** Throws while the database is closed. */
  get current(): SealedDatabase {
    if (!this.#sealedDatabase) throw new Error(this.#closedMessage);
    return this.#sealedDatabase;
  }

  /** Renames the damaged file and creates a new, empty database. */
  replaceDamagedFile(): void {
    const { databasePath } = this.#options;
    try {
      this.close();
    } catch {
      // Closing may fail because the file is damaged. It is replaced anyway.
    }
    const { dir, name, ext } = path.parse(databasePath);
    for (const suffix of ['', '-wal']) {
      const damagedPath = path.join(dir, `${name}.damaged${ext}${suffix}`);
      removeFile(damagedPath);
      if (existsSync(databasePath + suffix)) renameSync(databasePath + suffix, damagedPath);
    }
    removeFile(`${databasePath}-shm`);
    this.open(this.#createSchema);
  }
}

/**
 * True only if SQLite itself reports a damaged file. After other errors, for example because the file is locked, the
 * file may still be intact.
 */
function isDamageError(error: unknown): boolean {
  const SQLITE_CORRUPT = 11;
  const SQLITE_NOTADB = 26;
  const code = isRecord(error) ? Number(error.errcode) & 0xff : 0;
  return code === SQLITE_CORRUPT || code === SQLITE_NOTADB;
}

/**
 * A store that replaces its database with an empty one if the file is damaged. With a damaged database, shared
 * workspaces would never be up to date again. Little is lost: most of the data are on their way to or from the cloud.
 */
export abstract class SelfRepairingStore {
  protected readonly database: SyncDatabase;

  constructor(database: SyncDatabase) {
    this.database = database;
  }

  protected open(createSchema: CreateSchema): void {
    this.#runWithRepair(() => this.database.open(createSchema));
  }

  close(): void {
    this.database.close();
  }

  protected createMethod<Args extends unknown[], Result>(
    operation: (database: SyncDatabase, ...args: Args) => Result,
  ): (...args: Args) => Result {
    return (...args) => this.#runWithRepair(() => operation(this.database, ...args));
  }

  #runWithRepair<Result>(work: () => Result): Result {
    try {
      return work();
    } catch (error) {
      if (!isDamageError(error)) throw error;
      console.error(`[cloud-sync] a damaged database was put aside: ${errorText(error)}`);
      this.database.replaceDamagedFile();
      return work();
    }
  }
}
