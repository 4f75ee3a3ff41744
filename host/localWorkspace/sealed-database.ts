// Opens the SQLite databases of the local stores. They lie in one folder and share its data key, which seals
// every column that holds a name, a path or a text.
import { createSecretKey, type KeyObject } from 'node:crypto';
import { chmodSync, closeSync, openSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import {
  dataKeyPath,
  decryptField,
  encryptField,
  type KeyProtector,
  openDataKey,
} from './local-agent-crypto.ts';

export interface SealedDatabaseOptions {
  readonly baseDir: string;
  readonly databasePath: string;
  readonly keyProtector: KeyProtector | null;
  /** Creates what is missing in the schema; it runs at every open. */
  readonly createSchema: (database: SealedDatabase) => void;
}

export type ColumnValue = SQLInputValue;

/** With so many the engine empties its log by itself. */
const PAGES_IN_LOG = 1000;

/** Every change outside a transaction is on disk when the call returns. */
export class SealedDatabase {
  readonly key: KeyObject;
  readonly #connection: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();
  /** A transaction is open that holds what `gather` has changed. */
  #hasGathered = false;
  #isGathering = false;
  /** The engine doesn't empty its log by itself now. */
  #leavesLog = false;
  /** Why gathered changes were lost the last time. Each loss has an error of its own. */
  lastLoss: unknown = null;

  constructor(connection: DatabaseSync, key: Buffer) {
    this.#connection = connection;
    this.key = createSecretKey(key);
  }

  /** The engine's rows are objects without a prototype: a store hands on copies, which are ordinary ones. */
  all<Row>(sql: string, ...values: ColumnValue[]): Row[] {
    return this.#statement(sql).all(...values) as Row[];
  }

  get<Row>(sql: string, ...values: ColumnValue[]): Row | undefined {
    return this.#statement(sql).get(...values) as Row | undefined;
  }

  /** Gives the number of rows that changed. */
  run(sql: string, ...values: ColumnValue[]): number {
    return Number(this.#statement(sql).run(...values).changes);
  }

  /** Runs a script without values. */
  exec(script: string): void {
    this.#saveBeforeOthers();
    this.#connection.exec(script);
  }

  /** All changes of the work or, when it throws, none. The work must not wait for anything. */
  transaction<T>(work: () => T): T {
    this.exec('BEGIN IMMEDIATE');
    try {
      const result = work();
      this.exec('COMMIT');
      return result;
    } catch (error) {
      this.#rollBack();
      throw error;
    }
  }

  /**
   * Changes that can be made again: they go to disk together, with `saveGathered` or before anybody else's next change,
   * and a kill until then loses them. Where the work throws, all that was gathered is lost. It must not wait for anything.
   */
  gather<T>(work: () => T): T {
    if (!this.#hasGathered) {
      this.#leavesLog = true;
      this.#connection.exec('PRAGMA wal_autocheckpoint = 0; BEGIN IMMEDIATE');
      this.#hasGathered = true;
    }
    this.#isGathering = true;
    try {
      return work();
    } catch (error) {
      this.#loseGathered(error);
      throw error;
    } finally {
      this.#isGathering = false;
    }
  }

  saveGathered(): void {
    if (!this.#hasGathered) return;
    try {
      this.#connection.exec('COMMIT');
      this.#hasGathered = false;
    } catch (error) {
      this.#loseGathered(error);
      throw error;
    }
  }

  /**
   * Carries saved changes over from the log to the database. After `gather` that is much, and left to whoever gathers: it
   * takes as long as saving them, so the two are better done apart.
   */
  emptyLog(): void {
    if (!this.#leavesLog) return;
    this.exec(`PRAGMA wal_autocheckpoint = ${PAGES_IN_LOG}; PRAGMA wal_checkpoint(PASSIVE)`);
    this.#leavesLog = false;
  }

  /** Who gathers hears of a loss by `lastLoss`; everybody else's change goes on. */
  #saveBeforeOthers(): void {
    if (this.#isGathering) return;
    try {
      this.saveGathered();
    } catch {}
  }

  #loseGathered(error: unknown): void {
    this.#hasGathered = false;
    this.lastLoss = error;
    this.#rollBack();
  }

  #rollBack(): void {
    // After some failures, a full disk for one, the engine has rolled back by itself.
    if (this.#connection.isTransaction) this.#connection.exec('ROLLBACK');
  }

  /**
   * Creates what is missing of the tables and indexes in the script, in which each statement says IF NOT EXISTS.
   * A table of an earlier version gets the columns that it lacks, so a new column only needs its line in the script,
   * and a default where it can't be null.
   */
  createMissing(script: string): void {
    const wanted = new DatabaseSync(':memory:');
    try {
      wanted.exec(script);
      for (const { name: table } of wanted
        .prepare("SELECT name FROM sqlite_schema WHERE type = 'table'")
        .all())
        this.#addMissingColumns(String(table), wanted);
    } finally {
      wanted.close();
    }
    this.exec(script);
  }

  #addMissingColumns(table: string, wanted: DatabaseSync): void {
    const columns = `SELECT name, type, "notnull" AS required, dflt_value AS fallback FROM pragma_table_info(?)`;
    const present = new Set(this.all<{ name: string }>(columns, table).map(({ name }) => name));
    if (present.size === 0) return;
    for (const { name, type, required, fallback } of wanted.prepare(columns).all(table)) {
      if (present.has(String(name))) continue;
      const rules = `${required ? ' NOT NULL' : ''}${fallback === null ? '' : ` DEFAULT ${fallback}`}`;
      this.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${type}${rules}`);
    }
  }

  seal(text: string): Buffer {
    return encryptField(this.key, text);
  }

  unseal(sealed: Uint8Array): string {
    return decryptField(this.key, sealed);
  }

  close(): void {
    this.#hasGathered = false;
    this.#leavesLog = false;
    this.#statements.clear();
    this.#connection.close();
  }

  #statement(sql: string): StatementSync {
    // Whatever else there is changes something, even where it gives rows.
    if (this.#hasGathered && !/^\s*SELECT\b/.test(sql)) this.#saveBeforeOthers();
    let statement = this.#statements.get(sql);
    if (!statement) {
      statement = this.#connection.prepare(sql);
      this.#statements.set(sql, statement);
    }
    return statement;
  }
}

export function openSealedDatabase(options: SealedDatabaseOptions): SealedDatabase {
  const baseDir = path.resolve(options.baseDir);
  const key = openDataKey(baseDir, options.keyProtector);
  // The engine gives its log files the mode that the database has when it opens.
  closeSync(openSync(options.databasePath, 'a', 0o600));
  for (const file of [dataKeyPath(baseDir), options.databasePath]) chmodSync(file, 0o600);
  try {
    return connect(options, key);
  } catch (error) {
    try {
      // On a full disk there is no room for the file that connections share. One that stays alone does without.
      return connect(options, key, 'PRAGMA locking_mode = EXCLUSIVE;');
    } catch {
      throw error;
    }
  }
}

function connect(
  { databasePath, createSchema }: SealedDatabaseOptions,
  key: Buffer,
  first = '',
): SealedDatabase {
  const database = new SealedDatabase(new DatabaseSync(databasePath), key);
  try {
    // Only a new database takes the page size, and only before it gets its log. With the usual 4 KB, and with the
    // usual cache of 2 MB, a large workspace takes longer to index and to forget.
    // On macOS an ordinary flush leaves data in the disk's own memory, and a power cut could damage the database.
    database.exec(`
      ${first}
      PRAGMA page_size = 16384;
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = FULL;
      PRAGMA checkpoint_fullfsync = ON;
      PRAGMA cache_size = -32000;
    `);
    createSchema(database);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}
