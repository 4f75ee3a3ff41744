/*
 * Tests writes of 3 MB files, which take many turns of the event loop, and what may happen in the
 * meantime: deletions, saves by other programs, signing out, or a folder that stops answering.
 * Several tests start an operation without awaiting it, wait until its temporary file appears,
 * interfere, and then check the outcome. Each scan repeats a single letter, so reading a file
 * shows both which version it holds and whether it is whole.
 */
import assert from 'node:assert/strict';
import fs, { existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as wait, setImmediate as waitForEventLoop } from 'node:timers/promises';
import { decryptBuffer, openDataKey } from '../local-agent-crypto.ts';
import { openTestWorkspace, testKeyProtector } from '../testStore.ts';

const SESSION_ID = 'dshs_12345678';
const ATTACHMENTS = 'hollarvine-session-attachments';

/** A scan of 3 MB that contains only this letter. */
const scanOf = (letter: string) => Buffer.alloc(3 * 1024 * 1024, letter);
/** The letter of a scan. Fails if the scan is incomplete, or if it contains parts of two versions. */
function letterOf(file: string): string {
  // The first byte decides which letter the whole file must have. A file that begins with "a" and
  // goes on with "b" therefore fails, and so does an empty or shortened one.
  const content = readFileSync(file);
  const letter = String.fromCharCode(content[0] as number);
  assert.ok(content.equals(scanOf(letter)), `${path.basename(file)} is damaged`);
  return letter;
}

/**
 * Opens a workspace with one imported scan full of "a". `source` is the original outside the
 * workspace and `target` the copy inside, so a test can change either without touching the other.
 * `leftovers` looks only at the top level of the workspace root and of the backup folder.
 */
async function openWithScan(t: TestContext) {
  const opened = openTestWorkspace(t);
  const { store, scope, root, folder, baseDir } = opened;
  const source = path.join(folder, '扫描件.pdf');
  writeFileSync(source, scanOf('a'));
  const { id } = await store.importFileFromPath({ ...scope, sourcePath: source });
  const file = { ...scope, fileId: id };
  return {
    ...opened,
    file,
    source,
    target: path.join(root, '扫描件.pdf'),
    /** The temporary files of unfinished writes. */
    leftovers: () =>
      [root, path.join(baseDir, 'backups')].flatMap((name) =>
        readdirSync(name).filter((entry) => entry.endsWith('.tmp') || entry.startsWith('.tmp-')),
      ),
  };
}

/** Waits until a large file is being copied. */
async function untilCopying(leftovers: () => string[]): Promise<void> {
  // The operation must have been started before this is called, since the loop ends only when a
  // temporary file appears. The zero timer lets the copying proceed between two looks.
  while (leftovers().length === 0) await wait(0);
}

/** Makes every file below the folder hang when it is opened, as on a file server that has disappeared. */
function hangFolder(t: TestContext, folder: string) {
  // Keeps the real function, because the mock has to call it once the folder answers again.
  const { open } = fs.promises;
  const { promise: returning, resolve: returnServer } = Promise.withResolvers<void>();
  const hangingFiles: string[] = [];
  t.mock.method(fs.promises, 'open', async (...given: Parameters<typeof open>) => {
    if (`${given[0]}`.startsWith(folder)) {
      hangingFiles.push(`${given[0]}`);
      await returning;
    }
    return open(...given);
  });
  // Passes the mock on to modules that import `open` by name; they would otherwise keep calling
  // the real function. The same call is needed after restoring, or they would keep the mock.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  return { returnServer, hangingFiles };
}

