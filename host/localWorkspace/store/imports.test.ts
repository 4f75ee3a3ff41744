/*
 * Exercises imports into a real workspace folder: which name a file ends up with, and which error
 * refuses it. Each test opens its own store and runs a table of inputs against it one after
 * another, so earlier rows can occupy names that later rows meet. At the end, each test lists the
 * workspace root, which would reveal a file that a refused import had left behind.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { openTestWorkspace } from '../testStore.ts';

test('imported bytes get a missing extension from their MIME type, or are refused', async (t) => {
  const { store, scope, root } = openTestWorkspace(t, { maxTextBytes: 3 });
  const nameOrError = async (fileName: string, mimeType?: string, size = 1) => {
    // Pages may send an ArrayBuffer instead of a Uint8Array.
    const bytes = new ArrayBuffer(size) as unknown as Uint8Array;
    return store.importFileFromBytes({ ...scope, fileName, bytes, mimeType }).then(
      (file) => file.name,
      (error: Error) => error.message,
    );
  };
  // The rows run in order: the last one fails only because the third has already saved a.txt.
  // "notes.log" keeps its unsupported extension and gets ".txt" behind it. "constructor" would be
  // found as an inherited property if the MIME types were looked up in a plain object.
  const cases: [string, string | undefined, string][] = [
    [' 截图 ', 'image/png', '截图.png'],
    ['notes.log', 'Text/Plain; charset=utf-8', 'notes.log.txt'],
    ['a.txt', 'image/png', 'a.txt'],
    ['a.exe', undefined, 'FORMAT_UNSUPPORTED'],
    ['a.exe', 'constructor', 'FORMAT_UNSUPPORTED'],
    ['x/a.txt', undefined, 'FILE_NAME_INVALID'],
    ['x\\a.txt', undefined, 'FILE_NAME_INVALID'],
    ['..', 'image/png', 'FILE_NAME_INVALID'],
    [' ', 'image/png', 'FILE_NAME_INVALID'],
    ['a.txt', undefined, 'FILE_EXISTS'],
  ];
  for (const [fileName, mimeType, expected] of cases)
    assert.equal(await nameOrError(fileName, mimeType), expected, fileName);
  // Four bytes exceed the text limit of 3, which applies because ".txt" is added before the size
  // is checked. The same four bytes pass as a PDF, which this limit doesn't cover.
  assert.equal(await nameOrError('long', 'text/plain', 4), 'FILE_TOO_LARGE');
  assert.equal(await nameOrError('long', 'application/pdf', 4), 'long.pdf');
  assert.equal(readdirSync(root).length, 4);
});

test('a file from outside is copied into the workspace, under a new name if the user wants to keep both files', async (t) => {
  // "content" has exactly 7 bytes and is accepted; "too long" has 8 and is refused.
  const { store, scope, root, folder } = openTestWorkspace(t, { maxTextBytes: 7 });
  const addOutsideFile = (name: string, content = 'content') => {
    writeFileSync(path.join(folder, name), content);
    return path.join(folder, name);
  };
  const sourcePath = addOutsideFile('合同.txt');
  const renameRequest = { ...scope, sourcePath, conflictAction: 'rename' as const };
  const importedFiles = [await store.importFileFromPath({ ...scope, sourcePath })];
  for (let copy = 2; copy <= 3; copy += 1) importedFiles.push(await store.importFileFromPath(renameRequest));
  assert.deepEqual(
    importedFiles.map(({ name, area }) => [name, area]),
    [
      ['合同.txt', 'my_file'],
      ['合同 (2).txt', 'my_file'],
      ['合同 (3).txt', 'my_file'],
    ],
  );
  assert.equal(readFileSync(path.join(root, '合同 (3).txt'), 'utf8'), 'content');

  symlinkSync(sourcePath, path.join(folder, 'link.txt'));
  mkdirSync(path.join(folder, 'folder.txt'));
  // The folder has a supported extension, so that only the check for a regular file can refuse it.
  // The link is refused although its target could be imported.
  const refused: [string, string | RegExp][] = [
    [sourcePath, 'FILE_EXISTS'],
    [path.join(folder, 'link.txt'), 'SYMLINK_BLOCKED'],
    [path.join(folder, 'folder.txt'), 'FILE_NOT_FOUND'],
    [path.join(folder, 'none.txt'), /ENOENT/],
    [addOutsideFile('a.exe'), 'FORMAT_UNSUPPORTED'],
    [addOutsideFile('long.txt', 'too long'), 'FILE_TOO_LARGE'],
  ];
  for (const [refusedPath, message] of refused)
    await assert.rejects(store.importFileFromPath({ ...scope, sourcePath: refusedPath }), { message });
  assert.equal(readdirSync(root).length, 3);
});

test('on Windows, an import corrects invalid file names, and other writes refuse them', async (t) => {
  const { store, scope, root } = openTestWorkspace(t);
  // Set only after the workspace is open. The test context restores the real platform when the
  // test ends.
  t.mock.property(process, 'platform', 'win32');
  const bytes = Buffer.from('x');
  // Each forbidden character becomes one underscore: the colon, both quotes and the question mark
  // give four. A reserved device name gets its underscore before the first dot, while "console"
  // merely begins like one.
  const cases = [
    ['2026:05 "起诉状"?.txt', '2026_05 _起诉状__.txt'],
    ['Aux.txt', 'Aux_.txt'],
    ['com1.tar.txt', 'com1_.tar.txt'],
    ['合同（终稿）.txt', '合同（终稿）.txt'],
    ['console.txt', 'console.txt'],
  ];
  for (const [fileName, expected] of cases)
    assert.equal((await store.importFileFromBytes({ ...scope, fileName, bytes })).name, expected);
  const fileId = store.listFiles(scope)[0].id;
  const refused = { message: 'FILE_NAME_INVALID' };
  await assert.rejects(store.renameDocument({ ...scope, fileId, name: 'a:b.txt' }), refused);
  await assert.rejects(store.createDocument({ ...scope, relativePath: 'nul.md', content: '' }), refused);
  assert.deepEqual(readdirSync(root).sort(), cases.map(([, name]) => name).sort());
});
