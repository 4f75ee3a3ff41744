/*
 * Checks through the store's public methods how backups of documents are made, limited, restored
 * and deleted. Most tests start with `openWithDocument`, which creates `a.txt` with the content
 * "0". Each successful overwrite then backs up the content it replaces, so the newest backup is
 * always one step behind the document. Tests of age and order move the workspace's `clock` by
 * hand, and several look into the `backups` folder as well, because records and files have to
 * disappear together.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { ignoreLetterCase, openTestWorkspace } from '../testStore.ts';
import type { StoreOptions } from './context.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

/** Opens a workspace with one document. `write` replaces the document's content, which makes a backup. */
async function openWithDocument(t: TestContext, options?: Partial<StoreOptions>) {
  // `options` can lower the limits, so that a few short writes are enough to reach them.
  const testWorkspace = openTestWorkspace(t, options);
  const { store, scope, clock, baseDir } = testWorkspace;
  const { file_id } = await store.createDocument({ ...scope, relativePath: 'a.txt', content: '0' });
  const file = { ...scope, fileId: file_id };
  // The clock moves by 1 ms before each write, which gives every backup its own time. Tests of age
  // limits rely on these steps.
  const write = async (content: string) => {
    clock.now += 1;
    await store.overwriteDocumentBytesById({ ...file, bytes: Buffer.from(content) });
  };
  const backups = () => store.listDocumentBackups(file);
  const backupFiles = () => readdirSync(path.join(baseDir, 'backups'));
  const currentContent = () => readFileSync(path.join(testWorkspace.root, 'a.txt'), 'utf8');
  return { ...testWorkspace, file, write, backups, backupFiles, currentContent };
}

test('old backups are deleted if there are too many, if they are too large, or after seven days', async (t) => {
  const { write, backups, backupFiles, clock } = await openWithDocument(t, {
    maxBackupCount: 3,
    maxBackupTotalBytes: 20,
    maxBackupSingleBytes: 15,
  });
  const sizes = () => backups().map(({ size }) => size);
  // These writes back up contents of 1, 2, 3 and 4 bytes. Only three places exist, so the oldest
  // backup, of 1 byte, is gone.
  for (const length of [2, 3, 4, 15]) await write('x'.repeat(length));
  assert.deepEqual(sizes(), [4, 3, 2]);
  // Backs up the 15 bytes. With 4 and 3 that would make 22 of 20 allowed bytes, so only 15 and 4
  // stay.
  await write('x');
  assert.deepEqual(sizes(), [15, 4]);
  // Backs up 1 byte and then 14. Now 14 + 1 + 15 would be too much, so the backup of 15 bytes
  // goes, but the older one of 4 bytes still fits and stays.
  for (const length of [14, 1]) await write('x'.repeat(length));
  assert.deepEqual(sizes(), [14, 1, 4]);
  // The newest backup is now exactly seven days old, which is still allowed; the other two are
  // older. Nothing is written in between, so listing alone has to drop expired backups together
  // with their files. One more millisecond expires the last one.
  clock.now += 7 * DAY_MS;
  assert.deepEqual(sizes(), [14]);
  assert.equal(backupFiles().length, 1);
  clock.now += 1;
  assert.deepEqual(backups(), []);
  assert.deepEqual(backupFiles(), []);
});

