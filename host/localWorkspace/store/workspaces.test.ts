/*
 * These tests run the workspace store against real folders and a real SQLite file, and check both
 * what its methods return and what they leave on disk. A test opens its own store, so no rows pass
 * from one test to another, and builds its folders under the store's test folder. Several helpers
 * go behind the store's back: they open a second connection to the same database to add index rows
 * and backups, to alter recorded folder data, or to count what remains. Others replace parts of
 * `fs`, which is shared by the whole process and must therefore be put back afterwards. Where
 * times matter, the test moves or replaces the clock itself.
 */
import assert from 'node:assert/strict';
import fs, {
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type TestContext, test } from 'node:test';
import { LinkedWorkspaceStore } from '../linked-workspace-store.ts';
import { createLocalId, encryptField, openDataKey } from '../local-agent-crypto.ts';
import { openTestStore, testKeyProtector } from '../testStore.ts';
import type { CreateWorkspaceRequest } from './workspaceCreation.ts';

/**
 * The deletion test names attachment folders after the last character of these scopes, giving
 * `dshs_7` and `dshs_8`, so the two must end differently.
 */
const owner = 'vokt-customer:7';
const other = 'vokt-customer:8';
/**
 * A well-formed id, so that a call that is refused with it fails because of its scope and not
 * because of this value.
 */
const cloudId = '0d8f3a52-7a0f-4d6e-9a39-1f1a2b3c4d5e';

type TestStore = ReturnType<typeof openTestStore>;

/**
 * Existing folders are no error here, and missing parents are created too: `makeFolder(opened,
 * '2026', '乙')` makes both levels.
 */
function makeFolder({ folder }: TestStore, ...names: string[]): string {
  const createdFolder = path.join(folder, ...names);
  mkdirSync(createdFolder, { recursive: true });
  return createdFolder;
}

/** Puts a file into the workspace's folder and its index, as an import would. */
function addFile({ baseDir, databasePath }: TestStore, workspaceId: string, root: string, relative: string) {
  // The relative path may contain folders that don't exist yet, and `writeFileSync` would fail
  // without them.
  mkdirSync(path.dirname(path.join(root, relative)), { recursive: true });
  writeFileSync(path.join(root, relative), relative);
  // The key comes from the store's own base folder and is opened with the same test protector, so
  // the row is encrypted under that store's data key.
  const seal = (text: string) => encryptField(openDataKey(baseDir, testKeyProtector), text);
  const id = createLocalId('lf');
  const database = new DatabaseSync(databasePath);
  // The area follows from the path: `a.txt` becomes `my_file`, while
  // `hollarvine-session-attachments/dshs_7/a.txt` contains a slash and becomes
  // `session_attachment`.
  database
    .prepare(
      `INSERT INTO linked_files (id, workspace_id, relative_path_enc, name_enc, summary_enc, content_hash, version,
         size, mtime_ns, summary_provider, area, updated_at)
       VALUES (?, ?, ?, ?, ?, '', '', 1, '1', 'rule', ?, '')`,
    )
    .run(
      id,
      workspaceId,
      seal(relative),
      seal(path.basename(relative)),
      seal(''),
      relative.includes('/') ? 'session_attachment' : 'my_file',
    );
  // One token per file keeps both tables at equal counts, so a test can see whether tokens
  // disappear together with their files.
  database.prepare("INSERT INTO linked_index_tokens VALUES ('word', ?, 'filename', 12)").run(id);
  database.close();
}

/** Adds a backup with an empty file to the workspace. */
function addBackup({ baseDir, databasePath }: TestStore, workspaceId: string): void {
  // The id links the row to its file `<id>.enc`, so tests can check that both are removed. The
  // `backups` folder must already exist, because writing a file doesn't create it.
  const id = createLocalId('lfb');
  writeFileSync(path.join(baseDir, 'backups', `${id}.enc`), '');
  const database = new DatabaseSync(databasePath);
  // The statement names no columns, so the values must match the table's columns in number and
  // order. A new column breaks this helper.
  database
    .prepare("INSERT INTO document_backups VALUES (?, '', ?, '', x'', x'', '', 'my_file', 1, '')")
    .run(id, workspaceId);
  database.close();
}

