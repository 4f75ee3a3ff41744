/*
 * Checks how overlapping scan requests are merged, against a test store and files on disk. Clock
 * and file system functions are mocked, so that scans pause often and a file's content can stay
 * pending as long as a test wants. The tests judge the sharing by the answers, the indexed names
 * and the number of scans begun.
 */
import assert from 'node:assert/strict';
import fs, { renameSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import path from 'node:path';
import { Readable } from 'node:stream';
import { type TestContext, test } from 'node:test';
import { openTestWorkspace } from '../testStore.ts';
import { shareScans } from './sharedScans.ts';

/** Creates shared scans that pause after every step. `beginnings` gets an entry when a scan begins. */
function openSharedScans(t: TestContext) {
  let now = 0;
  // Each reading is 1000 ms after the last, so a slice with a shorter time budget looks used up at
  // once.
  t.mock.method(performance, 'now', () => {
    now += 1000;
    return now;
  });
  const opened = openTestWorkspace(t);
  const beginnings: string[] = [];
  const scan = shareScans(async (request, interruption) => {
    beginnings.push(request.workspaceId);
    return opened.store.scanWorkspaceInSlices(request, () => {}, interruption);
  });
  const names = () => opened.store.listFiles(opened.scope).map(({ name }) => name);
  return { ...opened, scan, beginnings, names: () => names().sort() };
}

/** Adds a file whose content a sync client has left in the cloud. The content arrives when the test calls `arrive`. */
function addSlowFile(t: TestContext, root: string, name: string) {
  const target = path.join(root, name);
  writeFileSync(target, '');
  truncateSync(target, 100_000);
  // The inode number tells this file from one that is later renamed onto the same path.
  const { ino } = statSync(target);
  const asked = Promise.withResolvers<void>();
  const arrival = Promise.withResolvers<void>();
  let fetches = 0;
  let hasArrived = false;
  // A generator body runs only when the stream is read, so `fetches` counts actual reads, not
  // created streams.
  async function* fetchFile() {
    fetches += 1;
    asked.resolve();
    await arrival.promise;
    hasArrived = true;
    yield '';
  }
  const { openSync } = fs;
  t.mock.method(fs, 'createReadStream', () => Readable.from(fetchFile()));
  t.mock.method(fs, 'openSync', (...given: Parameters<typeof openSync>) => {
    const isSlow = given[0] === target && given[1] === 'r' && statSync(target).ino === ino;
    assert.ok(
      !isSlow || hasArrived,
      'the host must not open a file that has not arrived: this would block it',
    );
    return openSync(...given);
  });
  // Modules that import `openSync` or `createReadStream` by name see the mocks only after this
  // call. After the test, the same call must follow `restoreAll`, or they would keep the mocks.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  return { target, asked: asked.promise, arrive: arrival.resolve, fetches: () => fetches };
}

test('a new request interrupts a scan that waits for a file, and the next scan answers all requests', async (t) => {
  const { scan, scope, root, addFile, beginnings, names } = openSharedScans(t);
  addFile('a.txt');
  const slow = addSlowFile(t, root, 'slow.txt');
  const answers = [scan(scope)];
  await slow.asked;
  assert.deepEqual(names(), ['a.txt']);

  for (const name of ['b.txt', 'c.txt']) {
    addFile(name);
    answers.push(scan(scope));
    // Seeing the new name in the index while the slow file is still pending shows that the waiting
    // scan gave way to the next one.
    while (!names().includes(name)) await new Promise(setImmediate);
  }
  // The sync client has now downloaded a part of the file.
  writeFileSync(slow.target, 'text', { flag: 'r+' });
  answers.push(scan(scope));
  while (beginnings.length < 4) await new Promise(setImmediate);
  for (let turn = 0; turn < 100; turn += 1) await new Promise(setImmediate);
  slow.arrive();
  for (const { scanned } of await Promise.all(answers)) assert.equal(scanned, 4);
  assert.deepEqual(names(), ['a.txt', 'b.txt', 'c.txt', 'slow.txt']);
  // Four requests began four scans, because each later one interrupted a waiting scan, yet the
  // file was fetched once.
  assert.deepEqual([beginnings.length, slow.fetches()], [4, 1]);
});

test('if a file never arrives, the file that replaces it is read', async (t) => {
  const { scan, scope, root, addFile, names } = openSharedScans(t);
  const slow = addSlowFile(t, root, 'slow.txt');
  const first = scan(scope);
  await slow.asked;
  // The rename puts a different inode at the slow path, so the `openSync` mock lets the host open
  // it.
  renameSync(addFile('copy.txt'), slow.target);
  assert.equal((await scan(scope)).parsed, 1);
  await first;
  assert.deepEqual(names(), ['slow.txt']);
  slow.arrive();
});

test('a scan is not interrupted while it reads files, and later requests get a new scan', async (t) => {
  const { scan, scope, addFile, beginnings } = openSharedScans(t);
  for (const name of ['a.txt', 'b.txt']) addFile(name, 'x'.repeat(600_000));
  const first = scan(scope);
  // Both requests come while the first scan runs, so they share one follow-up scan. It sees 3
  // files: `c.txt` is parsed, the other two are unchanged.
  const asked = Promise.all([scan(scope), scan(scope)]);
  assert.equal((await first).parsed, 2);
  addFile('c.txt');
  for (const answer of await asked)
    assert.deepEqual(answer, { success: true, scanned: 3, parsed: 1, unchanged: 2 });
  assert.equal(beginnings.length, 2);
});

test('if a scan fails, its callers get the result of the next scan, and later requests start new scans', async (t) => {
  const { scan, scope, root, store, addFile, beginnings } = openSharedScans(t);
  const target = addFile('a.txt', 'x'.repeat(6_000_000));
  await assert.rejects(scan(scope), { message: 'FILE_TOO_LARGE' });
  // The first call starts a scan, the second waits for the one after it. Both must get the result
  // of a scan that finds no file.
  const answers = [scan(scope), scan(scope)];
  rmSync(target);
  for (const { scanned } of await Promise.all(answers)) assert.equal(scanned, 0);

  // During its scan, the workspace is deleted. Then a new workspace is created from the same folder.
  const deleted = [scan(scope), scan(scope)].map((answer) =>
    assert.rejects(answer, { message: 'WORKSPACE_NOT_FOUND' }),
  );
  store.deleteWorkspace(scope);
  addFile('b.txt');
  const { id: workspaceId } = store.createWorkspace({ ...scope, name: '', rootPath: root });
  assert.equal((await scan({ ...scope, workspaceId })).parsed, 1);
  await Promise.all(deleted);
  // 1 failed scan, 2 for the shared answers, 2 for the deleted workspace and 1 for the new one
  // make 6.
  assert.equal(beginnings.length, 6);

  // The application quits.
  const last = [1, 2].map(() => assert.rejects(scan({ ...scope, workspaceId })));
  store.close();
  await Promise.all(last);
});
