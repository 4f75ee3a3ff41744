/*
 * Checks the listing functions against real folders, files and links on the disk. Each test opens
 * its own workspace, fills it through addFile and the file system, and compares what comes back.
 * Tree levels and entry lists are read straight from the disk, while file lists come from the
 * index and so need a scan first. The last test calls fixEntryType directly with made-up directory
 * entries.
 */
import assert from 'node:assert/strict';
import { mkdirSync, rmSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { openTestWorkspace } from '../testStore.ts';
import { fixEntryType } from './folderEntries.ts';

test('the folder tree shows folders first, and hides links, hidden files and unsupported formats', (t) => {
  const { store, scope, root, clock, addFile } = openTestWorkspace(t);
  for (const name of ['张.txt', '李.txt', '.env', 'a.exe', '案卷/b.md', 'cloud-artifacts/c.txt'])
    addFile(name);
  // An empty folder would be listed too, so its absence below shows that it is hidden by name.
  mkdirSync(path.join(root, 'hollarvine-session-attachments'));
  symlinkSync(path.join(root, '案卷'), path.join(root, 'link'));
  const level = store.listWorkspaceTreeLevel(scope);
  // Names sort by pinyin: 李 (li) comes before 张 (zhang). Plain code unit order would put 张
  // (U+5F20) before 李 (U+674E).
  assert.deepEqual(
    level.entries.map(({ name, is_directory }) => [name, is_directory]),
    [
      ['案卷', true],
      ['李.txt', false],
      ['张.txt', false],
    ],
  );
  const subfolderLevel = store.listWorkspaceTreeLevel({ ...scope, relativePath: '案卷' });
  assert.deepEqual(subfolderLevel, {
    success: true,
    code: 'OK',
    workspace_id: scope.workspaceId,
    relative_path: '案卷',
    entries: [
      { name: 'b.md', path: '案卷/b.md', is_directory: false, size: 11, mtime_ms: clock.now - 3_600_000 },
    ],
    truncated: false,
  });
  const refused = [
    ['李.txt', 'NOT_A_DIRECTORY'],
    ['link', 'SYMLINK_BLOCKED'],
    ['..', 'PATH_OUTSIDE_WORKSPACE'],
  ];
  for (const [relativePath, message] of refused)
    assert.throws(() => store.listWorkspaceTreeLevel({ ...scope, relativePath }), { message });
});

test('a list has 100 entries by default and 500 at most', (t) => {
  const { store, scope, root, addFile } = openTestWorkspace(t);
  // One file more than the limit, so 1500.txt is cut off and the level counts as truncated. The
  // numbers all have four digits, so sorting by name keeps their order.
  const names = Array.from({ length: 501 }, (_, index) => `${1000 + index}.txt`);
  for (const name of names) addFile(name, '');
  const level = store.listWorkspaceTreeLevel(scope);
  assert.deepEqual(
    level.entries.map(({ name }) => name),
    names.slice(0, 500),
  );
  assert.equal(level.truncated, true);
  // A missing limit or 0 gives the default of 100, -3 is raised to 1, and 900 is lowered to 500.
  const counts = (list: (limit?: number) => unknown[]) =>
    [undefined, 0, -3, 900].map((limit) => list(limit).length);
  assert.deepEqual(
    counts((limit) => store.listEntries({ ...scope, limit })),
    [100, 100, 1, 500],
  );
  store.scanWorkspace(scope);
  assert.deepEqual(
    counts((limit) => store.listFiles({ ...scope, limit })),
    [100, 100, 1, 500],
  );

  rmSync(path.join(root, '1000.txt'));
  // The index outlives the folder: listFiles needs only the workspace's row, whereas listEntries
  // must find the folder itself.
  rmSync(root, { recursive: true });
  assert.equal(store.listFiles(scope).length, 100);
  assert.throws(() => store.listEntries(scope), { message: 'WORKSPACE_UNAVAILABLE' });
  assert.throws(() => store.listFiles({ ...scope, area: 'session_attachment' as 'my_file' }), {
    message: 'FILE_AREA_INVALID',
  });
});

test('a listing shows which entries are files and which are links, and does not follow links', (t) => {
  const { store, scope, root, addFile } = openTestWorkspace(t);
  addFile('案卷/a.pdf');
  symlinkSync('/', path.join(root, '案卷', 'link'));
  const entries = store.listEntries({ ...scope, relativeDir: '案卷' });
  const entryByName = Object.fromEntries(entries.map((entry) => [entry.name, entry]));
  // The strict comparison also proves that a link has no size, version or capability.
  assert.deepEqual(entryByName['link'], { name: 'link', relative_path: '案卷/link', kind: 'blocked_link' });
  assert.equal(entryByName['a.pdf'].kind, 'file');
  assert.equal(entryByName['a.pdf'].capability?.preview_kind, 'pdf');
  assert.equal(
    entryByName['a.pdf'].version,
    store.readBinaryDocument({ ...scope, relativePath: '案卷/a.pdf' }).version,
  );
});

test('files and folders of OneDrive, which Windows lists as links, are recognised', (t) => {
  const { root, addFile } = openTestWorkspace(t);
  addFile('案卷/a.pdf');
  symlinkSync(path.join(root, '案卷'), path.join(root, 'link'));
  // Each entry claims to be a link, so fixEntryType can tell the three cases apart only by looking
  // at the disk.
  const describeEntry = (folder: string, name: string) => {
    const listedEntry = { name, isFile: () => false, isDirectory: () => false, isSymbolicLink: () => true };
    const entry = fixEntryType(folder, listedEntry);
    return [entry.name, entry.isFile(), entry.isDirectory(), entry.isSymbolicLink()];
  };
  assert.deepEqual(describeEntry(path.join(root, '案卷'), 'a.pdf'), ['a.pdf', true, false, false]);
  assert.deepEqual(describeEntry(root, '案卷'), ['案卷', false, true, false]);
  assert.deepEqual(describeEntry(root, 'link'), ['link', false, false, true]);
});