/**
 * There is no WHERE clause, so the change hits the rows of all workspaces. The text is inserted as
 * SQL, which lets callers use expressions such as `root_birth + 1`.
 */
function changeRows({ databasePath }: TestStore, change: string): void {
  const database = new DatabaseSync(databasePath);
  database.exec(`UPDATE linked_workspaces SET ${change}`);
  database.close();
}

/**
 * A table name can't be bound as a parameter, so it is inserted into the text. Callers pass fixed
 * names.
 */
function countRows({ databasePath }: TestStore, table: string): unknown {
  const database = new DatabaseSync(databasePath, { readOnly: true });
  const count = database.prepare(`SELECT COUNT(*) AS count FROM ${table}`).get()?.['count'];
  database.close();
  return count;
}

test('a user gets only one workspace for a folder, even if he chooses a link to the folder', (t) => {
  const opened = openTestStore(t);
  const { store, folder } = opened;
  const rootPath = makeFolder(opened, '案卷');
  const link = path.join(folder, 'link');
  symlinkSync(rootPath, link);

  const { workspace, restored } = store.createOrRestoreWorkspace({
    ownerScope: owner,
    name: ' 甲 ',
    rootPath,
  });
  assert.equal(restored, false);
  // The id is generated, so it is taken from the result. The other values are fixed: the name has
  // lost its surrounding spaces, and the displayed directory is the last part of the path, not the
  // full path.
  assert.deepEqual(workspace, {
    id: workspace.id,
    name: '甲',
    workspace_mode: 'local_files',
    origin: 'local',
    sync_policy: 'never',
    directory_display: '案卷',
    status: 'available',
    type: 'user-local',
    source: 'user',
    is_default: false,
    shared: false,
    created_at: '2026-03-01T08:00:00.000Z',
    updated_at: '2026-03-01T08:00:00.000Z',
  });
  // The link leads to a folder that already has a workspace, so the result is the existing one,
  // still named 甲. The new name 乙 is ignored.
  assert.deepEqual(store.createOrRestoreWorkspace({ ownerScope: owner, name: '乙', rootPath: link }), {
    workspace,
    restored: true,
  });
  // The rule of one workspace per folder holds for each owner separately. An empty name is
  // accepted here, although renaming to a blank name is refused.
  assert.notEqual(store.createWorkspace({ ownerScope: other, name: '', rootPath }).id, workspace.id);
});

test('if the user moves a folder and chooses it again, its workspace continues at the new path', (t) => {
  const opened = openTestStore(t);
  const { store, folder, clock } = opened;
  const request = { ownerScope: owner, name: '甲', rootPath: makeFolder(opened, 'old') };
  const workspace = store.createWorkspace(request);
  const scope = { ownerScope: owner, workspaceId: workspace.id };
  const newPlace = path.join(folder, 'new');
  // Renaming keeps the folder's inode number and creation time, which is what lets the store
  // recognise it elsewhere. Nothing is left at the old path, so the workspace is unavailable until
  // the user chooses the folder again.
  renameSync(request.rootPath, newPlace);
  assert.equal(store.isWorkspaceRootAvailable(scope), false);

  // One second later, `updated_at` must go from 08:00:00.000Z to 08:00:01.000Z, while the id, the
  // name 甲 and the other fields stay.
  clock.now += 1000;
  assert.deepEqual(store.createOrRestoreWorkspace({ ...request, name: '乙', rootPath: newPlace }), {
    workspace: { ...workspace, updated_at: '2026-03-01T08:00:01.000Z' },
    restored: true,
  });
  assert.equal(store.isWorkspaceRootAvailable(scope), true);
  assert.equal(store.resolveWorkspaceRecordedRoot(scope), newPlace);
});