test('backups of deleted files and backups of existing files get half of the places each', async (t) => {
  // Four places mean two for each kind of backup.
  const { store, scope, clock } = openTestWorkspace(t, { maxBackupCount: 4 });
  const create = async (name: string) =>
    (await store.createDocument({ ...scope, relativePath: `${name}.txt`, content: '' })).file_id;
  const write = (fileId: string) => {
    clock.now += 1;
    return store.overwriteDocumentBytesById({ ...scope, fileId, bytes: Buffer.from(`${clock.now}`) });
  };
  const remove = (fileId: string) => {
    clock.now += 1;
    return store.deleteDocument({ ...scope, fileId });
  };
  /** The names of all backups without extension, newest first. */
  const backupNames = () =>
    store
      .listDocumentBackups(scope)
      .map(({ name }) => path.parse(name).name)
      .join(' ');

  const editedFileId = await create('written');
  const deletedFileId = await create('draft');
  // Makes the backup named "draft". After the renaming, deleting the same file makes a second one
  // named "a".
  await write(deletedFileId);
  await store.renameDocument({ ...scope, fileId: deletedFileId, name: 'a.txt' });
  await remove(deletedFileId);
  // "a" and "draft" are backups of the same deleted file. Both stay, however often the other file is saved.
  for (let saves = 0; saves < 4; saves += 1) await write(editedFileId);
  assert.equal(backupNames(), 'written written a draft');
  // Backups of deleted attachments are removed before the last copies of other deleted files.
  const session = { ...scope, sessionId: 'dshs_12345678' };
  const { id } = await store.importSessionAttachment({
    ...session,
    fileName: 'x.txt',
    bytes: Buffer.from(''),
  });
  await write(id);
  await store.removeSessionAttachment({ ...session, fileId: id });
  assert.equal(backupNames(), 'x written a draft');
  // The rows build on each other. "b" pushes out "draft", since "a" is a newer copy of the same
  // deleted file. "c" pushes out the attachment's "x", although "a" is older, and only "d" removes
  // "a". The next save takes a place from "b", and further saves replace only older copies of the
  // edited file. "e" takes the place of one of these, after which the oldest deleted files make
  // room and the last copy of the edited file stays.
  for (const [name, expected] of [
    ['b', 'b x written a'],
    ['c', 'c b written a'],
    ['d', 'd c b written'],
    ['written', 'written d c written'],
    ['written', 'written written d c'],
    ['written', 'written written d c'],
    ['e', 'e written d c'],
    ['f', 'f e written d'],
    ['g', 'g f e written'],
    ['h', 'h g f written'],
  ]) {
    // The name "written" saves the existing file again. Any other name creates a file and deletes
    // it at once.
    await (name === 'written' ? write(editedFileId) : remove(await create(name)));
    assert.equal(backupNames(), expected);
  }
});

test('the newest backup is listed first even if the clock was set back', async (t) => {
  const { store, file, write, backups, currentContent, clock } = await openWithDocument(t);
  await write('old');
  await write('new');
  // The backup made by deleting gets a time a day before the other two. Sorted by time alone, it
  // would come last and "old" would be restored.
  clock.now -= DAY_MS;
  await store.deleteDocument(file);
  await store.restoreDocumentBackup({ ...file, backupId: backups()[0].id });
  assert.equal(currentContent(), 'new');
});

test('opening the store deletes old backup files that are not in the database', async (t) => {
  const { store, write, backups, backupFiles, baseDir, clock } = await openWithDocument(t);
  await write('1');
  const recordedFile = `${backups()[0].id}.enc`;
  // The values are ages in days. Only files without a record that are older than the limit may go;
  // the recorded backup stays although its file looks just as old.
  const ageByName = { '.tmp-lfb_1': 8, 'lfb_2.enc': 8, 'lfb_3.enc': 6, [recordedFile]: 8 };
  for (const [name, age] of Object.entries(ageByName)) {
    const filePath = path.join(baseDir, 'backups', name);
    const seconds = (clock.now - age * DAY_MS) / 1000;
    // The flag `a` creates a missing file but leaves the content of the recorded backup as it is.
    writeFileSync(filePath, '', { flag: 'a' });
    utimesSync(filePath, seconds, seconds);
  }
  store.initialize();
  assert.deepEqual(backupFiles().sort(), ['lfb_3.enc', recordedFile].sort());
});

test('if the backup fails, the document is neither changed nor deleted', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const { store, file, write, currentContent, backupFiles } = await openWithDocument(t, {
    maxBackupSingleBytes: 5,
  });
  // This write succeeds, because it backs up only the 1 byte of "0". The next one would have to
  // back up 8 bytes, above the limit of 5, and is refused.
  await write('too long');
  await assert.rejects(write('x'), { message: 'BACKUP_FAILED' });
  await assert.rejects(store.deleteDocument(file), { message: 'BACKUP_FAILED' });
  assert.equal(currentContent(), 'too long');
  assert.equal(backupFiles().length, 1);

  const otherWorkspace = await openWithDocument(t);
  // Without the folder the backup can't be written. The failed attempt must not leave a record
  // either.
  rmSync(path.join(otherWorkspace.baseDir, 'backups'), { recursive: true });
  await assert.rejects(otherWorkspace.write('x'), { message: 'BACKUP_FAILED' });
  assert.equal(otherWorkspace.currentContent(), '0');
  assert.deepEqual(otherWorkspace.backups(), []);
});

