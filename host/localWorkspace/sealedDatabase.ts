// Opens the SQLite databases of the local stores, which encrypt texts, file names and paths with `seal`. All databases
// in the same folder use the same key.
import { createSecretKey, type KeyObject } from 'node:crypto';
import { chmodSync, closeSync, openSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { GatheredChanges, rollBack } from './gatheredChanges.ts';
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
  /** Creates missing tables, columns and indexes. Runs each time the database is opened. */
  readonly createSchema: (database: SealedDatabase) => void;
}

export type ColumnValue = SQLInputValue;

/** Each change is saved when the call returns, except changes within a transaction or in `gathered`. */
export class SealedDatabase {
  readonly key: KeyObject;
  readonly gathered: GatheredChanges;
  readonly #connection: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();

  constructor(connection: DatabaseSync, key: Buffer) {
    this.#connection = connection;
    this.gathered = new GatheredChanges(connection);
    this.key = createSecretKey(key);
  }

  /** Returns the rows as objects without a prototype. Stores copy them into ordinary objects for their callers. */
  all<Row>(sql: string, ...values: ColumnValue[]): Row[] {
    return this.#statement(sql).all(...values) as Row[];
  }

  get<Row>(sql: string, ...values: ColumnValue[]): Row | undefined {
    return this.#statement(sql).get(...values) as Row | undefined;
  }

  /** Returns how many rows have changed. */
  run(sql: string, ...values: ColumnValue[]): number {
    return Number(this.#statement(sql).run(...values).changes);
  }

  /** Runs one or more SQL statements without parameters. */
  exec(script: string): void {
    this.gathered.saveBeforeOthers();
    this.#connection.exec(script);
  }

  /**
   * Runs `work` and saves all its changes together. If `work` throws, no change is saved. `work` must be synchronous.
   */
  transaction<T>(work: () => T): T {
    this.exec('BEGIN IMMEDIATE');
    try {
      const result = work();
      this.exec('COMMIT');
      return result;
    } catch (error) {
      rollBack(this.#connection);
      throw error;
    }
  }

  /**
   * Creates the missing tables and indexes of the script, and adds missing columns to existing tables. Each statement
   * must contain IF NOT EXISTS. To add a column, just add its line to the script. A NOT NULL column needs a default
   * value.
   */
  createMissingTables(script: string): void {
    const expectedSchema = new DatabaseSync(':memory:');
    try {
      expectedSchema.exec(script);
      for (const { name: table } of expectedSchema
        .prepare("SELECT name FROM sqlite_schema WHERE type = 'table'")
        .all())
        this.#addMissingColumns(String(table), expectedSchema);
    } finally {
      expectedSchema.close();
    }
    this.exec(script);
  }

  #addMissingColumns(table: string, expectedSchema: DatabaseSync): void {
    const columnsQuery = `SELECT name, type, "notnull" AS required, dflt_value AS fallback FROM pragma_table_info(?)`;
    const presentColumns = new Set(this.all<{ name: string }>(columnsQuery, table).map(({ name }) => name));
    if (presentColumns.size === 0) return;
    for (const { name, type, required, fallback } of expectedSchema.prepare(columnsQuery).all(table)) {
      if (presentColumns.has(String(name))) continue;
      const constraints = `${required ? ' NOT NULL' : ''}${fallback === null ? '' : ` DEFAULT ${fallback}`}`;
      this.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${type}${constraints}`);
    }
  }

  seal(text: string): Buffer {
    return encryptField(this.key, text);
  }

  unseal(sealed: Uint8Array): string {
    return decryptField(this.key, sealed);
  }

  close(): void {
    this.gathered.saveBeforeOthers();
    this.#statements.clear();
    this.#connection.close();
  }

  #statement(sql: string): StatementSync {
    // Statements other than SELECT may change data, even if they return rows.
    if (!/^\s*SELECT\b/.test(sql)) this.gathered.saveBeforeOthers();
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
  // SQLite gives its log files the permissions of the database file. So set these permissions before SQLite opens the
  // file.
  closeSync(openSync(options.databasePath, 'a', 0o600));
  for (const file of [dataKeyPath(baseDir), options.databasePath]) chmodSync(file, 0o600);
  try {
    return openConnection(options, key);
  } catch (error) {
    try {
      // On a full disk, SQLite can't create the -shm file, through which connections share the database. A connection
      // in exclusive mode doesn't need this file.
      return openConnection(options, key, 'PRAGMA locking_mode = EXCLUSIVE;');
    } catch {
      throw error;
    }
  }
}

function openConnection(
  { databasePath, createSchema }: SealedDatabaseOptions,
  key: Buffer,
  initialPragma = '',
): SealedDatabase {
  const database = new SealedDatabase(new DatabaseSync(databasePath), key);
  try {
    // The page size takes effect only in a new database, and only if it is set before the log is created. Large pages
    // and a large cache make it faster to index or delete a large workspace. The first scan of a large case makes the
    // log very large: without the size limit, the log file would stay so large. Without checkpoint_fullfsync, macOS
    // leaves data in the disk's own cache, and a power cut could damage the database.
    database.exec(`
      ${initialPragma}
      PRAGMA page_size = 16384;
      PRAGMA journal_mode = WAL;
      PRAGMA journal_size_limit = 16000000;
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
