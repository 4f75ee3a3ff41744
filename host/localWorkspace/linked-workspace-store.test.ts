/*
 * Runs the store through its public methods and, where these can't show a result, looks at the
 * files and the SQLite database beneath them. Each test makes its own store, so the tests share
 * only the constants. Some close the store, alter what is on disk and initialize the same object
 * again, which is how a blocked file and an older table layout are tried. The audit tests move
 * clock.now by hand, so the order and age of events don't depend on real time.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { temporaryFolder } from '../common/testFolder.ts';
import { LinkedWorkspaceStore } from './linked-workspace-store.ts';
import { hashIdentity } from './local-agent-crypto.ts';
import { openTestStore, testKeyProtector } from './testStore.ts';

const owner = 'vokt-customer:7';
const DAY_MS = 24 * 60 * 60 * 1000;

test("only the user can read the store's files, and reopening the store keeps its data", (t) => {
  const { store, folder, baseDir, databasePath } = openTestStore(t);
  const { id } = store.createWorkspace({ ownerScope: owner, name: '案卷', rootPath: folder });
  // A function, because the modes are compared before and after they are loosened. The mask drops
  // the file type: 0o100600 for a plain file becomes 0o600.
  const modes = () =>
    ['', 'key.enc', 'state.sqlite', 'state.sqlite-wal', 'backups'].map(
      (name) => statSync(path.join(baseDir, name)).mode & 0o777,
    );
  assert.deepEqual(modes(), [0o700, 0o600, 0o600, 0o600, 0o700]);

  for (const name of ['key.enc', 'state.sqlite', 'backups']) chmodSync(path.join(baseDir, name), 0o755);
  // The store is still open here. Initializing it again has to turn 0o755 back into 0o600 for the
  // files and 0o700 for the folder, without losing the workspace.
  store.initialize();
  assert.deepEqual(modes(), [0o700, 0o600, 0o600, 0o600, 0o700]);
  assert.equal(store.findWorkspaceById({ ownerScope: owner, workspaceId: id })?.name, '案卷');

  const database = new DatabaseSync(databasePath, { readOnly: true });
  assert.equal(database.prepare('PRAGMA journal_mode').get()?.['journal_mode'], 'wal');
  database.close();

  // A closed store answers in two ways: the audit methods return quietly, so noting a cancellation
  // can't fail, while listing workspaces throws.
  store.close();
  assert.deepEqual(store.listAuditEvents({ ownerScope: owner }), []);
  store.noteUserCancelled('workspace_create', { ownerScope: owner });
  assert.throws(() => store.listWorkspaces({ ownerScope: owner }), {
    message: 'local workspace store unavailable',
  });
});

test("if the database file isn't a database, the store doesn't open and the file stays unchanged", (t) => {
  const baseDir = temporaryFolder(t);
  const databasePath = path.join(baseDir, 'state.sqlite');
  const content = 'no database '.repeat(100);
  writeFileSync(databasePath, content);
  const store = new LinkedWorkspaceStore({ baseDir, keyProtector: testKeyProtector });
  assert.throws(() => store.initialize(), /not a database/);
  assert.throws(() => store.listWorkspaces({ ownerScope: owner }), /unavailable/);
  assert.equal(readFileSync(databasePath, 'utf8'), content);
});

test("a store opens even if SQLite can't create its -shm file, as on a full disk", (t) => {
  const { store, folder, databasePath } = openTestStore(t);
  // Closing comes first because SQLite removes its own -shm file with the last connection.
  // Otherwise mkdirSync would find the name taken.
  store.close();
  // A folder with the file's name has the same effect as a full disk: SQLite can't create the file.
  mkdirSync(`${databasePath}-shm`);
  store.initialize();
  assert.ok(store.createWorkspace({ ownerScope: owner, name: '案卷', rootPath: folder }));
});

test('opening a database of an earlier version adds missing columns and leaves one default workspace', (t) => {
  const { store, databasePath } = openTestStore(t);
  const folders = ['a', 'b', 'c'].map((name) => path.join(path.dirname(databasePath), name));
  for (const rootPath of folders) {
    mkdirSync(rootPath);
    store.createWorkspace({ ownerScope: owner, name: path.basename(rootPath), rootPath });
  }
  store.close();
  const database = new DatabaseSync(databasePath);
  // The order matters: SQLite refuses to drop a column that an index uses, and the unique index
  // would refuse three defaults. Row 2 is workspace b, the one expected to keep the mark below.
  database.exec(`
    DROP INDEX idx_linked_workspaces_default;
    DROP INDEX idx_linked_files_session;
    ALTER TABLE linked_files DROP COLUMN session_id;
    ALTER TABLE linked_workspaces DROP COLUMN type;
    ALTER TABLE linked_workspaces DROP COLUMN source;
    ALTER TABLE linked_workspaces DROP COLUMN shared;
    UPDATE linked_workspaces SET is_default = 1;
    UPDATE linked_workspaces SET created_at = '2026-01-01T00:00:00.000Z' WHERE rowid = 2;
  `);

  store.initialize();
  const workspaces = store.listWorkspaces({ ownerScope: owner });
  assert.deepEqual(
    workspaces.map(({ name, type, source, shared, is_default }) => [name, type, source, shared, is_default]),
    [
      ['c', 'user-local', 'user', false, false],
      ['b', 'user-local', 'user', false, true],
      ['a', 'user-local', 'user', false, false],
    ],
  );
  // Workspace b is the default already, so marking a and c as well must break the unique index.
  // This shows that opening the store created the index again.
  assert.throws(() => database.exec('UPDATE linked_workspaces SET is_default = 1'), /UNIQUE/);
  assert.doesNotThrow(() => database.exec('SELECT session_id FROM linked_files'));
  database.close();
});

test('the audit log records how operations ended, and contains file ids only as hashes', (t) => {
  const { store, folder, clock } = openTestStore(t);
  const request = { ownerScope: owner, name: '秘密', rootPath: folder };
  const { id } = store.createWorkspace(request);
  clock.now += 1;
  // The same owner and folder again: the log below shows this as workspace_restore with the id of
  // the first call.
  store.createWorkspace(request);
  clock.now += 1;
  assert.throws(() => store.createWorkspace({ ...request, rootPath: path.join(folder, '没有') }), /ENOENT/);
  clock.now += 1;
  const fileId = 'lf_00';
  store.noteUserCancelled('document_export', { ownerScope: owner, workspaceId: id, fileId });
  store.noteUserCancelled('x');

  const events = store.listAuditEvents({ ownerScope: owner });
  assert.deepEqual(
    events.map((event) => [event.operation, event.result, event.workspace_id, event.error_code]),
    [
      ['document_export', 'cancelled', id, null],
      ['workspace_create', 'failed', '', 'INTERNAL_ERROR'],
      ['workspace_restore', 'success', id, null],
      ['workspace_create', 'success', id, null],
    ],
  );
  assert.equal(events[0]?.file_id_digest, hashIdentity(fileId));
  assert.deepEqual(store.listAuditEvents({ ownerScope: 'vokt-customer:8' }), []);
});

test('every 100th audit event deletes old events and those above the limit', (t) => {
  const { store, clock } = openTestStore(t, { maxAuditEvents: 150 });
  const writeEvents = (count: number) => {
    for (let index = 0; index < count; index += 1) store.noteUserCancelled('document_import');
  };
  const countUpTo = (limit: number) => store.listAuditEvents({ ownerScope: '', limit }).length;
  // Age alone deletes nothing: these 99 events are still there after 91 days, and the 100th event
  // then removes them all and stays itself.
  writeEvents(99);
  clock.now += 91 * DAY_MS;
  assert.equal(countUpTo(1000), 99);
  writeEvents(1);
  assert.equal(countUpTo(1000), 1);
  // These are events 101 to 299. At event 200 there are 101 recent ones, below the limit of 150,
  // so they stay and the count grows to 200. Event 300 would make 201 and cuts them to 150.
  writeEvents(199);
  assert.equal(countUpTo(1000), 200);
  writeEvents(1);
  assert.equal(countUpTo(1000), 150);
  // There are 150 events, so the 100 for a limit of 0 or NaN is a default and not the number of
  // rows.
  assert.deepEqual([0, -3, 2.5, Number.NaN].map(countUpTo), [100, 1, 2, 100]);
});
