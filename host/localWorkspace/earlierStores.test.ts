// Tests that the databases of earlier versions of the application get today's columns and indexes.
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { temporaryFolder } from '../common/testFolder.ts';
import { LinkedWorkspaceStore } from './linked-workspace-store.ts';
import { MirrorInboxStore } from './mirror-inbox.ts';
import { MirrorOutboxStore } from './mirror-outbox.ts';
import { testKeyProtector } from './testStore.ts';
import { WorkspaceFileMirrorStore } from './workspace-file-mirror.ts';

const STORES = [LinkedWorkspaceStore, MirrorInboxStore, MirrorOutboxStore, WorkspaceFileMirrorStore];
/**
 * Each section of the SQL file starts with a line such as '-- name.sqlite'. The split removes only
 * the dashes and the space, so a section begins with its file name, and everything from the first
 * line break on is SQL. `slice(1)` drops what stands before the first section.
 */
const EARLIER_TABLES = readFileSync(new URL('earlierStores.sql', import.meta.url), 'utf8')
  .split(/^-- (?=.*\.sqlite$)/m)
  .slice(1)
  .map((section) => [section.slice(0, section.indexOf('\n')), section.slice(section.indexOf('\n'))] as const);

test('opening a database of an earlier version adds all missing columns and indexes', (t) => {
  const folder = temporaryFolder(t);
  const [upgradedFolder, newFolder] = ['before', 'fresh'].map((name) => path.join(folder, name)) as [
    string,
    string,
  ];
  // The earlier databases are written here before any store runs, and SQLite creates a missing
  // database file but not its folder.
  mkdirSync(upgradedFolder);
  for (const [fileName, tables] of EARLIER_TABLES)
    createEarlierStore(path.join(upgradedFolder, fileName), tables);

  for (const baseDir of [upgradedFolder, newFolder]) {
    for (const Store of STORES) {
      const store = new Store({ baseDir, keyProtector: testKeyProtector });
      store.initialize();
      store.close();
    }
  }
  // The loop below only covers the sections of the SQL file. Without this check, a store that has
  // no section there would go unnoticed.
  assert.equal(EARLIER_TABLES.length, STORES.length);
  for (const [fileName] of EARLIER_TABLES)
    assert.deepEqual(
      describeTables(path.join(upgradedFolder, fileName)),
      describeTables(path.join(newFolder, fileName)),
      fileName,
    );
});

/** Adds a row to each table: SQLite refuses a new NOT NULL column without a default only if the table has rows. */
function createEarlierStore(databasePath: string, tables: string): void {
  const database = new DatabaseSync(databasePath);
  database.exec(tables);
  for (const table of listTableNames(database)) {
    const columns = database.prepare('SELECT name FROM pragma_table_info(?)').all(table);
    // For the columns a and b this ends in '(a,b) VALUES (0,0)', because an array in a template
    // string is joined with commas.
    database.exec(
      `INSERT INTO ${table} (${columns.map(({ name }) => name)}) VALUES (${columns.map(() => '0')})`,
    );
  }
  database.close();
}

/**
 * The position of a column is left out: SQLite adds a column at the end of an existing table,
 * while a new table may have it elsewhere.
 */
const COLUMNS = 'SELECT name, type, "notnull", dflt_value FROM pragma_table_info(?)';
/**
 * Gives one row for each column of each index. `seqno` is included because the order of the
 * columns matters in an index.
 */
const INDEXED_COLUMNS = `
  SELECT indexes.name, indexes."unique", indexes.partial, columns.seqno, columns.name AS column
  FROM pragma_index_list(?) AS indexes, pragma_index_info(indexes.name) AS columns`;

function describeTables(databasePath: string): string[] {
  const database = new DatabaseSync(databasePath);
  const parts = listTableNames(database).flatMap((table) =>
    [COLUMNS, INDEXED_COLUMNS].flatMap((query) =>
      database
        .prepare(query)
        .all(table)
        .map((part) => [table, ...Object.values(part)].join(' ')),
    ),
  );
  database.close();
  // Sorted, so that the order in which tables, columns and indexes were created makes no
  // difference.
  return parts.sort();
}

function listTableNames(database: DatabaseSync): string[] {
  // Leaves out SQLite's internal tables, such as sqlite_sequence.
  const names = "SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'";
  return database
    .prepare(names)
    .all()
    .map(({ name }) => String(name));
}