test('a backup is restored only if the file is still the version that the user saw, and restoring can be undone', async (t) => {
  // With a single place, the backup of the replaced content competes with the backup being
  // restored. The restored content must not get lost when the new backup takes the place.
  const { store, file, write, backups, currentContent } = await openWithDocument(t, { maxBackupCount: 1 });
  await write('1');
  const [{ id: backupId }] = backups();
  const restore = (expectedVersion?: string) =>
    store.restoreDocumentBackup({ ...file, backupId, expectedVersion });
  // The file exists, so a missing version is refused just like a wrong one.
  await assert.rejects(restore(), { message: 'VERSION_CONFLICT' });
  await assert.rejects(restore('x'), { message: 'VERSION_CONFLICT' });
  const restored = await restore(store.findFileRowById(file)?.version);
  assert.deepEqual([restored.id, restored.area, currentContent()], [file.fileId, 'output_file', '0']);
  // The version is right this time, but the backup was used up by restoring it. The one left holds
  // "1", which the next call uses to undo the restoring.
  await assert.rejects(restore(restored.version), { message: 'BACKUP_NOT_FOUND' });
  await store.restoreDocumentBackup({
    ...file,
    backupId: backups()[0].id,
    expectedVersion: restored.version,
  });
  assert.equal(currentContent(), '1');
});

test('a file that was renamed after its backup keeps its id when the backup is restored', async (t) => {
  const { store, scope, file, write, backups, currentContent } = await openWithDocument(t);
  await write('1');
  await store.renameDocument({ ...file, name: 'b.txt' });
  // No version is needed, because nothing is called `a.txt` any more. The old id still belongs to
  // `b.txt`, so the restored file gets another one.
  const restored = await store.restoreDocumentBackup({ ...file, backupId: backups()[0].id });
  assert.notEqual(restored.id, file.fileId);
  assert.equal(currentContent(), '0');
  const names = store.listFiles({ ...scope, area: 'output_file' }).map(({ name }) => name);
  assert.deepEqual(names.sort(), ['a.txt', 'b.txt']);
});

test('a backup is restored to the folder into which its file was moved', async (t) => {
  const { store, scope, root, file, write, backups } = await openWithDocument(t, { now: Date.now });
  // Moves the file without the store, as a user or another program would. The scan then has to
  // recognize it under its new path.
  const move = (from: string, to: string) => {
    mkdirSync(path.dirname(path.join(root, to)), { recursive: true });
    renameSync(path.join(root, from), path.join(root, to));
    store.scanWorkspace(scope);
  };
  const restore = async () => {
    const expectedVersion = store.findFileRowById(file)?.version;
    const [{ id: backupId }] = backups();
    const { id, relative_path } = await store.restoreDocumentBackup({ ...file, backupId, expectedVersion });
    return [id, relative_path, readFileSync(path.join(root, relative_path), 'utf8')];
  };
  await write('1');
  move('a.txt', '卷/a.txt');
  assert.deepEqual(await restore(), [file.fileId, '卷/a.txt', '0']);
  // Some sync clients move a deleted file to a hidden folder. The backup is still restored to the old folder.
  move('卷/a.txt', '.trash/卷/a.txt');
  // The first restoring backed up "1" when the file was in `卷`, and this is the folder used now.
  assert.deepEqual(await restore(), [file.fileId, '卷/a.txt', '1']);
});

test('if an attachment was moved to the files of the workspace, its backup is restored there too', async (t) => {
  const { store, scope, addFile } = openTestWorkspace(t);
  // Takes the name `a.txt` in the workspace, so the moved attachment becomes `a (2).txt`. The
  // restored backup can't have the name either and gets the suffix of `findFreeLocation`.
  addFile('a.txt');
  const session = { ...scope, sessionId: 'dshs_12345678' };
  const attachment = { ...session, fileName: 'a.txt', bytes: Buffer.from('0') };
  const file = { ...session, fileId: (await store.importSessionAttachment(attachment)).id };
  await store.overwriteDocumentBytesById({ ...file, bytes: Buffer.from('1') });
  await store.moveSessionAttachmentToMyFile(file);
  const [{ id: backupId }] = store.listDocumentBackups(file);
  await store.restoreDocumentBackup({ ...file, backupId, conflict: 'auto_rename' });
  const names = store.listFiles(scope).map(({ relative_path }) => relative_path);
  assert.deepEqual(names.sort(), ['a (2).txt', 'a(恢复).txt']);
});

