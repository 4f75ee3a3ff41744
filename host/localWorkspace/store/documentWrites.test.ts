/*
 * Exercises the changes a store makes to workspace files: creating, updating, overwriting,
 * renaming, deleting, restoring and exporting. Each test opens its own temporary workspace,
 * usually scans it to get file ids and versions, and then compares the outcome with the real
 * folder, the index and the backups. Several tests interfere from outside, with a full disk, a
 * full database or another program that saves at the wrong moment. Those that replace functions of
 * `node:fs` must call `syncBuiltinESMExports` after mocking and again after restoring, because
 * named imports keep the old function otherwise.
 */
import assert from 'node:assert/strict';
import fs, {
  chmodSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { SealedDatabase } from '../sealedDatabase.ts';
import { fillDatabase, fillDisk, openTestWorkspace } from '../testStore.ts';

const read = (...names: string[]) => readFileSync(path.join(...names), 'utf8');

test('if two writers save the same file at once, the second one gets a version conflict', async (t) => {
  const { store, scope, root } = openTestWorkspace(t);
  // Both writes are started before either is awaited, so they really compete. `allSettled` keeps
  // the order of the calls, which shows that the first caller wins.
  const outcomeOf = async (writes: Promise<unknown>[]) =>
    (await Promise.allSettled(writes)).map((write) =>
      write.status === 'fulfilled' ? 'written' : write.reason.message,
    );
  const create = (content: string) => store.createDocument({ ...scope, relativePath: 'a.md', content });
  assert.deepEqual(await outcomeOf([create('1'), create('2')]), ['written', 'VERSION_CONFLICT']);
  assert.equal(read(root, 'a.md'), '1');

  // `createDocument` files a document under `output_file` unless it is told otherwise, so it is
  // listed there.
  const [{ id: fileId, version: expectedVersion }] = store.listFiles({ ...scope, area: 'output_file' });
  // Both updates carry the same version. The first one changes it, which makes the second one
  // outdated.
  const update = (content: string) =>
    store.updateDocumentById({ ...scope, fileId, expectedVersion, content });
  assert.deepEqual(await outcomeOf([update('3'), update('4')]), ['written', 'VERSION_CONFLICT']);
  assert.equal(read(root, 'a.md'), '3');
  // The folder must hold nothing else, such as a temporary file from the refused write.
  assert.deepEqual(readdirSync(root), ['a.md']);
});

/**
 * On other systems this is `false`, which means that the test isn't skipped.
 */
const reasonToSkip = process.platform === 'win32' && 'Windows has no such permissions';

test('a saved file keeps its permissions for colleagues', { skip: reasonToSkip }, async (t) => {
  const { store, scope, root, addFile } = openTestWorkspace(t);
  const target = addFile('a.txt');
  // The mask drops the file type bits, so that a regular file with 0o644 gives '644'.
  const modeOf = (name: string) => (statSync(path.join(root, name)).mode & 0o777).toString(8);
  const save = () =>
    store.createDocument({ ...scope, relativePath: 'a.txt', content: 'new', expectedAbsent: false });
  // Content is saved over the same file each time, so its mode has to be carried over to whatever
  // takes its place.
  for (const mode of [0o644, 0o664, 0o600]) {
    chmodSync(target, mode);
    await save();
    assert.equal(modeOf('a.txt'), mode.toString(8));
  }
  // A new file has no earlier mode to keep and is readable by its owner only.
  await store.createDocument({ ...scope, relativePath: 'b.txt', content: '' });
  assert.equal(modeOf('b.txt'), '600');

  // The file belongs to a group of which the user isn't a member. His own group may not get more rights than everybody.
  t.mock.method(fs, 'chownSync', () => {
    throw Object.assign(new Error(), { code: 'EPERM' });
  });
  // Without this, modules that import `chownSync` by name would still call the real one.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  // With the wrong group on the new file, the group keeps only what everybody has. In 664 the
  // group's 6 falls to the 4 of the others, and in 640 its 4 falls to 0.
  for (const [mode, newMode] of [
    [0o664, '644'],
    [0o640, '600'],
  ] as const) {
    chmodSync(target, mode);
    await save();
    assert.equal(modeOf('a.txt'), newMode);
  }
});

test('saving a file decrypts only the index records of files with similar names', async (t) => {
  const { store, scope, addFile } = openTestWorkspace(t);
  // Fifty files, numbered 10 to 59. The names differ only in the number.
  for (let number = 10; number < 60; number += 1) addFile(`证据 ${number}.txt`);
  store.scanWorkspace(scope);
  // Without a replacement function, the mock still calls the real `unseal` and merely counts.
  const { mock: unsealMock } = t.mock.method(SealedDatabase.prototype, 'unseal');
  // The first name exists in the index and the second one doesn't, so both finding and not finding
  // a record are covered.
  for (const relativePath of ['证据 10.txt', '证据 60.txt'])
    await store.createDocument({ ...scope, relativePath, content: '', expectedAbsent: false });
  // The limit holds for both saves together. Decrypting the records of all fifty files even once
  // would reach it.
  assert.ok(unsealMock.callCount() < 50, `${unsealMock.callCount()} records`);
});

test('a file with a Greek name in capitals keeps its id when it is saved again', async (t) => {
  const { store, scope } = openTestWorkspace(t);
  // Σ has two small forms: σ, and ς at the end of a word. `toLowerCase` on the whole name picks ς
  // for the last letter, while lowering letter by letter gives σ. Names folded in two different
  // ways wouldn't match, and the second save would get a new id.
  const document = { ...scope, relativePath: 'ΣΥΜΒΑΣΗ ΑΓΟΡΑΣ.md', content: '', expectedAbsent: false };
  const first = await store.createDocument(document);
  assert.equal((await store.createDocument({ ...document, content: '1' })).file_id, first.file_id);
});

test('every replaced or deleted version of a file can be restored', async (t) => {
  const { store, scope, root, clock, addFile } = openTestWorkspace(t);
  addFile('a.txt', 'first');
  store.scanWorkspace(scope);
  const [{ id: fileId, version }] = store.listFiles(scope);
  const file = { ...scope, fileId };
  const pathRequest = { ...scope, relativePath: 'a.txt' };
  // Each change replaces or removes the content that the one before it left, so four changes leave
  // four backups: first, second, third and fourth. The extension `TXT` is accepted for `a.txt`
  // because its case is ignored.
  const changes = [
    () => store.updateDocument({ ...pathRequest, content: 'second', expectedVersion: version }),
    () => store.overwriteDocumentBytesById({ ...file, bytes: Buffer.from('third'), cloudFileExt: 'TXT' }),
    () => store.createDocument({ ...pathRequest, content: 'fourth', expectedAbsent: false }),
    () => store.deleteDocument(file),
  ];
  for (const change of changes) {
    // Gives each backup its own time, so that their order is certain.
    clock.now += 1;
    await change();
  }
  assert.equal(existsSync(path.join(root, 'a.txt')), false);
  assert.equal(store.findFileRowById(file), null);

  // The newest backup comes first. It holds 'fourth', which `createDocument` had moved to its
  // default area `output_file`. The earlier contents were saved while the file was still in
  // `my_file`, where the scan had put it.
  const backups = store.listDocumentBackups(file);
  assert.deepEqual(
    backups.map(({ name, area }) => [name, area]),
    [
      ['a.txt', 'output_file'],
      ['a.txt', 'my_file'],
      ['a.txt', 'my_file'],
      ['a.txt', 'my_file'],
    ],
  );
  const contents: string[] = [];
  // Only the first restored backup finds the name `a.txt` free. The others have to take new names,
  // numbered from the second one on.
  for (const { id } of backups) {
    const { relative_path } = await store.restoreDocumentBackup({
      ...file,
      backupId: id,
      conflict: 'auto_rename',
    });
    contents.push(`${relative_path}: ${read(root, relative_path)}`);
  }
  assert.deepEqual(contents, [
    'a.txt: fourth',
    'a(恢复).txt: third',
    'a(恢复2).txt: second',
    'a(恢复3).txt: first',
  ]);
  // The file restored under the old name also gets its old id back.
  assert.equal(store.findFileRowById(file)?.name, 'a.txt');
  // A restored backup is used up and no longer listed.
  assert.deepEqual(store.listDocumentBackups(scope), []);
});

test('a refused write changes nothing', async (t) => {
  // Text formats may have 8 bytes and other files 20. `b.pdf` has 13, which is fine for a PDF but
  // too much once it is renamed to `b.txt`.
  const { store, scope, root, folder, addFile } = openTestWorkspace(t, { maxTextBytes: 8, maxFileBytes: 20 });
  addFile('a.txt', 'old');
  addFile('b.pdf', 'longer than 8');
  store.scanWorkspace(scope);
  // `link/c.txt` looks like a path inside the workspace, but writing there would put the file into
  // `folder`.
  symlinkSync(folder, path.join(root, 'link'));
  const [a, b] = ['a.txt', 'b.pdf'].map((wanted) => {
    const file = store.listFiles(scope).find(({ name }) => name === wanted);
    assert.ok(file);
    return { fileId: file.id, expectedVersion: file.version };
  });
  const createText = (relativePath: string, content = 'x') =>
    store.createDocument({ ...scope, relativePath, content });
  const createBytes = (relativePath: string, length: number) =>
    store.createBinaryDocument({ ...scope, relativePath, bytes: new Uint8Array(length) });
  const overwrite = (content: unknown, cloudFileExt?: string) =>
    store.overwriteDocumentBytesById({ ...scope, ...a, bytes: content as Uint8Array, cloudFileExt });
  // Sizes and names count in bytes: '超出限制' has 4 characters but 12 bytes in UTF-8, and the name
  // with 90 times '长' has 274. `c.csv` may have only 8 bytes even when it is created from bytes,
  // because the limit follows the format. An `expectedAbsent` of `null` must not count as `false`,
  // or it would allow replacing `a.txt`.
  const cases: [() => Promise<unknown>, string | RegExp][] = [
    [() => createText('c.docx'), 'FORMAT_UNSUPPORTED'],
    [() => createText('c.txt', '超出限制'), 'FILE_TOO_LARGE'],
    [() => createText(''), 'PATH_OUTSIDE_WORKSPACE'],
    [() => createText('../c.txt'), 'PATH_OUTSIDE_WORKSPACE'],
    [() => createText('/tmp/c.txt'), 'PATH_OUTSIDE_WORKSPACE'],
    [() => createText('link/c.txt'), 'SYMLINK_BLOCKED'],
    [() => createText('none/c.txt'), /ENOENT/],
    [() => createText('a.txt'), 'VERSION_CONFLICT'],
    [() => createText(`${'长'.repeat(90)}.txt`), 'FILE_NAME_INVALID'],
    [
      () =>
        store.createDocument({
          ...scope,
          relativePath: 'a.txt',
          content: 'x',
          expectedAbsent: null as never,
        }),
      'VERSION_CONFLICT',
    ],
    [
      () => store.createDocument({ ...scope, ownerScope: 'x', relativePath: 'c.txt', content: '' }),
      'WORKSPACE_NOT_FOUND',
    ],
    [() => createBytes('c.csv', 9), 'FILE_TOO_LARGE'],
    [() => createBytes('c.docx', 21), 'FILE_TOO_LARGE'],
    [() => createBytes('c.xls', 1), 'FORMAT_UNSUPPORTED'],
    [() => store.updateDocumentById({ ...scope, ...b, content: 'x' }), 'FORMAT_UNSUPPORTED'],
    [
      () => store.updateDocumentById({ ...scope, ...a, expectedVersion: '', content: 'x' }),
      'VERSION_CONFLICT',
    ],
    [
      () => store.updateDocumentById({ ...scope, ...a, content: undefined as never }),
      'BINARY_CONTENT_INVALID',
    ],
    [() => overwrite(new Uint8Array()), 'FILE_TOO_LARGE'],
    [() => overwrite('text'), 'BINARY_CONTENT_INVALID'],
    [() => overwrite(new Uint8Array(1), 'md'), 'FORMAT_UNSUPPORTED'],
    [() => store.renameDocument({ ...scope, ...a, name: 'x/a.txt' }), 'FILE_NAME_INVALID'],
    [() => store.renameDocument({ ...scope, ...a, name: 'a.exe' }), 'FORMAT_UNSUPPORTED'],
    [() => store.renameDocument({ ...scope, ...a, name: 'a.txt' }), 'FILE_EXISTS'],
    [() => store.renameDocument({ ...scope, ...a, expectedVersion: 'x', name: 'c.txt' }), 'VERSION_CONFLICT'],
    [() => store.renameDocument({ ...scope, ...b, name: 'b.txt' }), 'FILE_TOO_LARGE'],
    [() => store.deleteDocument({ ...scope, ...a, expectedVersion: 'x' }), 'VERSION_CONFLICT'],
  ];
  // The last argument is the source text of the call, which tells the cases apart when one fails.
  for (const [write, message] of cases) await assert.rejects(write, { message }, `${write}`);
  // One check after all cases is enough, since any file that was created, changed or backed up on
  // the way would still show.
  assert.deepEqual(readdirSync(root).sort(), ['a.txt', 'b.pdf', 'link']);
  assert.equal(read(root, 'a.txt'), 'old');
  assert.deepEqual(store.listDocumentBackups(scope), []);
});

/** Runs `work` each time a file is renamed to a name with this ending. */
function runAfterRenaming(t: TestContext, nameEnding: string, work: () => void): void {
  // The real function has to be taken before it is mocked, or the mock would call itself.
  const { renameSync } = fs;
  // The rename is finished before `work` runs, so `work` acts in the gap between this rename and
  // the next step of the store.
  t.mock.method(fs, 'renameSync', (from: string, to: string) => {
    renameSync(from, to);
    if (to.endsWith(nameEnding)) work();
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
}

test('a file is not deleted if another program has just saved it', async (t) => {
  const { store, scope, root, addFile } = openTestWorkspace(t);
  addFile('a.txt', 'old');
  store.scanWorkspace(scope);
  const [{ id: fileId, version }] = store.listFiles(scope);
  // A rename to a name ending in `.enc` takes place during a deletion, before the document is
  // removed. The other program saves at that moment.
  runAfterRenaming(t, '.enc', () => addFile('a.txt', 'saved just now'));
  // The second round names no version. Even then, a deletion may not remove content that appeared
  // after it began.
  for (const expectedVersion of [version, undefined]) {
    addFile('a.txt', 'old');
    const deleted = store.deleteDocument({ ...scope, fileId, expectedVersion });
    await assert.rejects(deleted, { message: 'VERSION_CONFLICT' });
    assert.equal(read(root, 'a.txt'), 'saved just now');
  }
});

test('if another program saves a file right after the user, his next save gets a version conflict', async (t) => {
  const { store, scope, root, addFile } = openTestWorkspace(t);
  addFile('a.txt', 'old');
  store.scanWorkspace(scope);
  const [{ id: fileId, version: expectedVersion }] = store.listFiles(scope);
  // Here the gap lies right after the new content has taken the name `a.txt`, but before the
  // update has returned its version.
  runAfterRenaming(t, 'a.txt', () => addFile('a.txt', 'saved just now'));
  const file = { ...scope, fileId };
  // The returned version has to be that of 'own'. If it were read from the disk after the gap, it
  // would be the version of the other program's text, and the next save would overwrite that text
  // unnoticed.
  const { version } = await store.updateDocumentById({ ...file, expectedVersion, content: 'own' });
  const next = store.updateDocumentById({ ...file, expectedVersion: version, content: 'own, too' });
  await assert.rejects(next, { message: 'VERSION_CONFLICT' });
  assert.equal(read(root, 'a.txt'), 'saved just now');
});

test('on a disk that ignores letter case, a file can be renamed from a.txt to A.txt', async (t) => {
  const { store, scope, root, addFile } = openTestWorkspace(t);
  addFile('a.txt');
  store.scanWorkspace(scope);
  // If `A.txt` is found although only `a.txt` was added, the disk ignores case itself, and the
  // second half of the test couldn't have two separate files.
  if (existsSync(path.join(root, 'A.txt'))) return t.skip('needs a disk that distinguishes A.txt from a.txt');
  // Both names lead to one file, as on Windows and macOS.
  linkSync(path.join(root, 'a.txt'), path.join(root, 'A.txt'));
  const file = { ...scope, fileId: store.listFiles(scope)[0].id };
  // The new name is already taken on disk, but by the same file, so this is not a conflict.
  assert.equal((await store.renameDocument({ ...file, name: 'A.txt' })).name, 'A.txt');
  // The old link still exists here, as `rmSync` would throw otherwise. It has to go first: both
  // names share one file, so writing to `a.txt` in place would change `A.txt` as well.
  rmSync(path.join(root, 'a.txt'));
  addFile('a.txt', 'another file');
  // Now the two names differ only in case but belong to different files, and renaming would
  // destroy one of them.
  await assert.rejects(store.renameDocument({ ...file, name: 'a.txt' }), { message: 'FILE_EXISTS' });
});

test('if a write fails on a full disk, the old files stay and no backup is left behind', async (t) => {
  const { store, scope, root, folder, addFile } = openTestWorkspace(t);
  addFile('a.txt', 'old');
  store.scanWorkspace(scope);
  const file = { ...scope, fileId: store.listFiles(scope)[0].id };
  const destinationPath = path.join(folder, 'copy.txt');
  writeFileSync(destinationPath, 'earlier copy');
  // Only one folder is full at a time: first the destination of the export, then the workspace
  // itself.
  const freeDisk = fillDisk(t, folder);
  assert.throws(() => store.exportDocumentToPath({ ...file, destinationPath }), { message: 'ENOSPC' });
  freeDisk();
  const freeWorkspace = fillDisk(t, root);
  await assert.rejects(store.overwriteDocumentBytesById({ ...file, bytes: Buffer.from('new') }), {
    message: 'ENOSPC',
  });
  freeWorkspace();
  // An earlier copy at the destination survives too, so it can't have been emptied before the new
  // content was complete.
  assert.deepEqual([read(root, 'a.txt'), read(destinationPath)], ['old', 'earlier copy']);
  // A backup of content that was never replaced would offer the user a version he still has.
  assert.deepEqual(store.listDocumentBackups(file), []);
});

test('if the index is full, new and renamed files are undone, but edits and deletions stay', async (t) => {
  const { store, scope, root, addFile, databasePath } = openTestWorkspace(t);
  for (const name of ['a.txt', 'b.txt', 'deleted.txt']) addFile(name, 'old');
  store.scanWorkspace(scope);
  const fileNamed = (name: string) => {
    const { id: fileId, version } = store.listFiles(scope).find((file) => file.name === name)!;
    return { ...scope, fileId, expectedVersion: version };
  };
  const [a, b, deleted] = ['a.txt', 'b.txt', 'deleted.txt'].map(fileNamed);
  // The deletion comes before the database is filled, so that there is a backup to restore.
  await store.deleteDocument(deleted);
  const [{ id: backupId }] = store.listDocumentBackups(deleted);

  // Only the database is full. The workspace may lie on another disk, which still has room.
  const makeRoom = fillDatabase(databasePath, 'linked_files');
  const diskFullError = { message: 'database or disk is full' };
  // These three would leave a file under a name that the index doesn't know, so the file change is
  // taken back when the record can't be written.
  await assert.rejects(store.renameDocument({ ...a, name: 'c.txt' }), diskFullError);
  await assert.rejects(store.createDocument({ ...scope, relativePath: 'c.txt', content: '' }), diskFullError);
  await assert.rejects(store.restoreDocumentBackup({ ...deleted, backupId }), diskFullError);
  assert.deepEqual(readdirSync(root).sort(), ['a.txt', 'b.txt']);

  // An edit that has reached the disk is kept even without a record, since undoing it would lose
  // the user's text.
  const { version } = await store.updateDocumentById({ ...a, content: 'new' });
  // The index still has the record from before the first edit. The second edit succeeds with the
  // returned version, so versions are compared with the disk and not with the index.
  await store.updateDocumentById({ ...a, expectedVersion: version, content: 'newer' });
  await store.deleteDocument(b);
  assert.deepEqual([readdirSync(root), read(root, 'a.txt')], [['a.txt'], 'newer']);

  makeRoom();
  // The scan brings the index up to date again: `a.txt` keeps its id and gets a new summary, and
  // the record of the deleted `b.txt` disappears.
  store.scanWorkspace(scope);
  assert.deepEqual(
    store.listFiles(scope).map(({ id, summary }) => [id, summary]),
    [[a.fileId, 'newer']],
  );
});

test('a write that had to wait checks again where its file is and whether it is allowed', async (t) => {
  const { store, scope, root, addFile } = openTestWorkspace(t);
  addFile('a.txt', 'old');
  store.scanWorkspace(scope);
  const file = { ...scope, fileId: store.listFiles(scope)[0].id };
  // All three are started without waiting and take effect in this order. When its turn comes, the
  // creation finds `a.txt` free, although the name was taken when it was called. The deletion has
  // to follow the id to `b.txt` and must not remove the new `a.txt`.
  const renamed = store.renameDocument({ ...file, name: 'b.txt' });
  const created = store.createDocument({ ...scope, relativePath: 'a.txt', content: 'new' });
  const deleted = store.deleteDocument(file);
  const [, { file_id: fileId, version: expectedVersion }] = await Promise.all([renamed, created, deleted]);
  assert.deepEqual(readdirSync(root), ['a.txt']);
  assert.equal(read(root, 'a.txt'), 'new');

  const text = { ...scope, fileId, expectedVersion, content: 'text' };
  // The renaming is first in line. The two writes are requested for a `.txt` file but get their
  // turn when it is a `.docx`, which can't take text.
  const [, ...refused] = await Promise.allSettled([
    store.renameDocument({ ...scope, fileId, name: 'a.docx' }),
    store.updateDocumentById(text),
    store.overwriteDocumentBytesById({ ...text, bytes: Buffer.from('text'), cloudFileExt: 'txt' }),
  ]);
  for (const write of refused)
    assert.match(`${(write as PromiseRejectedResult).reason}`, /FORMAT_UNSUPPORTED/);
  assert.equal(read(root, 'a.docx'), 'new');

  // `deleteWorkspace` runs before the creation has had its turn, so the workspace is gone when the
  // file would be written.
  const lateCreation = store.createDocument({ ...scope, relativePath: 'late.txt', content: '' });
  store.deleteWorkspace(scope);
  await assert.rejects(lateCreation, { message: 'WORKSPACE_NOT_FOUND' });
  // Deleting a workspace leaves its files in the folder. Only `late.txt` must be missing.
  assert.deepEqual(readdirSync(root), ['a.docx']);
});

test('documents can be exported, and other programs get paths of files but not of folders', (t) => {
  const { store, scope, root, folder, addFile } = openTestWorkspace(t);
  addFile('案卷/a.txt', 'content');
  store.scanWorkspace(scope);
  const file = { ...scope, fileId: store.listFiles(scope)[0].id };
  const destinationPath = path.join(folder, 'copy.txt');
  // The old text is longer than the new one, so a leftover end would show.
  writeFileSync(destinationPath, 'a longer text that was there');
  store.exportDocumentToPath({ ...file, destinationPath });
  assert.equal(read(destinationPath), 'content');
  // Exporting a document onto itself must not empty it.
  store.exportDocumentToPath({ ...file, destinationPath: path.join(root, '案卷', 'a.txt') });

  const target = path.join(root, '案卷', 'a.txt');
  assert.equal(read(target), 'content');
  assert.equal(store.resolveDocumentPathForSystemOpen(file), target);
  assert.equal(store.resolveWorkspacePathForSystemOpen({ ...scope, relativePath: '案卷/a.txt' }), target);
  assert.equal(store.resolveWorkspaceRootForSystemOpen(scope), root);
  mkdirSync(path.join(root, 'folder.txt'));
  // An empty path means the root, which has a method of its own.
  const refused = [
    ['案卷', 'FILE_NOT_FOUND'],
    ['', 'PATH_OUTSIDE_WORKSPACE'],
    ['none.txt', 'FILE_NOT_FOUND'],
  ];
  for (const [relativePath, message] of refused)
    assert.throws(() => store.resolveWorkspacePathForSystemOpen({ ...scope, relativePath }), { message });
  // The index still has a record of the file, so the export has to notice on disk that it is gone.
  rmSync(target);
  assert.throws(() => store.exportDocumentToPath({ ...file, destinationPath }), {
    message: 'FILE_NOT_FOUND',
  });
});
