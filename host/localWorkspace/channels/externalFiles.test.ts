/*
 * Drives the two external-file requests through a running workspace host with a signed-in user,
 * and calls the preview cleanup directly, without signing in. The first test reads the target path
 * from the last recorded `asked` entry and then inspects that file on disk. The others build real
 * files, links and folders in the test's own folders, so the results depend on the file system and
 * not on mocks.
 */
import assert from 'node:assert/strict';
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { startLocalWorkspace } from '../testLocalWorkspace.ts';
import { removeEarlierPreviews } from './externalFiles.ts';

async function startSignedIn(t: TestContext) {
  const running = startLocalWorkspace(t);
  await running.signIn('1');
  return running;
}

test('an HTML preview is saved as a private file with a safe name, and opened by the system', async (t) => {
  const { ask, asked, temp } = await startSignedIn(t);
  // The last name shows the byte limit: each 案 takes 3 bytes in UTF-8, so 63 of them (189 bytes)
  // fit into 190 and a 64th doesn't. `..` has no HTML extension, so `.html` is added to it.
  const names: [unknown, string][] = [
    ['../a b?.HTM', 'a_b_.HTM'],
    ['report', 'report.html'],
    [undefined, 'preview.html'],
    ['..', '...html'],
    ['案'.repeat(90), `${'案'.repeat(63)}.html`],
  ];
  for (const [name, expected] of names) {
    await ask('openHtmlExternally', { html: '<p>判决', name });
    const target = String(asked.at(-1)?.[1]);
    assert.equal(path.dirname(target), temp);
    assert.match(path.basename(target), /^hollarvine-preview-[0-9a-f-]{36}-/);
    assert.equal(path.basename(target).slice('hollarvine-preview--'.length + 36), expected);
    assert.equal(readFileSync(target, 'utf8'), '<p>判决');
    assert.equal(statSync(target).mode & 0o777, 0o600);
  }
  for (const html of [' ', 5]) {
    await assert.rejects(ask('openHtmlExternally', { html }), { message: 'HTML_CONTENT_REQUIRED' });
  }
});

test('the previews of earlier runs are removed, and no other files', async (t) => {
  const { temp } = startLocalWorkspace(t);
  const preview = (id: number) => `hollarvine-preview-00000000-0000-4000-8000-00000000000${id}-a.html`;
  const inTemp = (name: string) => path.join(temp, name);
  const others = ['other.html', 'hollarvine-preview-notes.html'];
  for (const name of [preview(1), ...others]) writeFileSync(inTemp(name), '');
  // The link and the folder below have names that match the preview pattern, so only the check for
  // a regular file keeps them.
  symlinkSync(inTemp('other.html'), inTemp(preview(2)));
  mkdirSync(inTemp(preview(3)));
  const { mtimeMs } = statSync(inTemp(preview(1)));

  // The file's own time is used as the start time: only strictly older files may go, so all five
  // entries stay.
  await removeEarlierPreviews(temp, mtimeMs);
  assert.equal(readdirSync(temp).length, 5, 'previews of this run stay');
  await removeEarlierPreviews(temp, mtimeMs + 1000);
  assert.deepEqual(readdirSync(temp).sort(), [preview(2), preview(3), ...others].sort());
  await removeEarlierPreviews(inTemp('gone'), mtimeMs);
});

test('a file outside the workspaces can be read if its type is supported and it is not too large', async (t) => {
  const { ask, folder } = await startSignedIn(t);
  const inFolder = (name: string) => path.join(folder, name);
  writeFileSync(inFolder('判决.PDF'), '%PDF');
  assert.deepEqual(await ask('readExternalFile', { path: ` ${inFolder('判决.PDF')} ` }), {
    bytes: Buffer.from('%PDF'),
    mime_type: 'application/pdf',
    size: 4,
  });

  writeFileSync(inFolder('large.pdf'), '');
  // Extends the empty file to one byte over the limit without writing 100 MB.
  truncateSync(inFolder('large.pdf'), 100 * 1024 * 1024 + 1);
  mkdirSync(inFolder('folder.pdf'));
  // `id_rsa` is never created: the extension is checked before the disk is touched, otherwise the
  // error would be ENOENT.
  const refused: [unknown, string | RegExp][] = [
    [' ', 'FILE_PATH_REQUIRED'],
    [inFolder('id_rsa'), 'FORMAT_UNSUPPORTED'],
    [inFolder('folder.pdf'), 'FILE_NOT_FOUND'],
    [inFolder('large.pdf'), 'FILE_TOO_LARGE'],
    [inFolder('gone.pdf'), /^ENOENT/],
  ];
  for (const [givenPath, message] of refused) {
    await assert.rejects(ask('readExternalFile', { path: givenPath }), { message });
  }
});