test('a large file is replaced, deleted and restored without stopping the host', async (t) => {
  const { store, file, target, baseDir, leftovers } = await openWithScan(t);
  // Counts the turns of the event loop until the work is settled. Work that blocked the thread
  // would leave hardly any turns to count.
  const run = async (work: () => Promise<unknown>) => {
    let isDone = false;
    let turns = 0;
    const working = work().finally(() => {
      isDone = true;
    });
    for (; !isDone; turns += 1) await wait(0);
    assert.ok(turns > 3, 'the host could do other work meanwhile');
    await working;
    assert.deepEqual(leftovers(), []);
  };
  const backups = () => store.listDocumentBackups(file);
  await run(() => store.overwriteDocumentBytesById({ ...file, bytes: scanOf('b') }));
  assert.equal(letterOf(target), 'b');
  // Earlier versions of the application read a backup as a whole.
  const sealed = readFileSync(path.join(baseDir, 'backups', `${backups()[0].id}.enc`));
  // The overwrite with "b" must have backed up the content before it, which was "a".
  assert.ok(decryptBuffer(openDataKey(baseDir, testKeyProtector), sealed).equals(scanOf('a')));

  // The file still exists here, so the restore names the version that it expects to replace. After
  // the deletion below there is no such version to give.
  const expectedVersion = store.findFileRowById(file)?.version;
  await run(() => store.restoreDocumentBackup({ ...file, backupId: backups()[0].id, expectedVersion }));
  assert.equal(letterOf(target), 'a');
  await run(() => store.deleteDocument(file));
  assert.ok(!existsSync(target));
  await run(() => store.restoreDocumentBackup({ ...file, backupId: backups()[0].id }));
  assert.equal(letterOf(target), 'a');
  // One backup is left after these four operations, so restored ones don't stay in the list. Its
  // size is that of the content, 3,145,728 bytes.
  assert.deepEqual(
    backups().map(({ size }) => size),
    [scanOf('b').length],
  );
});

test('a version that is being restored is kept, whatever is deleted meanwhile', async (t) => {
  const { store, scope, file, target, leftovers, clock } = await openWithScan(t);
  // Each entry tries to remove the backup while it is being restored. The first three calls are
  // accepted and must not disturb the restore; deleting the workspace is refused.
  const deletions: ((backupId: string) => unknown)[] = [
    (backupId) => store.deleteDocumentBackup({ ...scope, backupId }),
    () => store.cleanupDocumentBackups({ ...scope, maxAgeMs: 0 }),
    () => {
      // Moves the store's clock 30 days ahead, which is 2,592,000,000 ms, while the restore is
      // still running.
      clock.now += 30 * 24 * 3_600_000;
      store.listDocumentBackups(scope);
    },
    () => assert.throws(() => store.deleteWorkspace(scope), { message: 'BACKUP_IN_USE' }),
  ];
  for (const deleteMeanwhile of deletions) {
    // Creates the backup for this round. The id in `file` stays usable in the next round because
    // the restore brings the file back under it.
    await store.deleteDocument(file);
    const [{ id: backupId }] = store.listDocumentBackups(file);
    const restoring = store.restoreDocumentBackup({ ...file, backupId });
    await untilCopying(leftovers);
    await deleteMeanwhile(backupId);
    await restoring;
    assert.equal(letterOf(target), 'a');
  }

  await store.deleteDocument(file);
  const [{ id: backupId }] = store.listDocumentBackups(file);
  const restoring = store.restoreDocumentBackup({ ...file, backupId });
  await untilCopying(leftovers);
  store.cleanupDocumentBackups({ ...scope, maxAgeMs: 0 });
  // Stops the restore after the cleanup has asked for the backup's removal. The backup must
  // survive this too, or the second attempt would have nothing to restore. That attempt also shows
  // that writes are accepted again after stopWrites.
  store.stopWrites();
  await assert.rejects(restoring);
  await store.restoreDocumentBackup({ ...file, backupId });
  assert.equal(letterOf(target), 'a');
});

