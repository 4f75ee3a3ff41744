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
  #open: SealedDatabase | null = null;

  /** Touches no file; `open` does. */
  constructor(options: SyncDatabaseOptions, fileName: string, closedMessage: string) {
    const baseDir = path.resolve(options.baseDir);
    const databasePath = path.resolve(options.databasePath ?? path.join(baseDir, fileName));
    this.#options = { baseDir, databasePath, keyProtector: options.keyProtector };
    this.#closedMessage = closedMessage;
  }

  open(createSchema: CreateSchema): void {
    this.#createSchema = createSchema;
    this.#open ??= openSealedDatabase({ ...this.#options, createSchema });
  }

  close(): void {
    const open = this.#open;
    this.#open = null;
    open?.close();
  }

  /** Fails while the database is closed. */
  get current(): SealedDatabase {
    if (!this.#open) throw new Error(this.#closedMessage);
    return this.#open;
  }

  /** Puts the file aside under another name and begins a new one. */
  renew(): void {
    const { databasePath } = this.#options;
    try {
      this.close();
    } catch {
      // What it still had to write is damaged, too.
    }
    const { dir, name, ext } = path.parse(databasePath);
    for (const end of ['', '-wal']) {
      const aside = path.join(dir, `${name}.damaged${ext}${end}`);
      removeFile(aside);
      if (existsSync(databasePath + end)) renameSync(databasePath + end, aside);
    }
    removeFile(`${databasePath}-shm`);
    this.open(this.#createSchema);
  }
}

/** By the engine's own word: a file that is in use or can't be reached may be whole. */
function isDamage(error: unknown): boolean {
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
    this.#withWhole(() => this.database.open(createSchema));
  }

  close(): void {
    this.database.close();
  }

  protected method<Args extends unknown[], Result>(
    operation: (database: SyncDatabase, ...args: Args) => Result,
  ): (...args: Args) => Result {
    return (...args) => this.#withWhole(() => operation(this.database, ...args));
  }

  #withWhole<Result>(work: () => Result): Result {
    try {
      return work();
    } catch (error) {
      if (!isDamage(error)) throw error;
      console.error(`[cloud-sync] a damaged database was put aside: ${errorText(error)}`);
      this.database.renew();
      return work();
    }
  }
}
