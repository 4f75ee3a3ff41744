/*
 * Checks how paths from callers are validated, resolved and numbered. The first test needs only
 * the text of a path. The other two build real files in a temporary folder, because resolve,
 * isConfined and availableImportName look at the disk. In the link test, the workspace lies one
 * level below that folder, so that a real file exists outside it.
 */
import assert from 'node:assert/strict';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../common/testFolder.ts';
import { availableImportName, isConfined, resolve, safeRelativePath, toRelative } from './paths.ts';

const outsideError = { message: 'PATH_OUTSIDE_WORKSPACE' };

test('absolute paths and paths with empty parts, dots or null characters are refused', () => {
  // The backslash counts as a separator on any platform, so '\\server\share' has empty parts and
  // 'a\..\b' contains '..' even where path.isAbsolute accepts them.
  const refused = [
    ...['', '.', '..', '/etc/passwd', '\\\\server\\share', 'C:\\x', 'c:/x', 'file:a.txt', 'a\0.txt'],
    ...['a//b', 'a/./b', 'a/../b', '../b', 'a/', 'a\\..\\b'],
    undefined,
  ];
  for (const value of refused) assert.throws(() => safeRelativePath(value), outsideError, String(value));
  assert.equal(safeRelativePath('案卷/起诉状.docx'), path.join('案卷', '起诉状.docx'));
  assert.equal(safeRelativePath('案卷\\起诉状.docx'), path.join('案卷', '起诉状.docx'));
  for (const root of ['', '.']) assert.equal(safeRelativePath(root, { allowRoot: true }), '');
});

test('no path leads out of the workspace, and links inside it are refused', (t) => {
  const folder = temporaryFolder(t);
  const root = path.join(folder, 'workspace');
  mkdirSync(path.join(root, '案卷'), { recursive: true });
  writeFileSync(path.join(root, '案卷', 'a.txt'), '');
  writeFileSync(path.join(folder, 'secret.txt'), '');
  symlinkSync(path.join(root, '案卷'), path.join(root, 'inner'));
  symlinkSync(folder, path.join(root, 'outer'));
  symlinkSync(path.join(root, 'nowhere'), path.join(root, 'dangling.txt'));
  const workspace = { root };

  assert.deepEqual(resolve(workspace, '案卷\\a.txt', { mustExist: true }), {
    target: path.join(root, '案卷', 'a.txt'),
    relative: '案卷/a.txt',
  });
  assert.deepEqual(resolve(workspace, '.', { allowRoot: true, mustExist: true }), {
    target: root,
    relative: '',
  });
  // A file that doesn't exist yet resolves as long as its folder exists. A link without a target
  // counts as such a file.
  assert.equal(resolve(workspace, '案卷/new.txt').relative, '案卷/new.txt');
  assert.equal(resolve(workspace, 'dangling.txt').relative, 'dangling.txt');

  // For 案卷/a.txt/b.txt the walk stops at the file a.txt, so the path counts as missing.
  // ..notes.txt is refused merely for its two leading dots. In the last row, realpathSync throws
  // because the folder is missing.
  const failures: [string, boolean, string | RegExp][] = [
    ['inner', false, 'SYMLINK_BLOCKED'],
    ['inner/a.txt', false, 'SYMLINK_BLOCKED'],
    ['outer/secret.txt', true, 'SYMLINK_BLOCKED'],
    ['dangling.txt', true, 'FILE_NOT_FOUND'],
    ['案卷/new.txt', true, 'FILE_NOT_FOUND'],
    ['案卷/a.txt/b.txt', true, 'FILE_NOT_FOUND'],
    ['..notes.txt', false, 'PATH_OUTSIDE_WORKSPACE'],
    ['missing/new.txt', false, /ENOENT/],
  ];
  for (const [relative, mustExist, message] of failures) {
    assert.throws(() => resolve(workspace, relative, { mustExist }), { message }, relative);
  }

  assert.equal(toRelative(workspace, path.join(root, '案卷', 'a.txt')), '案卷/a.txt');
  for (const target of [root, path.join(folder, 'secret.txt')]) {
    assert.throws(() => toRelative(workspace, target), outsideError);
  }
  // Unlike resolve, isConfined accepts links that stay inside: inner leads to 案卷.
  assert.equal(isConfined(root, path.join(root, 'inner', 'a.txt')), true);
  // As a string, outer/secret.txt lies below the root, but the real path of its folder is the
  // root's parent.
  for (const target of [root, path.join(root, 'outer', 'secret.txt'), path.join(folder, 'secret.txt')]) {
    assert.equal(isConfined(root, target), false, target);
  }
});

test('a taken name gets the first free number', (t) => {
  const root = temporaryFolder(t);
  mkdirSync(path.join(root, '案卷'));
  for (const name of ['合同.docx', '合同 (2).docx', '案卷/a.tar.gz'])
    writeFileSync(path.join(root, name), '');
  // The number goes before the last extension, and .env counts as having none. It gets a 2
  // although no .env exists, since the given name itself isn't checked.
  const cases = [
    ['合同.docx', '合同 (3).docx'],
    ['案卷/a.tar.gz', '案卷/a.tar (2).gz'],
    ['.env', '.env (2)'],
  ] as const;
  for (const [taken, free] of cases) assert.equal(availableImportName({ root }, taken), free);
  // With 2 to 999 all taken, no candidate is left.
  for (let number = 2; number <= 999; number += 1) writeFileSync(path.join(root, `b (${number})`), '');
  assert.throws(() => availableImportName({ root }, 'b'), { message: 'FILE_NAME_CONFLICT' });
});
