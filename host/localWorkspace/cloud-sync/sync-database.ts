// The sealed database of one sync store. It lies beside the workspace store's and shares its data key.
import { existsSync, renameSync } from 'node:fs';
import path from 'node:path';
import { isRecord } from '../../../src/services/dsh/text.ts';
import { errorText } from '../../common/errorText.ts';
import { removeFile } from '../../common/removal.ts';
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

type CreateSchema = SealedDatabaseOptions['createSchema'];

export class SyncDatabase {
  readonly #options: Omit<SealedDatabaseOptions, 'createSchema'>;
  readonly #closedMessage: string;
  #createSchema: CreateSchema = () => {};
  #sealedDatabase: SealedDatabase | null = null;

  /** Touches no file; `open` does. */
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

  /** Fails while the database is closed. */
  get current(): SealedDatabase {
    if (!this.#sealedDatabase) throw new Error(this.#closedMessage);
    return this.#sealedDatabase;
  }

  /** Puts the file aside under another name and begins a new one. */
  replaceDamagedFile(): void {
    const { databasePath } = this.#options;
    try {
      this.close();
    } catch {
      // What it still had to write is damaged, too.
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

/** By the engine's own word: a file that is in use or can't be reached may be whole. */
function isDamageError(error: unknown): boolean {
  const SQLITE_CORRUPT = 11;
  const SQLITE_NOTADB = 26;
  const code = isRecord(error) ? Number(error.errcode) & 0xff : 0;
  return code === SQLITE_CORRUPT || code === SQLITE_NOTADB;
}

/**
 * A store whose operations are functions of their own, which get its database first. What it holds is on its way to or
 * from the cloud, so a damaged one begins anew: otherwise shared workspaces would never be up to date again.
 */
export abstract class OperationStore {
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
