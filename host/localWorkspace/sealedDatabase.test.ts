/*
 * Runs the sealed database on real SQLite files in temporary folders. One test measures the
 * write-ahead log around a checkpoint, the other compares what the writing connection sees with
 * what a second connection finds saved.
 */
import assert from 'node:assert/strict';
import { statSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type TestContext, test } from 'node:test';
import { temporaryFolder } from '../common/testFolder.ts';
import { openSealedDatabase } from './sealedDatabase.ts';
import { testKeyProtector } from './testStore.ts';

function openDatabase(t: TestContext, tables: string) {
  const baseDir = temporaryFolder(t);
  const databasePath = path.join(baseDir, 'test.sqlite');
  const database = openSealedDatabase({
    baseDir,
    databasePath,
    keyProtector: testKeyProtector,
    createSchema: (created) => created.exec(tables),
  });
  t.after(() => database.close());
  return { database, databasePath };
}

test("after large changes, the database's log file becomes small again", (t) => {
  const { database, databasePath } = openDatabase(t, 'CREATE TABLE texts (content)');
  const add = (bytes: number) => database.run('INSERT INTO texts VALUES (zeroblob(?))', bytes);
  const logSize = () => statSync(`${databasePath}-wal`).size;
  database.gathered.add(() => add(40_000_000));
  database.gathered.save();
  assert.ok(logSize() > 40_000_000);
  // SQLite applies `journal_size_limit` when a write starts the log again from its beginning. So a
  // tiny write follows the checkpoint before the size is measured against the limit of 16,000,000
  // bytes.
  database.gathered.checkpoint();
  add(1);
  assert.ok(logSize() < 20_000_000);
});

test("gathered changes are saved before any other change, and losing them doesn't affect other changes", (t) => {
  const { database, databasePath } = openDatabase(
    t,
    'CREATE TABLE words (word TEXT PRIMARY KEY); CREATE TABLE others (word TEXT)',
  );
  // A separate connection sees no uncommitted changes, so it shows what has really been saved.
  const disk = new DatabaseSync(databasePath, { readOnly: true });
  t.after(() => disk.close());
  const onDisk = () =>
    disk
      .prepare('SELECT word FROM words ORDER BY word')
      .all()
      .map(({ word }) => word);
  const add = (word: string) => database.run('INSERT INTO words VALUES (?)', word);
  const gather = (word: string) => database.gathered.add(() => add(word));

  const savingCalls = [
    () => database.gathered.save(),
    () => database.run('INSERT INTO others VALUES (?)', 'x'),
    () => database.get('DELETE FROM others RETURNING word'),
    () => database.transaction(() => database.run('INSERT INTO others VALUES (?)', 'x')),
  ];
  for (const [index, change] of savingCalls.entries()) {
    gather(`${index}`);
    // At index 2, the writing connection already sees three words while the disk has two. The
    // SELECT itself must not save the third.
    assert.equal(database.all('SELECT * FROM words').length, index + 1);
    assert.equal(onDisk().length, index);
    change();
    assert.equal(onDisk().length, index + 1);
  }

  gather('lost');
  // The duplicate key fails the whole batch, so 'lost' disappears with it.
  assert.throws(() => gather('0'), /UNIQUE/);
  assert.match(String(database.gathered.lastLossError), /UNIQUE/);
  add('kept');
  assert.deepEqual(onDisk(), ['0', '1', '2', '3', 'kept']);
});