const isLinux = process.platform === 'linux';
/** The numbers that Linux uses for these file systems. */
const [ext4, smb] = [0xef53, 0xfe534d42];

/** Makes all folders seem to be on a disk of this type. `readBirthTime` can replace their creation times. */
function mockDisk(t: TestContext, type: number, readBirthTime?: (stat: fs.BigIntStats) => bigint): void {
  // The real function is taken before the mock replaces it. If the mock called `fs.statSync`
  // instead, it would call itself endlessly.
  const { statSync } = fs;
  t.mock.method(fs, 'statfsSync', () => ({ type }));
  t.mock.method(fs, 'statSync', (...given: Parameters<typeof statSync>) => {
    const stat = statSync(...given) as fs.BigIntStats | undefined;
    // `statSync` can return undefined for a missing path when it is told not to throw, and that
    // result is passed on as it is.
    return stat && readBirthTime ? Object.assign(stat, { birthtimeNs: readBirthTime(stat) }) : stat;
  });
  // Modules that import `statSync` or `statfsSync` by name would keep the real functions without
  // this call, because changing the `fs` object doesn't update named imports.
  syncBuiltinESMExports();
  // Restoring the object isn't enough: the named imports must be synchronised again, or later
  // tests would still get the mocked functions.
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
}

// A file system may give a deleted folder's inode number to the next new folder, which a test
// can't force. So the row of the deleted folder is edited to carry the new folder's numbers, and
// the creation time is all that tells the two apart.
test('a new folder becomes a new workspace, even if it has the inode number of a deleted folder', {
  skip: !isLinux,
}, (t) => {
  mockDisk(t, ext4);
  const opened = openTestStore(t);
  const { store } = opened;
  const request = { ownerScope: owner, name: '甲', rootPath: makeFolder(opened, '甲') };
  const workspaceId = store.createWorkspace(request).id;
  rmSync(request.rootPath, { recursive: true });
  const rootPath = makeFolder(opened, '2026', '乙');
  const { dev, ino } = statSync(rootPath);
  // The first call creates the workspace. A later call finds the same folder again and returns
  // that workspace, which is how the deletion below gets its id.
  const linkFolder = () => store.createOrRestoreWorkspace({ ...request, name: '乙', rootPath });
  // Device and inode now match the new folder exactly, but the recorded creation time of 1 can't
  // be its own.
  changeRows(opened, `root_identity = '${dev}:${ino}', root_birth = '1'`);
  assert.equal(linkFolder().restored, false);
  const attachments = makeFolder(opened, '2026', '乙', 'hollarvine-session-attachments');
  // The old row still carries the same device and inode numbers at this point, and yet the new
  // workspace's attachment folder must go.
  store.deleteWorkspace({ ownerScope: owner, workspaceId: linkFolder().workspace.id });
  assert.equal(existsSync(attachments), false);

  // Earlier versions recorded when the row was created, but not when the folder was created.
  changeRows(opened, "root_birth = NULL, created_at = '2001-01-01T00:00:00.000Z'");
  // The row claims to be from 2001, but the folder was made during this test. A folder younger
  // than the row can't be the one that the row was created for.
  assert.equal(linkFolder().restored, false);

  // The first use of the workspace adds the folder's creation time. From then on, another folder at the same path is
  // recognised as a different one.
  const scope = { ownerScope: owner, workspaceId };
  // The folder moves to the path that the first workspace has recorded, so that scanning this
  // workspace finds a folder with matching numbers there.
  renameSync(rootPath, request.rootPath);
  store.scanWorkspace(scope);
  // In SQL, NULL + 1 is still NULL, so this changes the first workspace's row only because the
  // scan has stored a time.
  changeRows(opened, 'root_birth = root_birth + 1');
  assert.equal(store.isWorkspaceRootAvailable(scope), false);
});

