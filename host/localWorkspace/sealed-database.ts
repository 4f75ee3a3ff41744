// Opens the SQLite databases of the local stores. They lie in one folder and share its data key, which seals
// every column that holds a name, a path or a text.
import { createSecretKey, type KeyObject } from 'node:crypto';
import { chmodSync, closeSync, openSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { GatheredChanges, rollBack } from './gathered-changes.ts';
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

/** Every change outside a transaction is on disk when the call returns. */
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
    this.gathered.saveBeforeOthers();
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
      rollBack(this.#connection);
      throw error;
    }
  }

  /**
   * Creates what is missing of the tables and indexes in the script, in which each statement says IF NOT EXISTS.
   * A table of an earlier version gets the columns that it lacks, so a new column only needs its line in the script,
   * and a default where it can't be null.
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
    // Whatever else there is changes something, even where it gives rows.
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
  // The engine gives its log files the mode that the database has when it opens.
  closeSync(openSync(options.databasePath, 'a', 0o600));
  for (const file of [dataKeyPath(baseDir), options.databasePath]) chmodSync(file, 0o600);
  try {
    return openConnection(options, key);
  } catch (error) {
    try {
      // On a full disk there is no room for the file that connections share. One that stays alone does without.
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
    // Only a new database takes the page size, and only before it gets its log. With the usual 4 KB, and with the
    // usual cache of 2 MB, a large workspace takes longer to index and to forget.
    // The log never gets shorter by itself, and the first scan of a large case makes it one of a gigabyte.
    // On macOS an ordinary flush leaves data in the disk's own memory, and a power cut could damage the database.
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
