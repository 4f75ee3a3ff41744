/*
 * Checks how a workspace store hands out file content as text pages and as bytes. Each test opens
 * a temporary workspace, adds files, scans it so that they get ids, and then reads them by path or
 * by id. One test follows the paging arithmetic to both ends of a long text. The other uses tiny
 * size limits to show which error comes from which read function.
 */
import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { openTestWorkspace } from '../testStore.ts';

test('a text is read page by page', (t) => {
  const { store, scope, addFile } = openTestWorkspace(t);
  // The text has 1 + 10,000 × 5 = 50,001 UTF-16 code units, because the emoji counts as two. In
  // UTF-8 it takes 130,003 bytes, so paging by bytes would give other offsets. The byte order mark
  // has to survive the reading too.
  const text = `\uFEFF${'第三条😀'.repeat(10_000)}`;
  addFile('a.md', text);
  store.scanWorkspace(scope);
  const fileId = store.listFiles(scope)[0].id;
  let allText = '';
  // The next offset is the length of all content so far. The pages end at 16,384, 32,768, 49,152
  // and 50,001.
  for (let hasMore = true; hasMore; ) {
    const page = store.readDocumentById({ ...scope, fileId, offset: allText.length });
    allText += page.content;
    hasMore = page.has_more;
  }
  assert.ok(allText === text);
  // Columns: offset, length, expected content length, has_more. A length of 0 gives the default
  // page, too large a length is cut to the maximum, and a negative one becomes 1. An offset past
  // the end gives an empty last page, not an error.
  const cases: [number | undefined, number | undefined, number, boolean][] = [
    [undefined, 0, 16_384, true],
    [-5, 40_000, 32_768, true],
    [0, -1, 1, true],
    [text.length - 1, undefined, 1, false],
    [text.length + 9, undefined, 0, false],
  ];
  for (const [offset, length, expectedLength, hasMore] of cases) {
    const page = store.readDocument({ ...scope, relativePath: 'a.md', offset, length });
    assert.deepEqual([page.content.length, page.has_more], [expectedLength, hasMore]);
  }
});

test('each read function accepts only its own formats and sizes', (t) => {
  // `a.txt` has 5 bytes and just fits the text limit.
  const { store, scope, root, addFile } = openTestWorkspace(t, { maxTextBytes: 5, maxFileBytes: 9 });
  for (const name of ['a.txt', 'b.pdf', 'c.doc']) addFile(name);
  store.scanWorkspace(scope);
  // Files added after the scan have no id, but can be read by path.
  addFile('long.txt', '123456');
  addFile('long.pdf', '1234567890');
  addFile('d.exe');
  mkdirSync(path.join(root, 'folder.txt'));
  const idByName = Object.fromEntries(store.listFiles(scope).map(({ name, id }) => [name, id]));
  const contentOrError = (read: () => { bytes: Uint8Array } | { content: string }) => {
    try {
      const result = read();
      return 'content' in result ? result.content : Buffer.from(result.bytes).toString();
    } catch (error) {
      return (error as Error).message;
    }
  };
  // Columns: path, result as text, result as bytes. A wrong format is reported before a wrong
  // size, as `long.pdf` read as text shows.
  const pathCases: [string, string, string][] = [
    ['a.txt', 'a.txt', 'FORMAT_UNSUPPORTED'],
    ['b.pdf', 'FORMAT_UNSUPPORTED', 'b.pdf'],
    ['c.doc', 'FORMAT_UNSUPPORTED', 'FORMAT_UNSUPPORTED'],
    ['d.exe', 'FORMAT_UNSUPPORTED', 'FORMAT_UNSUPPORTED'],
    ['long.txt', 'FILE_TOO_LARGE', 'FORMAT_UNSUPPORTED'],
    ['long.pdf', 'FORMAT_UNSUPPORTED', 'FILE_TOO_LARGE'],
    ['folder.txt', 'FILE_TOO_LARGE', 'FORMAT_UNSUPPORTED'],
    ['none.txt', 'FILE_NOT_FOUND', 'FILE_NOT_FOUND'],
  ];
  for (const [relativePath, asText, asBytes] of pathCases) {
    const request = { ...scope, relativePath };
    assert.equal(
      contentOrError(() => store.readDocument(request)),
      asText,
      relativePath,
    );
    assert.equal(
      contentOrError(() => store.readBinaryDocument(request)),
      asBytes,
      relativePath,
    );
  }
  const readById = (name: string) =>
    contentOrError(() => store.readFileBytesById({ ...scope, fileId: idByName[name] }));
  // `c.doc` has no preview, but its bytes can be read by id.
  assert.deepEqual(['a.txt', 'b.pdf', 'c.doc'].map(readById), ['a.txt', 'b.pdf', 'c.doc']);
  assert.equal(readById('none.txt'), 'file id invalid');
  assert.throws(() => store.readDocumentById({ ...scope, ownerScope: 'x', fileId: idByName['a.txt'] }), {
    message: 'WORKSPACE_NOT_FOUND',
  });
});