test('while another program saves a file again and again, each copy has the whole of one version', async (t) => {
  const { store, scope, file, source, target, folder, root } = await openWithScan(t);
  const newFile = path.join(folder, 'new');
  // Renaming puts a finished file in place in one step. Writing in place changes the file that the
  // store may be reading, so a copy could get parts of two versions.
  const ways = {
    byRenaming(place: string, content: Buffer) {
      writeFileSync(newFile, content);
      renameSync(newFile, place);
    },
    inPlace: (place: string, content: Buffer) => writeFileSync(place, content),
  };
  for (const save of Object.values(ways)) {
    const whileSaving = async <Result>(place: string, work: () => Promise<Result>) => {
      let round = 0;
      // Saves every 20 ms, going from "b" to "h" and then starting again. Consecutive versions
      // differ, so a mixture of them can be recognised.
      const saving = setInterval(() => save(place, scanOf('bcdefgh'[round++ % 7])), 20);
      return work().finally(() => clearInterval(saving));
    };
    const imported = await whileSaving(source, () =>
      store.importFileFromPath({ ...scope, sourcePath: source, conflictAction: 'rename' }),
    );
    // Any letter will do, as it depends on timing; the call checks that the copy is whole.
    letterOf(path.join(root, imported.relative_path));

    await whileSaving(target, () => store.overwriteDocumentBytesById({ ...file, bytes: scanOf('z') }));
    const [{ id: backupId }] = store.listDocumentBackups(file);
    // The backup holds what the other program had last saved when the overwrite took place. It is
    // restored beside the existing file so that its content can be checked.
    const restored = await store.restoreDocumentBackup({ ...file, backupId, conflict: 'auto_rename' });
    letterOf(path.join(root, restored.relative_path));
  }
});

test('a large file is not deleted if another program saves it meanwhile', async (t) => {
  const { store, file, target, leftovers } = await openWithScan(t);
  const deleting = store.deleteDocument(file);
  await untilCopying(leftovers);
  writeFileSync(target, scanOf('b'));
  // The backup was begun with "a", so going on with the deletion would lose the "b" that was saved
  // since.
  await assert.rejects(deleting, { message: 'VERSION_CONFLICT' });
  assert.equal(letterOf(target), 'b');
});

test('an attachment is not saved if its conversation is deleted while it is being copied', async (t) => {
  const { store, scope, source, root, leftovers } = await openWithScan(t);
  const session = { ...scope, sessionId: SESSION_ID };
  const attaching = store.importSessionAttachment({ ...session, fileName: 'a.pdf', sourcePath: source });
  await untilCopying(leftovers);
  store.cleanupSessionAttachments(session);
  await assert.rejects(attaching, { message: 'WRITE_STOPPED' });
  // Lets the stopped copy come to its end before the temporary files are counted.
  await store.finishWrites(10_000);
  assert.deepEqual(leftovers(), []);
  assert.ok(!existsSync(path.join(root, ATTACHMENTS)));
});

test('files of the same name can be imported and attached at the same time', async (t) => {
  const { store, scope, source } = await openWithScan(t);
  const session = { ...scope, sessionId: SESSION_ID };
  // All six operations start together, so a name that is free at the start may be taken when the
  // file is written. The six different paths show that none has replaced another.
  const files = await Promise.all(
    [1, 2, 3].flatMap(() => [
      store.importFileFromPath({ ...scope, sourcePath: source, conflictAction: 'rename' }),
      store.importSessionAttachment({ ...session, fileName: '扫描件.pdf', sourcePath: source }),
    ]),
  );
  assert.equal(new Set(files.map(({ relative_path }) => relative_path)).size, 6);
});

test('after signing out, nothing is written, and nothing remains of what was being copied', async (t) => {
  const { store, scope, file, source, target, root, leftovers } = await openWithScan(t);
  const writes = [
    store.overwriteDocumentBytesById({ ...file, bytes: scanOf('b') }),
    // This write waits for the first one.
    store.overwriteDocumentBytesById({ ...file, bytes: Buffer.from('small') }),
    store.importFileFromPath({ ...scope, sourcePath: source, conflictAction: 'rename' }),
  ];
  // Handles the rejections from the start. Otherwise they could count as unhandled while the test
  // is still waiting for the copying to begin.
  const outcomes = Promise.allSettled(writes);
  await untilCopying(leftovers);
  store.stopWrites();
  assert.deepEqual(new Set((await outcomes).map(({ status }) => status)), new Set(['rejected']));
  await store.finishWrites(10_000);
  assert.deepEqual(leftovers(), []);
  assert.deepEqual(readdirSync(root), ['扫描件.pdf']);
  assert.equal(letterOf(target), 'a');
  // The stopped overwrite must not leave a backup either, since it has replaced nothing.
  assert.deepEqual(store.listDocumentBackups(scope), []);
});