test('if the disk ignores letter case, a file keeps its id and backups when only its case changes', async (t) => {
  const { store, scope, root, file, write, backups, currentContent } = await openWithDocument(t);
  ignoreLetterCase(t, root);
  const files = () => store.listFiles({ ...scope, area: 'output_file' }).map(({ id, name }) => [id, name]);
  await write('1');
  const { version: expectedVersion } = await store.renameDocument({ ...file, name: 'A.txt' });
  // The backup still has the name `a.txt`, which on this disk is the existing `A.txt`. So the
  // restoring replaces that file, needs its version and keeps its spelling.
  await store.restoreDocumentBackup({ ...file, backupId: backups()[0].id, expectedVersion });
  assert.equal(currentContent(), '0');
  assert.deepEqual(files(), [[file.fileId, 'A.txt']]);
  // The restored backup is gone, and the one left holds the replaced "1".
  assert.equal(backups().length, 1);

  // A change of case made outside the store must not look like one file deleted and another one
  // added.
  renameSync(path.join(root, 'A.txt'), path.join(root, 'a.TXT'));
  store.scanWorkspace(scope);
  assert.deepEqual(files(), [[file.fileId, 'a.TXT']]);
});

test('a damaged or missing backup is deleted, but a backup that can’t be read at the moment is kept', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const { store, file, write, backups, baseDir, currentContent } = await openWithDocument(t);
  for (const content of ['1', '2', '3']) await write(content);
  const expectedVersion = store.findFileRowById(file)?.version;
  // The newest comes first, so the three backups hold "2", "1" and "0" in this order.
  const [unreadable, damaged, missing] = backups().map(({ id }) => ({
    id,
    filePath: path.join(baseDir, 'backups', `${id}.enc`),
  }));
  const sealed = readFileSync(damaged.filePath);
  // One changed bit is enough for decryption to fail.
  sealed[sealed.length - 1] ^= 1;
  writeFileSync(damaged.filePath, sealed);
  rmSync(missing.filePath);
  renameSync(unreadable.filePath, `${unreadable.filePath}.away`);
  // A folder in place of the file makes reading fail with `EISDIR`, which is neither a missing nor
  // a damaged backup.
  mkdirSync(unreadable.filePath);
  const restore = (backupId: string) => store.restoreDocumentBackup({ ...file, backupId, expectedVersion });
  await assert.rejects(restore(damaged.id), { message: 'BACKUP_CORRUPT' });
  await assert.rejects(restore(missing.id), { message: 'BACKUP_NOT_FOUND' });
  await assert.rejects(restore(unreadable.id), /EISDIR/);
  assert.equal(currentContent(), '3');
  assert.deepEqual(
    backups().map(({ id }) => id),
    [unreadable.id],
  );
  // Once the file is back, the same backup can be restored. The version from the start is still
  // valid, because the failed attempts didn't change the document.
  rmSync(unreadable.filePath, { recursive: true });
  renameSync(`${unreadable.filePath}.away`, unreadable.filePath);
  await restore(unreadable.id);
  assert.equal(currentContent(), '2');
});

test('backups can be deleted one by one or by age, but only by their owner', async (t) => {
  const { store, scope, root, write, backups, clock } = await openWithDocument(t);
  for (const content of ['1', '2', '3', '4']) await write(content);
  const [{ id: backupId }] = backups();
  const foreignScope = { ...scope, ownerScope: 'vokt-customer:8' };
  await assert.rejects(store.deleteDocumentBackup({ ...foreignScope, backupId }), {
    message: 'WORKSPACE_NOT_FOUND',
  });
  assert.equal(await store.deleteDocumentBackup({ ...scope, backupId }), true);
  await assert.rejects(store.deleteDocumentBackup({ ...scope, backupId }), { message: 'BACKUP_NOT_FOUND' });
  // The newest backup was just deleted, so the remaining three are now 11, 12 and 13 ms old.
  clock.now += 10;
  const removeOlderThan = (maxAgeMs?: number | null) =>
    store.cleanupDocumentBackups({ ...scope, maxAgeMs }).removed;
  // A missing or empty age must delete nothing. `Number` turns null and an empty string into 0,
  // which would delete all three. With 12, only the backup of 13 ms goes, since the limit itself
  // is still allowed.
  assert.deepEqual(
    [removeOlderThan(), removeOlderThan(null), removeOlderThan('' as never), removeOlderThan(12)],
    [0, 0, 0, 1],
  );
  await write('5');
  // A negative age includes even the backup made in this very millisecond, so the two older ones
  // and the new one are deleted.
  assert.equal(removeOlderThan(-1), 3);
  // While the workspace's folder is away, listing returns nothing, but cleaning up reports the
  // problem.
  renameSync(root, `${root}-away`);
  assert.deepEqual(backups(), []);
  assert.throws(() => store.cleanupDocumentBackups(scope), { message: 'WORKSPACE_UNAVAILABLE' });
});