// Comparing creation times helps only where they are constant. On these disks the comparison would
// reject the user's own folder, so the store has to recognise it without that.
test("a folder keeps its workspace on disks that don't report true creation times", async (t) => {
  const disks: [string, number, (stat: fs.BigIntStats) => bigint][] = [
    ['no creation time', ext4, () => 0n],
    ['the time of the last change', ext4, ({ ctimeNs }) => ctimeNs],
    ['another time for each request', smb, () => process.hrtime.bigint()],
  ];
  for (const [name, type, readBirthTime] of disks) {
    // Each disk gets its own test context, so its mocks are removed before those of the next disk
    // are installed.
    await t.test(name, (t) => {
      mockDisk(t, type, readBirthTime);
      const opened = openTestStore(t);
      const { store } = opened;
      const request = { ownerScope: owner, name: '', rootPath: makeFolder(opened, 'old') };
      const { id } = store.createWorkspace(request);
      // A new entry changes the folder's `ctimeNs`. On the disk that reports this as the creation
      // time, the folder now seems to be younger than when it was linked.
      makeFolder(opened, 'old', '案卷');
      assert.equal(store.isWorkspaceRootAvailable({ ownerScope: owner, workspaceId: id }), true);
      const newPlace = path.join(opened.folder, 'new');
      renameSync(request.rootPath, newPlace);
      // `createWorkspace` also returns an existing workspace when it recognises the folder, so an
      // equal id means that no second one was made.
      assert.equal(store.createWorkspace({ ...request, rootPath: newPlace }).id, id);
    });
  }
});

test('a folder is recognised after a restart, even if the system has given its disk another number', (t) => {
  const opened = openTestStore(t);
  const { store } = opened;
  const request = { ownerScope: owner, name: '', rootPath: makeFolder(opened, '案卷') };
  const workspace = store.createWorkspace(request);
  const scope = { ownerScope: owner, workspaceId: workspace.id };
  // The identity has the form `device:inode`, and `||` joins text in SQLite. `66:1234` becomes
  // `966:1234`: another device with the same inode, which must still be accepted.
  changeRows(opened, "root_identity = '9' || root_identity");
  assert.equal(store.isWorkspaceRootAvailable(scope), true);
  assert.deepEqual(store.createOrRestoreWorkspace(request), { workspace, restored: true });

  // Now the digit goes to the end, so `66:1234` would become `66:12349`. Another inode means
  // another folder, even though the recorded creation time is unchanged.
  changeRows(opened, "root_identity = root_identity || '9'");
  assert.equal(store.isWorkspaceRootAvailable(scope), false);
});

test('if creating a workspace fails, the workspace does not appear in the list', (t) => {
  const opened = openTestStore(t);
  const { store, folder } = opened;
  writeFileSync(path.join(folder, 'a.txt'), '');
  const managed = createLocalId('lws');
  // The path ends in the workspace id, as a managed workspace requires, but a file is there. The
  // request thus passes the path check and fails because there is no folder.
  const managedRoot = path.join(folder, managed);
  writeFileSync(managedRoot, '');
  // The first case has two wrong fields and expects the error for the type, so the type must be
  // checked before the source.
  const cases: [Partial<Record<keyof CreateWorkspaceRequest, unknown>>, string][] = [
    [{ type: 'remote', source: 'nobody' }, 'WORKSPACE_TYPE_INVALID'],
    [{ source: 'nobody' }, 'WORKSPACE_SOURCE_INVALID'],
    [{ rootPath: path.join(folder, 'a.txt') }, 'WORKSPACE_UNAVAILABLE'],
    [{ type: 'managed-local' }, 'workspace id invalid'],
    [{ type: 'managed-local', workspaceId: managed }, 'WORKSPACE_ROOT_MISMATCH'],
    [{ type: 'managed-local', workspaceId: managed, rootPath: managedRoot }, 'WORKSPACE_UNAVAILABLE'],
    [{ workspaceId: 'lws_1' }, 'workspace id invalid'],
  ];
  for (const [fields, message] of cases) {
    const request = { ownerScope: owner, name: '', rootPath: folder, ...fields } as CreateWorkspaceRequest;
    assert.throws(() => store.createLocalWorkspace(request), { message });
  }
  assert.deepEqual(store.listWorkspaces({ ownerScope: owner }), []);
});

