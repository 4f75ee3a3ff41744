/*
 * Exercises the workspace scan on real folders: a test changes files with `addFile` and `node:fs`,
 * without telling the store, then scans and compares ids, versions and counts in the index. Tests
 * about pauses go through `scanWithWaits`, which numbers the pauses, so that a test can repeat the
 * scan and disturb a different pause in each run. Mocks are set on the default import `fs`.
 * `syncBuiltinESMExports` has to follow both setting and restoring them, because named imports of
 * `node:fs` keep the old functions until then.
 */
import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import fs, {
  linkSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { Readable } from 'node:stream';
import { type TestContext, test } from 'node:test';
import { openTestWorkspace } from '../testStore.ts';

test('a scan finds new, changed and deleted files, and the remaining files keep their ids', (t) => {
  const { store, scope, root, folder, addFile } = openTestWorkspace(t);
  const documents = ['a.txt', '案卷/b.docx', '.hidden/c.md'];
  // The last four names must not be counted: an extension that isn't indexed, and three prefixes
  // that mark side files of other programs. `.hidden/c.md` does count, so a leading dot alone
  // excludes nothing.
  for (const name of [...documents, 'd.exe', '案卷/~$b.docx', '.~b.docx', '._a.txt']) addFile(name);
  // System folders, mostly for deleted files. They may contain files of other clients.
  for (const name of [
    '$Recycle.Bin/S-1-5-21/$R1.docx',
    'System Volume Information/a.txt',
    '.Trashes/501/a.txt',
    '.Trash-1000/files/a.txt',
    '#recycle/a.txt',
  ])
    addFile(name);
  // The scan doesn't follow links. Otherwise documents behind this one could raise `scanned` above
  // 3.
  symlinkSync(folder, path.join(root, 'link'));
  const idsByPath = () => new Map(store.listFiles(scope).map((file) => [file.relative_path, file.id]));

  assert.deepEqual(store.scanWorkspace(scope), { success: true, scanned: 3, parsed: 3, unchanged: 0 });
  const before = idsByPath();
  assert.deepEqual([...before.keys()].sort(), documents.sort());

  addFile('a.txt', 'changed');
  rmSync(path.join(root, '.hidden'), { recursive: true });
  // `a.txt` and `案卷/b.docx` are left, and only the first has new content: 2 scanned, 1 parsed, 2 -
  // 1 = 1 unchanged.
  assert.deepEqual(store.scanWorkspace(scope), { success: true, scanned: 2, parsed: 1, unchanged: 1 });
  // Drops only the deleted file from the old ids. The comparison below therefore also proves that
  // `a.txt` kept its id although its content changed.
  const { '.hidden/c.md': _, ...stayed } = Object.fromEntries(before);
  assert.deepEqual(Object.fromEntries(idsByPath()), stayed);
});

test('in the list of a new folder, the files that were changed last come first', (t) => {
  const { store, scope, addFile } = openTestWorkspace(t);
  const listedNames = () => store.listFiles(scope).map(({ name }) => name);
  // The third argument is the file's age in milliseconds: 9000, 8000, 7000 and 6000. So `丙.txt` is
  // the newest, is indexed last and comes first in the list.
  for (const [index, name] of ['旧/乙.txt', '甲.txt', '新/丁.txt', '丙.txt'].entries())
    addFile(name, name, (9 - index) * 1000);
  store.scanWorkspace(scope);
  assert.deepEqual(listedNames(), ['丙.txt', '丁.txt', '甲.txt', '乙.txt']);
  // At 99 seconds this is the oldest file, yet it is listed first: the order depends on when a
  // file was indexed, and the four known files aren't recorded again by the second scan.
  addFile('旧/戊.txt', '', 99_000);
  store.scanWorkspace(scope);
  assert.deepEqual(listedNames(), ['戊.txt', '丙.txt', '丁.txt', '甲.txt', '乙.txt']);
});

test("files whose names can't be used in paths are neither indexed nor shown", (t) => {
  const { store, scope, root, addFile } = openTestWorkspace(t);
  // Two leading dots rule out a path only at its very start: `..x.txt` and `..x/a.txt` are
  // skipped, but `卷/..x.txt` is indexed. The name with a backslash is skipped too. On Windows it
  // is just another spelling of the first path, so the count is 2 there as well.
  for (const name of ['案卷/合同.txt', '案卷\\合同.txt', '..x.txt', '..x/a.txt', '卷/..x.txt']) addFile(name);
  assert.equal(store.scanWorkspace(scope).scanned, 2);
  const names = store.listFiles(scope).map((file) => file.relative_path);
  assert.deepEqual(names.sort(), ['卷/..x.txt', '案卷/合同.txt']);
  const shown = store.listWorkspaceTreeLevel(scope).entries.map(({ name }) => name);
  assert.deepEqual(shown.sort(), ['卷', '案卷']);

  // "合同.txt" in the encoding of Chinese Windows. Windows and macOS don't allow such a name.
  const gbkName = Buffer.from('bacfcdac2e747874', 'hex');
  // The path must be a buffer, because these bytes aren't valid UTF-8 and a string can't carry
  // them. When the folder is read, the name contains U+FFFD, no file is found under that changed
  // name, and the scan skips it without a failure.
  if (process.platform === 'linux') writeFileSync(Buffer.concat([Buffer.from(`${root}/`), gbkName]), '');
  assert.equal(store.scanWorkspace(scope).scanned, 2);
});

test('a scan deletes the temporary files of interrupted saves after a day, and no other files', (t) => {
  const { store, scope, root, addFile } = openTestWorkspace(t);
  const uuid = '0d8f3a52-7a0f-4d6e-9a39-1f1a2b3c4d5e';
  const day = 24 * 3_600_000;
  // These names resemble temporary files but differ in the prefix, the ending or the id. They are
  // two days old, so only their names can save them.
  const kept = [`x.hollarvine-${uuid}.tmp`, `.hollarvine-${uuid}.tmp.txt`, '.hollarvine-1.tmp', '~$a.tmp'];
  for (const name of kept) addFile(name, '', 2 * day);
  // One second too young to be deleted. The files of the next loop are exactly one day old and
  // must go, because the age limit is inclusive.
  addFile(`new/.hollarvine-${uuid}.tmp`, '', day - 1000);
  for (const folder of ['', '案卷/', 'hollarvine-session-attachments/dshs_12345678/'])
    addFile(`${folder}.hollarvine-${uuid}.tmp`, '', day);
  addFile('.a.txt');
  // The root folder is read first and holds the only document, `.a.txt`, so this scan can stop
  // before it has entered the other folders. The second scan has room to reach them all.
  store.scanWorkspace({ ...scope, limit: 1 });
  store.scanWorkspace(scope);
  const leftFiles = readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  // The name with the id is expected once, for the young file in `new/`. The three old ones, in
  // the root, in `案卷/` and in the attachment folder, are gone.
  assert.deepEqual(
    leftFiles.map(({ name }) => name).sort(),
    [...kept, `.hollarvine-${uuid}.tmp`, '.a.txt'].sort(),
  );
});

test('a scan reads a file again only if another program has written it', async (t) => {
  const { store, scope, root, addFile, clock } = openTestWorkspace(t);
  addFile('old.txt');
  store.scanWorkspace(scope);
  // Saving and importing record the new version at once, so the scan below must count these two
  // files as unchanged, together with `old.txt`.
  const document = { ...scope, relativePath: 'saved.md', content: 'text', area: 'my_file' } as const;
  const { version } = await store.createDocument(document);
  await store.updateDocument({ ...document, content: 'new text', expectedVersion: version });
  await store.importFileFromBytes({ ...scope, fileName: 'imported.txt', bytes: Buffer.from('text') });

  const openedFiles: string[] = [];
  const { openSync } = fs;
  // Records each opened path and then calls the real function, which was taken from `fs` before
  // the mock replaced it.
  t.mock.method(fs, 'openSync', (...openArguments: Parameters<typeof openSync>) => {
    openedFiles.push(path.relative(root, `${openArguments[0]}`));
    return openSync(...openArguments);
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  assert.equal(store.scanWorkspace(scope).unchanged, 3);
  // Comparing versions is enough here: no file may be opened at all.
  assert.deepEqual(openedFiles, []);

  const findOldFile = () => store.listFiles(scope).find(({ name }) => name === 'old.txt');
  const before = findOldFile();
  clock.now += 1000;
  // Writes the same text with another time. The version differs, so the file must be read, but its
  // hash is equal, so it still counts as unchanged.
  addFile('old.txt', 'old.txt', 500);
  // Empties the array in place, because the mock keeps adding to this same array.
  openedFiles.length = 0;
  assert.equal(store.scanWorkspace(scope).unchanged, 3);
  assert.deepEqual(openedFiles, ['old.txt']);
  const touched = store.readDocument({ ...scope, relativePath: 'old.txt' });
  assert.notEqual(touched.version, before?.version);
  // Only the version may differ. If it weren't updated, later scans would read the file again each
  // time.
  assert.deepEqual(findOldFile(), { ...before, version: touched.version });
});

test("if one file can't be indexed, the scan still indexes the others", (t) => {
  const { store, scope, root, addFile } = openTestWorkspace(t, { maxTextBytes: 10 });
  for (const name of ['a.txt', 'b.txt', 'z.txt']) addFile(name);
  store.scanWorkspace(scope);
  // 13 bytes, above the limit of 10 set for this test. The names used as content elsewhere have 5.
  addFile('b.txt', 'much too long');
  addFile('c.txt');
  rmSync(path.join(root, 'z.txt'));
  // The error comes only after the other files are done. `b.txt` keeps its earlier record, `c.txt`
  // is added, and `z.txt` is removed: after a failure the scan checks on the disk that a missing
  // file is really gone.
  assert.throws(() => store.scanWorkspace(scope), { message: 'FILE_TOO_LARGE' });
  const names = store.listFiles(scope).map(({ name }) => name);
  assert.deepEqual(names.sort(), ['a.txt', 'b.txt', 'c.txt']);
});

test('a scan that stops at its limit removes only deleted files from the index', (t) => {
  const { store, scope, root, addFile } = openTestWorkspace(t);
  for (const name of ['a.txt', 'b.txt', 'c.txt', 'd.txt']) addFile(name);
  store.scanWorkspace(scope);
  rmSync(path.join(root, 'c.txt'));
  // With a limit of 1, the scan finds one path and misses the rest. Not having been found doesn't
  // count as deleted, so only `c.txt`, which is no longer on the disk, loses its record.
  assert.equal(store.scanWorkspace({ ...scope, limit: 1 }).scanned, 1);
  assert.deepEqual(
    store
      .listFiles(scope)
      .map(({ name }) => name)
      .sort(),
    ['a.txt', 'b.txt', 'd.txt'],
  );
});

test("chat attachments stay in the index if their files are gone, and unknown files beside them aren't indexed", async (t) => {
  const { store, scope, root, addFile } = openTestWorkspace(t);
  const session = { ...scope, sessionId: 'dshs_12345678' };
  const { id } = await store.importSessionAttachment({
    ...session,
    fileName: 'a.txt',
    bytes: Buffer.from('a'),
  });
  addFile('hollarvine-session-attachments/dshs_12345678/a.txt', 'changed');
  addFile('hollarvine-session-attachments/dshs_12345678/left.txt');
  // An attachment of another workspace, whose folder is inside this one.
  addFile('案卷/hollarvine-session-attachments/dshs_12345678/b.txt');
  // The one parsed file is the attachment that the index already knew. `left.txt` and the
  // attachment below `案卷/` are passed over.
  assert.equal(store.scanWorkspace(scope).parsed, 1);
  rmSync(path.join(root, 'hollarvine-session-attachments'), { recursive: true });
  store.scanWorkspace(scope);
  assert.deepEqual(
    store.listSessionAttachments(session).map((file) => file.id),
    [id],
  );
  assert.deepEqual(store.listFiles(scope), []);
});

test('a file can get the name of a deleted file that is still in the index', async (t) => {
  const { store, scope, root, addFile } = openTestWorkspace(t);
  for (const name of ['a.txt', 'b.txt']) addFile(name);
  store.scanWorkspace(scope);
  const renamedFile = store.listFiles(scope).find(({ name }) => name === 'b.txt');
  assert.ok(renamedFile);
  rmSync(path.join(root, 'a.txt'));
  // No scan has run since `a.txt` was deleted, so its record still occupies the name. The rename
  // must replace that record and keep the id of `b.txt`.
  await store.renameDocument({ ...scope, fileId: renamedFile.id, name: 'a.txt' });
  assert.deepEqual(
    store.listFiles(scope).map(({ id, name }) => [id, name]),
    [[renamedFile.id, 'a.txt']],
  );
});

test('a file keeps its id if another program moves it, and no other file gets this id', (t) => {
  // The real clock is needed because a moved file keeps its id only if it wasn't created after its
  // record was last updated. Files get their creation time from the system, so a clock that lags
  // behind would make each one look new.
  const { store, scope, root, addFile } = openTestWorkspace(t, { now: Date.now });
  const pathOf = (name: string) => path.join(root, name);
  const move = (from: string, to: string) => {
    mkdirSync(path.dirname(pathOf(to)), { recursive: true });
    renameSync(pathOf(from), pathOf(to));
  };
  // By file name: what happens to the file, and where its id is found afterwards.
  const cases: Record<string, [happen: () => unknown, found: string | undefined]> = {
    '改名.txt': [() => move('改名.txt', '新名.md'), '新名.md'],
    '移走.txt': [() => move('移走.txt', '卷/移走.txt'), '卷/移走.txt'],
    '旧卷/a.txt': [() => move('旧卷', '新卷'), '新卷/a.txt'],
    '旧卷/b.txt': [() => {}, '新卷/b.txt'],
    '同文1.txt': [() => move('同文1.txt', '卷/同文2.txt'), '卷/同文2.txt'],
    '同文2.txt': [() => move('同文2.txt', '卷/同文1.txt'), '卷/同文1.txt'],
    // A file gets the old name of another file, which was renamed before.
    '草稿.txt': [() => move('草稿.txt', '张伟草稿.txt'), '张伟草稿.txt'],
    '草稿 (2).txt': [() => move('草稿 (2).txt', '草稿.txt'), '草稿.txt'],
    '草稿 (3).txt': [() => move('草稿 (3).txt', '草稿 (2).txt'), '草稿 (2).txt'],
    // Two files swap their names.
    '甲稿.txt': [() => move('甲稿.txt', '临时.txt'), '乙稿.txt'],
    '乙稿.txt': [() => [move('乙稿.txt', '甲稿.txt'), move('临时.txt', '乙稿.txt')], '甲稿.txt'],
    // A hard link: the same file has two names.
    '留下.txt': [() => linkSync(pathOf('留下.txt'), pathOf('又一个.txt')), '留下.txt'],
    // Some editors save this way: they write a new file and give it the old name.
    '保存.txt': [() => move(path.basename(addFile('保存.new.txt')), '保存.txt'), '保存.txt'],
    // Others rename the old file to a backup first.
    '备份.txt': [() => [move('备份.txt', '备份.bak.txt'), addFile('备份.txt', 'new text')], '备份.txt'],
    '又改又移.txt': [
      () => [move('又改又移.txt', '改移.txt'), addFile('改移.txt', 'longer than it was')],
      undefined,
    ],
    // Simulates another client's file that got the inode number of a deleted file and has the same size and time.
    '删了.txt': [() => [move('删了.txt', '别人的.txt'), addFile('别人的.txt', 'other')], undefined],
    // Some sync clients move deleted files to such a folder.
    '同步删了.txt': [() => move('同步删了.txt', '卷/.trash/同步删了.txt'), undefined],
  };
  // Both 同文 files have equal content, so only their versions can tell them apart. The others get
  // the first five characters of their names, which differ.
  for (const name of Object.keys(cases)) addFile(name, name.startsWith('同文') ? 'same' : name.slice(0, 5));
  // Has five bytes, like the later text `other`. The size is therefore the same, and only the hash
  // shows that the content belongs to another file.
  addFile('删了.txt', 'given');
  store.scanWorkspace(scope);
  const before = store.listFiles(scope);
  // Runs in the order of the entries, which matters: `草稿.txt` must leave before `草稿 (2).txt` takes
  // its name, and the swap needs `临时.txt` from the entry before it.
  for (const [change] of Object.values(cases)) change();
  store.scanWorkspace(scope);
  const found = before.map((file) => [
    file.relative_path,
    store.findFileRowById({ ...scope, fileId: file.id })?.relative_path,
  ]);
  const expected = Object.entries(cases).map(([name, [, place]]) => [name, place]);
  // 14 of the 17 files keep their ids. The three with `undefined` lose their records and get new
  // ones at their new paths, so the count below grows only by the two extra files: 17 + 2 = 19.
  assert.deepEqual(Object.fromEntries(found), Object.fromEntries(expected));
  // The hard link and the backup are new.
  assert.equal(store.countWorkspaceFiles(scope), before.length + 2);
});

test("a new copy of a template doesn't get the id of a deleted copy, even if both had the same inode number", {
  skip: process.platform !== 'linux',
}, (t) => {
  const ext4 = 0xef53;
  // Fixes the reported file system type, so the result doesn't depend on the disk that the tests
  // run on.
  t.mock.method(fs, 'statfsSync', () => ({ type: ext4 }));
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  const { store, scope, root, addFile, clock } = openTestWorkspace(t);
  clock.now = Date.now() - 60_000;
  addFile('甲/委托书.txt');
  store.scanWorkspace(scope);
  const [deleted] = store.listFiles(scope);
  // The clock above is one minute slow. So the file seems to have been created after the first scan, like a new copy.
  renameSync(path.join(root, '甲'), path.join(root, '乙'));
  store.scanWorkspace(scope);
  const [made] = store.listFiles(scope);
  // Makes sure that the versions really are equal. Otherwise a new id would prove nothing about
  // the check of the creation time.
  assert.equal(made.version, deleted.version);
  assert.notEqual(made.id, deleted.id);
});

/** Scans, and uses a fake clock to make the scan pause after every step. Returns the number of pauses. */
async function scanWithWaits(
  t: TestContext,
  { store, scope }: ReturnType<typeof openTestWorkspace>,
  onWait: (wait: number) => unknown,
): Promise<number> {
  let now = 0;
  let waits = 0;
  // Each reading is a second later than the one before, so the time of a slice seems used up
  // whenever the scan looks at the clock.
  const clock = t.mock.method(performance, 'now', () => {
    now += 1000;
    return now;
  });
  // The scan calls this check at its pauses, which makes it the place to interfere. The result of
  // `onWait` isn't awaited, so asynchronous changes run alongside the scan.
  const scan = store.scanWorkspaceInSlices(scope, () => {
    waits += 1;
    onWait(waits);
  });
  // Restores the clock even if the scan rejects, which some tests expect.
  await scan.finally(() => clock.mock.restore());
  return waits;
}

test('if files are renamed, deleted or created while a scan is paused, none is lost or indexed twice', async (t) => {
  const sessionId = 'dshs_12345678';
  const openScannedWorkspace = async () => {
    const opened = openTestWorkspace(t);
    for (const name of ['a.txt', 'b.txt', '卷/c.txt', '卷/d.txt', 'gone.txt']) opened.addFile(name);
    const attachment = { fileName: 'attached.txt', bytes: Buffer.from('x') };
    await opened.store.importSessionAttachment({ ...opened.scope, sessionId, ...attachment });
    opened.store.scanWorkspace(opened.scope);
    rmSync(path.join(opened.root, 'gone.txt'));
    // So large that the scan pauses while it reads the file.
    opened.addFile('e.txt', 'e'.repeat(600_000));
    const files = () => opened.store.listFiles(opened.scope).map((file) => [file.relative_path, file.id]);
    return { ...opened, files };
  };
  // An undisturbed run counts the pauses. The loop below then uses a new workspace for each of
  // them.
  const waits = await scanWithWaits(t, await openScannedWorkspace(), () => {});
  assert.ok(waits > 20);

  for (let moment = 1; moment <= waits; moment += 1) {
    const opened = await openScannedWorkspace();
    const { store, scope, files } = opened;
    const { 'a.txt': a, 'b.txt': b, '卷/c.txt': c, '卷/d.txt': d } = Object.fromEntries(files());
    const changes: Promise<unknown>[] = [];
    await scanWithWaits(t, opened, (wait) => {
      if (wait !== moment) return;
      // Started together and not awaited here, so they compete with the paused scan and with a
      // second scan of the same workspace.
      changes.push(
        store.renameDocument({ ...scope, fileId: a, name: 'z.txt' }),
        store.renameDocument({ ...scope, fileId: c, name: 'b.txt' }),
        store.deleteDocument({ ...scope, fileId: b }),
        store.createDocument({ ...scope, relativePath: '卷/f.md', content: 'f', area: 'my_file' }),
        store.scanWorkspaceInSlices(scope, () => {}),
      );
      store.cleanupSessionAttachments({ ...scope, sessionId });
    });
    await Promise.all(changes);
    // `z.txt`, `卷/b.txt`, `卷/d.txt`, `卷/f.md` and `e.txt`. The other two, `b.txt` and `gone.txt`,
    // must have left the index.
    assert.equal(files().length, 5, `after wait ${moment}`);
    const { 'e.txt': _, '卷/f.md': __, ...known } = Object.fromEntries(files());
    assert.deepEqual(known, { 'z.txt': a, '卷/b.txt': c, '卷/d.txt': d }, `after wait ${moment}`);
    assert.deepEqual(store.scanWorkspace(scope), { success: true, scanned: 5, parsed: 0, unchanged: 5 });
  }
});

test('a file that is moved while a scan is paused keeps its id', async (t) => {
  const opened = openTestWorkspace(t, { now: Date.now });
  const { store, scope, root, addFile } = opened;
  // `b.txt` stays in both folders, so each exists whichever way `a.txt` moves.
  for (const name of ['1/a.txt', '1/b.txt', '2/b.txt']) addFile(name);
  store.scanWorkspace(scope);
  const fileId = store.listFiles(scope).find(({ name }) => name === 'a.txt')!.id;
  const waits = await scanWithWaits(t, opened, () => {});
  for (let moment = 1; moment <= waits; moment += 1) {
    // Moves the file from folder 1 to folder 2, and then back. The scan reads one of them before the other.
    for (const [from, to] of ['12', '21']) {
      const move = () => renameSync(path.join(root, from, 'a.txt'), path.join(root, to, 'a.txt'));
      const scan = scanWithWaits(t, opened, (wait) => wait === moment && move());
      // The scan may have listed the old path just before the move and then fail to read it. Any
      // other error fails the test.
      await scan.catch((error) => assert.equal(error.message, 'FILE_NOT_FOUND'));
      store.scanWorkspace(scope);
      const place = store.findFileRowById({ ...scope, fileId })?.relative_path;
      assert.equal(place, `${to}/a.txt`, `after wait ${moment}`);
    }
  }
});

test("files that must be downloaded don't delay others, and stay in the index if the download fails", async (t) => {
  const { store, scope, addFile } = openTestWorkspace(t);
  addFile('lost.txt');
  store.scanWorkspace(scope);
  const [known] = store.listFiles(scope);
  for (const name of ['new.txt', 'small.txt', 'lost.txt', 'here.txt']) addFile(name, 'text');
  addFile('slow.txt', 'a longer text');

  const slowFileRequested = Promise.withResolvers<void>();
  const slowFileArrival = Promise.withResolvers<void>();
  // Lists the files that may be opened. The mock of `openSync` fails for any other, which proves
  // that the scan first fetches the content through a stream.
  const fetched = ['here.txt'];
  async function* fetchFile(name: string) {
    if (name === 'lost.txt') throw new Error('EIO');
    if (name === 'slow.txt') {
      slowFileRequested.resolve();
      await slowFileArrival.promise;
    }
    fetched.push(name);
    yield '';
  }
  const { openSync, statSync } = fs;
  t.mock.method(fs, 'createReadStream', (target: string) => Readable.from(fetchFile(path.basename(target))));
  t.mock.method(fs, 'openSync', (...openArguments: Parameters<typeof openSync>) => {
    assert.ok(fetched.includes(path.basename(`${openArguments[0]}`)), `${openArguments[0]}`);
    return openSync(...openArguments);
  });
  // Makes all files except here.txt look as if a sync client had to download them first.
  t.mock.method(fs, 'statSync', (target: string) =>
    Object.assign(statSync(target, { bigint: true }), path.basename(target) !== 'here.txt' && { blocks: 0n }),
  );
  // Lets the test skip the long wait for a download. `setImmediate` stays real and is used below.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });

  const scan = () => store.scanWorkspaceInSlices(scope, () => {});
  const names = () => store.listFiles(scope).map(({ name }) => name);
  const first = scan();
  // Includes the scan itself, so that the test fails instead of hanging if the scan ends before it
  // requests `slow.txt`.
  await Promise.race([slowFileRequested.promise, first]);
  // Postponed files are fetched by size: `small.txt` has 4 bytes and `slow.txt` 13, so the small
  // one is already indexed.
  assert.ok(names().includes('here.txt') && names().includes('small.txt'));
  t.mock.timers.tick(60_000);
  await assert.rejects(first);
  assert.deepEqual(names().sort(), ['here.txt', 'lost.txt', 'new.txt', 'small.txt']);
  // This scan ends although the fake time stands still and `slow.txt` hasn't arrived yet.
  await assert.rejects(scan());
  slowFileArrival.resolve();
  await new Promise(setImmediate);
  await assert.rejects(scan(), { message: 'EIO' });
  assert.ok(names().includes('slow.txt'));
  // The whole record is unchanged, including the old version, so a later scan tries `lost.txt`
  // again.
  assert.deepEqual(store.findFileRowById({ ...scope, fileId: known.id }), known);
});

test('the index records from a running scan are saved before the store returns file ids or renames a file', async (t) => {
  const opened = openTestWorkspace(t);
  const { store, scope, databasePath } = opened;
  opened.addFile('a.txt');
  store.scanWorkspace(scope);
  const [{ id: fileId }] = store.listFiles(scope);
  for (const name of ['b.txt', 'c.txt', 'd.txt', 'e.txt']) opened.addFile(name);
  const disk = new DatabaseSync(databasePath, { readOnly: true });
  t.after(() => disk.close());
  // The second connection sees only what has been committed, while the store also counts records
  // that it hasn't saved yet.
  const isAllOnDisk = () =>
    disk.prepare('SELECT id FROM linked_files').all().length === store.countWorkspaceFiles(scope);
  const savedAtMoments: boolean[] = [];
  const { renameSync } = fs;
  t.mock.method(fs, 'renameSync', (from: string, to: string) => {
    savedAtMoments.push(isAllOnDisk());
    renameSync(from, to);
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });

  let renamed: Promise<unknown> | undefined;
  await scanWithWaits(t, opened, () => {
    // Waits for a pause with unsaved records. The first such pause tests `listFiles`, and the next
    // starts the rename, whose result the mock of `renameSync` notes just before the file gets its
    // new name.
    if (isAllOnDisk()) return;
    if (savedAtMoments.length > 0) renamed ??= store.renameDocument({ ...scope, fileId, name: 'z.txt' });
    else {
      store.listFiles(scope);
      savedAtMoments.push(isAllOnDisk());
    }
  });
  await renamed;
  assert.deepEqual(savedAtMoments, [true, true]);
});

test('a large file is read in pieces, and old and new content are never mixed', async (t) => {
  const opened = openTestWorkspace(t);
  const { store, scope, addFile } = opened;
  // The word stands at both ends, a million spaces apart. A mixture of two versions would have
  // different ends and match none of the expected hashes.
  const createContent = (word: string) => `${word}${' '.repeat(1_000_000)}${word}`;
  const readRecordedHash = () => store.listFiles(scope)[0]?.content_hash;
  addFile('a.txt', '');
  const waitsForEmpty = await scanWithWaits(t, opened, () => {});
  const before = createContent('1');
  addFile('a.txt', before);
  const waits = await scanWithWaits(t, opened, () => {});
  assert.ok(waits >= waitsForEmpty + 3);

  const [old, changed] = [createContent('2'), createContent('3')];
  for (let moment = 1; moment <= waits; moment += 1) {
    // Both texts have the same length, so the size can't reveal the change during the scan. The
    // times differ: 2000 and 1000 milliseconds of age.
    addFile('a.txt', old, 2000);
    await scanWithWaits(t, opened, (wait) => wait === moment && addFile('a.txt', changed, 1000));
    const possible = [before, old, changed].map((content) => hash('sha256', content));
    assert.ok(possible.includes(readRecordedHash()), `after wait ${moment}`);
    store.scanWorkspace(scope);
    assert.equal(readRecordedHash(), hash('sha256', changed));
  }
});

test('a scan fails if its folder or workspace disappears, and the index stays correct', async (t) => {
  const opened = openTestWorkspace(t);
  const { store, scope, root, addFile, databasePath } = opened;
  for (const name of ['a.txt', 'b.txt']) addFile(name);
  store.scanWorkspace(scope);
  const files = store.listFiles(scope);
  addFile('c.txt');
  for (let moment = 1; moment <= 8; moment += 1) {
    const scan = scanWithWaits(t, opened, (wait) => {
      if (wait === moment) renameSync(root, `${root}2`);
    });
    await assert.rejects(scan, { message: 'WORKSPACE_UNAVAILABLE' });
    renameSync(`${root}2`, root);
    // Compares whole records: none may be removed because the folder is missing, and `c.txt` may
    // not have been added.
    assert.deepEqual(store.listFiles(scope), files);
  }

  const scan = scanWithWaits(t, opened, (wait) => wait === 8 && store.deleteWorkspace(scope));
  await assert.rejects(scan, { message: 'WORKSPACE_NOT_FOUND' });
  const database = new DatabaseSync(databasePath, { readOnly: true });
  // Reads the table directly, because the store no longer knows the workspace. The scan must not
  // have left or added records after the deletion.
  assert.equal(database.prepare('SELECT * FROM linked_files').all().length, 0);
  database.close();
});