test('if a file server disappears, other workspaces can be used, and quitting does not wait long', async (t) => {
  const { store, scope, file, source, target, folder, root, leftovers } = await openWithScan(t);
  const otherRoot = path.join(folder, 'other');
  fs.mkdirSync(otherRoot);
  const { id: workspaceId } = store.createWorkspace({ ...scope, name: '', rootPath: otherRoot });
  const { returnServer } = hangFolder(t, root);
  const hanging = Promise.allSettled([
    store.overwriteDocumentBytesById({ ...file, bytes: scanOf('b') }),
    store.importFileFromPath({ ...scope, sourcePath: source, conflictAction: 'rename' }),
  ]);
  // Importing and deleting here must succeed while two writes to the first workspace hang, so one
  // workspace must not wait for another.
  const imported = await store.importFileFromPath({ ...scope, workspaceId, sourcePath: source });
  await store.deleteDocument({ ...scope, workspaceId, fileId: imported.id });
  assert.equal(store.listDocumentBackups({ ...scope, workspaceId }).length, 1);

  // Not awaited yet: both hanging writes must be rejected while the folder still doesn't answer.
  // Only then is it released, so that the temporary files can be removed before they are counted.
  const finishing = store.finishWrites(10);
  assert.ok((await hanging).every(({ status }) => status === 'rejected'));
  returnServer();
  await finishing;
  assert.deepEqual(leftovers(), []);
  assert.equal(letterOf(target), 'a');
});

test('if a file server disappears, all writes to it fail in the end, and only one thread waits for it', async (t) => {
  const { store, scope, root, addFile } = openTestWorkspace(t);
  for (const name of ['a.pdf', 'b.pdf', '卷一/c.pdf', '卷二/d.pdf']) addFile(name, scanOf('a'));
  store.scanWorkspace(scope);
  const { returnServer, hangingFiles } = hangFolder(t, root);
  // From here, timeouts fire only when the test moves the clock. The loop below therefore waits
  // with setImmediate, which isn't mocked; a zero timeout would never end.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const writes = store
    .listFiles(scope)
    .map(({ id: fileId }) => store.overwriteDocumentBytesById({ ...scope, fileId, bytes: scanOf('b') }));
  while (hangingFiles.length === 0) await waitForEventLoop();
  // Lets five minutes pass at once, which must be enough to stop all four writes. The real timers
  // are then put back for finishWrites.
  t.mock.timers.tick(5 * 60_000);
  t.mock.timers.reset();
  for (const write of writes) await assert.rejects(write, { message: 'WRITE_STOPPED' });
  // Four writes were started, but only one got as far as opening a file. The others failed without
  // occupying a thread of their own.
  assert.equal(hangingFiles.length, 1);
  returnServer();
  await store.finishWrites(10_000);
});

test('quitting waits for large files that are saved one after another', async (t) => {
  const { store, file, target, leftovers } = await openWithScan(t);
  const saveAll = async () => {
    for (const letter of 'bcd') await store.overwriteDocumentBytesById({ ...file, bytes: scanOf(letter) });
  };
  const saving = saveAll();
  await untilCopying(leftovers);
  // Called during the first save, yet it must also cover "c" and "d", which start only when the
  // save before them is done. The file is checked before `saving` is awaited, so that finishWrites
  // alone accounts for the result.
  await store.finishWrites(60_000);
  assert.equal(letterOf(target), 'd');
  await saving;
});