/** Returns the request with which the application creates a user's default workspace. */
function createDefaultRequest({
  folder,
}: Pick<TestStore, 'folder'>): CreateWorkspaceRequest & { workspaceId: string } {
  // Each call makes a new id and thus a new path, so two requests never agree by accident. The
  // folder isn't created here; that is left to the store.
  const workspaceId = createLocalId('lws');
  return {
    ownerScope: owner,
    name: '默认工作空间',
    rootPath: path.join(folder, 'workspaces', workspaceId),
    type: 'managed-local',
    source: 'system',
    isDefault: true,
    workspaceId,
  };
}

test("a user has one default workspace, which can't be deleted", (t) => {
  const opened = openTestStore(t);
  const { store } = opened;
  const request = createDefaultRequest(opened);
  const { workspace } = store.createLocalWorkspace(request);
  assert.equal(workspace.id, request.workspaceId);
  assert.deepEqual(readdirSync(path.dirname(request.rootPath)), [workspace.id]);
  // The second request has another id and path, but the user already has a default workspace, so
  // that one is returned.
  assert.deepEqual(store.createLocalWorkspace(createDefaultRequest(opened)), { workspace, restored: true });
  assert.deepEqual(store.findDefaultWorkspace({ ownerScope: owner }), workspace);
  assert.equal(store.findDefaultWorkspace({ ownerScope: other }), null);
  assert.throws(() => store.deleteWorkspace({ ownerScope: owner, workspaceId: workspace.id }), {
    message: 'DEFAULT_WORKSPACE_UNDELETABLE',
  });
});

// The test needs no real concurrency. The first store's clock runs a callback when it is read, and
// this callback lets a second store finish its creation in the middle of the first one's.
test('if two default workspaces are created at once, only the one that is saved first is kept', (t) => {
  const clockCallbacks: (() => unknown)[] = [];
  const opened = openTestStore(t, {
    now: () => {
      // Once the list is empty, reading the clock has no side effect. The callbacks are added
      // after both stores are open, so opening them uses none up.
      clockCallbacks.shift()?.();
      return 0;
    },
  });
  // The rival works on the same base folder but has its own clock, so its creation doesn't consume
  // callbacks.
  const rival = new LinkedWorkspaceStore({ baseDir: opened.baseDir, keyProtector: testKeyProtector });
  rival.initialize();
  t.after(() => rival.close());
  const rivalRequest = createDefaultRequest(opened);
  // The clock is read when the creation starts and again right before its row is written.
  clockCallbacks.push(
    () => {},
    () => rival.createLocalWorkspace(rivalRequest),
  );
  const { workspace, restored } = opened.store.createLocalWorkspace(createDefaultRequest(opened));
  // The first store must notice the rival's row when it saves, drop its own request and report the
  // rival's workspace as restored.
  assert.deepEqual([workspace.id, restored], [rivalRequest.workspaceId, true]);
  assert.equal(opened.store.listWorkspaces({ ownerScope: owner }).length, 1);
});

