/*
 * Tests the checks that a file from the agent has to pass: its content, its name and the way it is
 * read. Content and names are checked in tables of inputs and expected codes, without touching the
 * disk. The reading tests build real folders, links and files in a temporary folder and use the
 * real file functions. Only the last test wraps one of these functions, to change the file in the
 * middle of a read.
 */
import assert from 'node:assert/strict';
import { linkSync, mkdirSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { docx, pdf, pptx, xlsx, zip } from '../../common/testDocuments.ts';
import { temporaryFolder } from '../../common/testFolder.ts';
import { sanitizeArtifactDisplayName, verifyArtifactContent } from './contentChecks.ts';
import { realArtifactSafeIo, safeReadArtifactFile } from './safeRead.ts';

test('a file is refused if its content doesn’t fit its extension', () => {
  // These 100,000 bytes push `[Content_Types].xml` past the first 65,536 bytes that are searched,
  // so only the directory at the end of the archive can show it in time.
  const largeFirst = { name: 'xl/media/scan.png', content: Buffer.alloc(100_000, 1), stored: true };
  const lastInArchive = zip([largeFirst, { name: '[Content_Types].xml', content: '<Types/>' }]);
  // Upper-case extensions count too. The long Markdown text has 90,000 bytes, 3 for each
  // character, so a check that cut it at 65,536 bytes would split a character and fail. Two bytes
  // of one character are invalid UTF-8. A lone byte order mark decodes to an empty text.
  const cases: [string, Uint8Array, string][] = [
    ['.docx', docx(['一']), 'ok'],
    ['.XLSX', xlsx([{ name: '表', rows: [[1]] }]), 'ok'],
    ['.pptx', pptx([['标题']]), 'ok'],
    ['.pdf', pdf(['一']), 'ok'],
    ['.xlsx', lastInArchive, 'ok'],
    ['.docx', lastInArchive, 'OFFICE_CONTENT_MISSING'],
    ['.docx', zip([{ name: 'word/document.xml', content: '' }]), 'ZIP_STRUCTURE_INVALID'],
    ['.docx', pdf(['一']), 'MAGIC_MISMATCH'],
    ['.pdf', docx(['一']), 'MAGIC_MISMATCH'],
    ['.md', Buffer.from('催'.repeat(30_000)), 'ok'],
    ['.md', Buffer.from('催').subarray(0, 2), 'TEXT_DECODE_FAILED'],
    ['.txt', Buffer.from('\ufeff'), 'TEXT_DECODE_FAILED'],
    ['.txt', Buffer.from('a\0b'), 'TEXT_DECODE_FAILED'],
    ['.txt', Buffer.alloc(0), 'EMPTY_CONTENT'],
    ['.csv', Buffer.from('a,b'), 'EXTENSION_UNSUPPORTED'],
  ];
  for (const [extension, bytes, expected] of cases) {
    const verdict = verifyArtifactContent(extension, bytes);
    assert.equal(verdict.ok ? 'ok' : verdict.code, expected, extension);
  }
});

test('a name that is too long or has the wrong extension is refused, not corrected', () => {
  // The long name has 198 + 3 = 201 characters, one more than allowed. Folders, outer spaces and
  // line breaks are removed, but the case of the extension is kept.
  const cases: [unknown, string, string | null][] = [
    [' 催款函.DOCX\n', '.docx', '催款函.DOCX'],
    ['a/b.txt', '.txt', 'b.txt'],
    ['催款函.pdf', '.docx', null],
    ['.md', '.md', null],
    [`${'长'.repeat(198)}.md`, '.md', null],
    [undefined, '.md', null],
  ];
  for (const [name, extension, expected] of cases)
    assert.equal(sanitizeArtifactDisplayName(name, extension), expected);
});

test('no file outside the sandbox or the session’s folder is read, not even through a link', (t) => {
  const folder = temporaryFolder(t);
  const root = path.join(folder, 'sandbox');
  const outside = path.join(folder, 'cases');
  for (const made of [root, outside]) mkdirSync(made);
  // Exactly 5 bytes, the default limit of `tryRead`. This shows that a file of the maximum size is
  // still accepted, while a limit of 4 refuses it.
  const put = (file: string) => writeFileSync(file, '12345');
  for (const file of [path.join(outside, 'a.txt'), path.join(root, 'a.txt'), path.join(root, 'twin.txt')])
    put(file);
  writeFileSync(path.join(root, 'empty.txt'), '');
  symlinkSync(outside, path.join(root, 'link'));
  symlinkSync(path.join(root, 'a.txt'), path.join(root, 'link.txt'));
  // A second hard link makes `twin.txt` fail. It is a file of its own so that `a.txt` keeps a
  // single link and stays readable.
  linkSync(path.join(root, 'twin.txt'), path.join(root, 'other.txt'));
  const rootLink = path.join(folder, 'tmp');
  symlinkSync(root, rootLink);
  const tryRead = (presented: string, maxBytes = 5, sandbox = root) => {
    const result = safeReadArtifactFile(realArtifactSafeIo, sandbox, presented, maxBytes);
    return result.ok ? Buffer.from(result.bytes).toString() : result.code;
  };
  // A link as the last part of the path is refused as such, even if it leads to a file in the
  // sandbox. A link further up is followed, and the place it leads to decides.
  const cases: [string, string][] = [
    ['a.txt', '12345'],
    [path.join(root, 'a.txt'), '12345'],
    ['', 'PATH_INVALID'],
    ['.', 'PATH_ESCAPE'],
    ['../cases/a.txt', 'PATH_ESCAPE'],
    [path.join(outside, 'a.txt'), 'PATH_ESCAPE'],
    ['link/a.txt', 'PATH_ESCAPE'],
    ['link.txt', 'NOT_REGULAR_FILE'],
    ['link', 'NOT_REGULAR_FILE'],
    ['twin.txt', 'MULTI_LINK'],
    ['missing.txt', 'FILE_NOT_FOUND'],
    ['empty.txt', 'EMPTY_CONTENT'],
  ];
  for (const [presented, expected] of cases) assert.equal(tryRead(presented), expected, presented);
  assert.equal(tryRead('a.txt', 4), 'FILE_TOO_LARGE');
  // The sandbox's own path may be a link: the real path of a file inside must still count as
  // inside.
  assert.equal(tryRead(path.join(root, 'a.txt'), 5, rootLink), '12345');

  // `own` is a session's folder. `link` is the folder of another session, which the agent has replaced with a link.
  const sessionFolder = path.join(root, 'own');
  mkdirSync(sessionFolder);
  put(path.join(sessionFolder, 'a.txt'));
  const readIn = (sandbox: string, folder: string, presented = 'a.txt') => {
    const session = path.join(sandbox, folder);
    const result = safeReadArtifactFile(realArtifactSafeIo, sandbox, presented, 5, session);
    return result.ok ? 'read' : result.code;
  };
  assert.equal(readIn(rootLink, 'own', path.join(sessionFolder, 'a.txt')), 'read');
  // This file lies in the sandbox but outside the session's folder, so the narrower limit decides.
  assert.equal(readIn(root, 'own', '../a.txt'), 'PATH_ESCAPE');
  // `a.txt` does exist behind the link with a permitted size, so only the check of the folder can
  // refuse it.
  assert.equal(readIn(root, 'link'), 'PATH_ESCAPE');
  assert.equal(readIn(root, 'link', path.join(outside, 'a.txt')), 'PATH_ESCAPE');
});

test('a file that changes while it is being read is refused', (t) => {
  const root = temporaryFolder(t);
  const file = path.join(root, 'a.txt');
  // Writes the 5 bytes anew for each case, then runs `change` right before the real read, when the
  // file's size has already been looked up. The limit of 10 leaves room for the 7 bytes of the
  // second case, so that it doesn't fail for its size.
  const readWhile = (change: () => void) => {
    writeFileSync(file, '12345');
    const io = {
      ...realArtifactSafeIo,
      readSync(...given: Parameters<typeof realArtifactSafeIo.readSync>) {
        change();
        return realArtifactSafeIo.readSync(...given);
      },
    };
    return safeReadArtifactFile(io, root, 'a.txt', 10);
  };
  // Only 2 of the 5 expected bytes are left to read. In the next case all 5 can be read, but the
  // file has grown to 7.
  assert.partialDeepStrictEqual(
    readWhile(() => truncateSync(file, 2)),
    { code: 'SIZE_CHANGED' },
  );
  assert.partialDeepStrictEqual(
    readWhile(() => writeFileSync(file, '1234567')),
    { code: 'FILE_MUTATED' },
  );
});