test("another folder at the workspace's path isn't used until the user confirms it", (t) => {
  const opened = openTestStore(t);
  const { store, folder } = opened;
  const rootPath = makeFolder(opened, '案卷');
  const workspaceId = store.createWorkspace({ ownerScope: owner, name: '', rootPath }).id;
  const scope = { ownerScope: owner, workspaceId };
  addFile(opened, workspaceId, rootPath, 'a.txt');
  addBackup(opened, workspaceId);
  renameSync(rootPath, path.join(folder, 'away'));
  // The path is the same as before, but the folder is a new, empty one. The original still exists
  // as `away`, so the two can't share an inode number.
  makeFolder(opened, '案卷');

  assert.equal(store.isWorkspaceRootAvailable(scope), false);
  assert.equal(store.resolveWorkspaceRecordedRoot(scope), rootPath);
  assert.equal(store.countWorkspaceFiles(scope), 1);
  // Deleting a workspace also removes attachments from its folder, so it is refused while another
  // folder is in that place.
  assert.throws(() => store.deleteWorkspace(scope), { message: 'WORKSPACE_UNAVAILABLE' });
  assert.throws(() => store.restoreManagedWorkspaceRoot(scope), { message: 'WORKSPACE_TYPE_INVALID' });

  // The status is changed first, so that `available` in the next line shows that confirming the
  // folder resets it.
  store.markWorkspaceDegraded(scope);
  assert.equal(store.reinitializeWorkspaceDirectory(scope).status, 'available');
  assert.equal(store.isWorkspaceRootAvailable(scope), true);
  const tables = ['linked_files', 'linked_index_tokens', 'document_backups'];
  // The file entry and its token described the old folder and are gone. The backup stays, as its
  // content doesn't depend on the folder.
  assert.deepEqual(
    tables.map((table) => countRows(opened, table)),
    [0, 0, 1],
  );

  // If the user has moved the files to another disk, the index stays. It contains, for example, to which chat a file
  // was attached.
  addFile(opened, workspaceId, rootPath, 'a.txt');
  const movedFolder = path.join(folder, '另一个磁盘');
  // The first three aren't absolute paths, and `movedFolder` doesn't exist yet. The check below
  // makes sure that a refused call neither changes the recorded path nor creates the folder.
  for (const unusablePath of ['.', '', '5', movedFolder])
    assert.throws(() => store.reinitializeWorkspaceDirectory({ ...scope, rootPath: unusablePath }), {
      message: 'WORKSPACE_UNAVAILABLE',
    });
  assert.deepEqual([store.resolveWorkspaceRecordedRoot(scope), existsSync(movedFolder)], [rootPath, false]);
  renameSync(rootPath, movedFolder);
  store.reinitializeWorkspaceDirectory({ ...scope, rootPath: movedFolder });
  assert.deepEqual(
    [store.resolveWorkspaceRecordedRoot(scope), countRows(opened, 'linked_files')],
    [movedFolder, 1],
  );
  const managed = createDefaultRequest(opened);
  store.createLocalWorkspace(managed);
  // A managed workspace has its folder at a path ending in its id, so it can't be pointed to a
  // folder of the user's choice.
  assert.throws(() => store.reinitializeWorkspaceDirectory({ ...managed, rootPath: movedFolder }), {
    message: 'WORKSPACE_TYPE_INVALID',
  });
});

test('the missing folder of a managed workspace is created again', (t) => {
  const opened = openTestStore(t);
  const { store, folder } = opened;
  const request = createDefaultRequest(opened);
  store.createLocalWorkspace(request);
  // The old folder is kept under another name, so the new one surely has a different inode number.
  // Being available at the end therefore means that the store has accepted the new folder as the
  // workspace's own.
  renameSync(request.rootPath, path.join(folder, 'away'));
  assert.equal(store.isWorkspaceRootAvailable(request), false);
  assert.equal(store.restoreManagedWorkspaceRoot(request).id, request.workspaceId);
  assert.equal(store.isWorkspaceRootAvailable(request), true);
});

test('changes to a workspace are saved and move it to the top of the list', (t) => {
  const opened = openTestStore(t);
  const { store, clock } = opened;
  const [first, second] = ['a', 'b'].map((name) => {
    // Without a step between the two creations, both would have the same time and their order in
    // the list would be undetermined.
    clock.now += 1;
    return store.createWorkspace({ ownerScope: owner, name, rootPath: makeFolder(opened, name) }).id;
  }) as [string, string];
  const scope = { ownerScope: owner, workspaceId: first };
  const listIds = () => store.listWorkspaces({ ownerScope: owner }).map(({ id }) => id);
  const runtimeScope = { ownerScope: owner, deviceId: 'd', environment: 'production' };
  store.setLastActiveWorkspaceId({ ...runtimeScope, workspaceId: first });
  // Remembering the last active workspace isn't a change to the workspace, so `first` stays below
  // `second`.
  assert.deepEqual(listIds(), [second, first]);
  assert.equal(store.getLastActiveWorkspaceId(runtimeScope), first);
  assert.equal(store.getLastActiveWorkspaceId({ ...runtimeScope, environment: 'development' }), '');

  clock.now += 1;
  // Spaces are removed before the name is cut to 255 characters. In the opposite order, the two
  // leading spaces would count and only 253 characters would remain.
  store.renameWorkspace({ ...scope, name: `  ${'名'.repeat(300)}` });
  assert.deepEqual(listIds(), [first, second]);
  assert.equal(store.findWorkspaceById(scope)?.name, '名'.repeat(255));
  assert.equal(store.setWorkspaceShared({ ...scope, shared: true }).shared, true);
  const bound = store.setConversationWorkspaceId({
    ...scope,
    conversationWorkspaceId: cloudId.toUpperCase(),
  });
  assert.equal(bound.conversation_workspace_id, cloudId.toUpperCase());
  const unlinked = store.unlinkWorkspaceCloudBinding(scope);
  // The `in` check demands that the field is absent, not merely undefined. Removing the cloud
  // binding also ends the sharing.
  assert.deepEqual([unlinked.shared, 'conversation_workspace_id' in unlinked], [false, false]);
});

test('invalid requests and requests of another user are refused and change nothing', (t) => {
  const opened = openTestStore(t);
  const { store, folder } = opened;
  const workspace = store.createWorkspace({ ownerScope: owner, name: '甲', rootPath: folder });
  // Operations that would fail for the real owner are included as well: restoring the root is
  // refused for a workspace of this type, but another user must get `WORKSPACE_NOT_FOUND`, so
  // ownership is checked first.
  const operations: ((scope: { ownerScope: string; workspaceId: string }) => unknown)[] = [
    (scope) => store.renameWorkspace({ ...scope, name: '乙' }),
    (scope) => store.setWorkspaceShared({ ...scope, shared: true }),
    (scope) => store.setConversationWorkspaceId({ ...scope, conversationWorkspaceId: cloudId }),
    (scope) => store.unlinkWorkspaceCloudBinding(scope),
    (scope) => store.markWorkspaceDegraded(scope),
    (scope) => store.markWorkspaceAvailable(scope),
    (scope) => store.reinitializeWorkspaceDirectory(scope),
    (scope) => store.restoreManagedWorkspaceRoot(scope),
    (scope) => store.countWorkspaceFiles(scope),
    (scope) => store.resolveWorkspaceRecordedRoot(scope),
    (scope) => store.deleteWorkspace(scope),
  ];
  for (const operation of operations) {
    assert.throws(() => operation({ ownerScope: other, workspaceId: workspace.id }), {
      message: 'WORKSPACE_NOT_FOUND',
    });
    assert.throws(() => operation({ ownerScope: owner, workspaceId: 'lws_1' }), {
      message: 'workspace id invalid',
    });
  }
  const scope = { ownerScope: owner, workspaceId: workspace.id };
  assert.throws(() => store.renameWorkspace({ ...scope, name: '  ' }), { message: 'WORKSPACE_NAME_INVALID' });
  // The text 'true' is refused and not converted, since any non-empty text, even 'false', would
  // count as true.
  assert.throws(() => store.setWorkspaceShared({ ...scope, shared: 'true' as unknown as boolean }), {
    message: 'WORKSPACE_SHARED_INVALID',
  });
  assert.throws(() => store.setConversationWorkspaceId({ ...scope, conversationWorkspaceId: 'x' }), {
    message: 'conversation workspace id invalid',
  });
  // Looking up a workspace returns null for another user, unlike the operations above, which
  // throw.
  assert.equal(store.findWorkspaceById({ ...scope, ownerScope: other }), null);
  assert.deepEqual(store.listWorkspaces({ ownerScope: owner }), [workspace]);
});

test("deleting a workspace keeps the user's own files", (t) => {
  const opened = openTestStore(t);
  const { store, baseDir } = opened;
  const rootPath = makeFolder(opened, '案卷');
  // Both users link the same folder, so their attachments lie side by side in it and deleting one
  // workspace must not touch the other's.
  const [mine, theirs] = [owner, other].map((ownerScope) => {
    const { id } = store.createWorkspace({ ownerScope, name: '', rootPath });
    addFile(opened, id, rootPath, `hollarvine-session-attachments/dshs_${ownerScope.slice(-1)}/a.txt`);
    addBackup(opened, id);
    return { ownerScope, workspaceId: id };
  }) as [{ ownerScope: string; workspaceId: string }, { ownerScope: string; workspaceId: string }];
  addFile(opened, mine.workspaceId, rootPath, '起诉状.txt');
  // Folders are listed as well as files, so empty folders left behind would be noticed. Sorting
  // makes the order independent of the disk.
  const listLeftFiles = () => readdirSync(rootPath, { recursive: true }).sort();
  const tables = ['linked_workspaces', 'linked_files', 'linked_index_tokens', 'document_backups'];

  store.deleteWorkspace(mine);
  assert.deepEqual(listLeftFiles(), [
    'hollarvine-session-attachments',
    path.join('hollarvine-session-attachments', 'dshs_8'),
    path.join('hollarvine-session-attachments', 'dshs_8', 'a.txt'),
    '起诉状.txt',
  ]);
  // Before the deletion there were 2 workspaces, 3 files, 3 tokens and 2 backups. What remains is
  // the other user's single row in each table.
  assert.deepEqual(
    tables.map((table) => countRows(opened, table)),
    [1, 1, 1, 1],
  );
  assert.equal(readdirSync(path.join(baseDir, 'backups')).length, 1);

  store.deleteWorkspace(theirs);
  // With the last workspace gone, the attachment folder itself disappears too, but the user's
  // document stays although no workspace lists it any more.
  assert.deepEqual(listLeftFiles(), ['起诉状.txt']);
  assert.deepEqual(
    tables.map((table) => countRows(opened, table)),
    [0, 0, 0, 0],
  );
  assert.equal(readdirSync(path.join(baseDir, 'backups')).length, 0);
});

test('deleting a workspace deletes no files outside its folder, even if a link leads there', (t) => {
  const opened = openTestStore(t);
  const { store } = opened;
  const rootPath = makeFolder(opened, '案卷');
  const outside = makeFolder(opened, 'outside');
  const { id } = store.createWorkspace({ ownerScope: owner, name: '', rootPath });
  // With a second workspace on the folder, the deletion can't simply drop the whole attachment
  // folder, as the previous test shows.
  store.createWorkspace({ ownerScope: other, name: '', rootPath });
  addFile(opened, id, rootPath, 'hollarvine-session-attachments/dshs_7/a.txt');
  writeFileSync(path.join(outside, 'a.txt'), '');
  const sessionDir = path.join(rootPath, 'hollarvine-session-attachments', 'dshs_7');
  // The real session folder is swapped for a link, so the indexed path
  // `hollarvine-session-attachments/dshs_7/a.txt` now leads to `outside/a.txt`. That file has the
  // same name on purpose: a deletion that followed the link would hit it.
  renameSync(sessionDir, path.join(rootPath, 'away'));
  symlinkSync(outside, sessionDir);
  store.deleteWorkspace({ ownerScope: owner, workspaceId: id });
  assert.ok(existsSync(path.join(outside, 'a.txt')));
});
