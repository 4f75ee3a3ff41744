/*
 * Tests the way of a cloud file into the sandbox: planning a text file, reading a download's name,
 * receiving the data and writing the result. The planning and naming tests compare plain inputs
 * with expected outputs. The download test runs a real local server against a simulated clock, so
 * that 30 seconds of silence take no real time. The writing test uses real folders and a real
 * link, because a link's target matters only on a real disk.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, mkdirSync, symlinkSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { test } from 'node:test';
import { createTestClock } from '../../common/testClock.ts';
import { temporaryFolder } from '../../common/testFolder.ts';
import { parseCloudArtifactFilename } from './cloudArtifactChecks.ts';
import { buildCloudArtifactStagePlan, cloudArtifactStageKeys } from './cloudArtifacts.ts';
import { createDownloadHttp } from './downloadHttp.ts';
import { realCloudArtifactStagingIo, writeCloudArtifactStagingAtomic } from './sandboxFiles.ts';

test('a text artifact becomes a Markdown file whose name every system can save', () => {
  // The type's capitals and the spaces around type and text are deliberate: such input must still
  // be accepted.
  const buildPlan = (more: object) =>
    buildCloudArtifactStagePlan({
      artifactId: 'a1',
      artifactType: ' Markdown ',
      answerText: ' 意见 ',
      ...more,
    });
  // Each title matches the expected name at the same index. Without a title, the artifact's id is
  // used; a title with nothing usable gives the fixed name; an existing `.MD` is not extended.
  const titles = ['意见: 2026/1', undefined, '', '[]', '意见.MD'];
  const fileNames = titles.map((title) => {
    const result = buildPlan({ title });
    return result.ok && result.fileName;
  });
  assert.deepEqual(fileNames, [
    '意见 2026 1.md',
    'a1.md',
    'hollarvine-result.md',
    'hollarvine-result.md',
    '意见.MD',
  ]);
  // The last text is 1,747,627 characters of 3 bytes each, 5,242,881 bytes in all: one more than 5
  // MiB. So the limit must count bytes, not characters.
  const refused = [
    { artifactType: 'pdf' },
    { answerText: ' \n' },
    { answerText: '一'.repeat(1_747_627) },
  ].map((more) => {
    const result = buildPlan(more);
    return result.ok || result.code;
  });
  assert.deepEqual(refused, ['unsupported-artifact-type', 'empty-content', 'content-too-large']);
  // The slash disappears and the id is cut to 64 characters: two dots and 62 of the 70 letters. An
  // index that isn't a number becomes 0.
  assert.partialDeepStrictEqual(
    cloudArtifactStageKeys({ taskId: `../${'t'.repeat(70)}`, artifactIndex: Number.NaN }),
    { turnId: `clouddel:..${'t'.repeat(62)}`, presentedFileIndex: 0 },
  );
});

test('a download’s file name is read from the header, and unsafe names are refused', () => {
  // The second name is cut off within a character and the third spells the charset in mixed case,
  // so both fall back to the plain name. The fourth decodes to a path and is refused outright,
  // even though its plain name would do.
  const cases: [string | null, string | null][] = [
    [`attachment; filename="a.pdf"; filename*=UTF-8''%E5%87%BD.pdf`, '函.pdf'],
    [`attachment; filename*=utf-8''%E5%87.pdf; filename="b.pdf"`, 'b.pdf'],
    [`attachment; filename*=Utf-8''c.pdf; filename=d.pdf`, 'd.pdf'],
    [`attachment; filename*=UTF-8''..%2Fe.pdf; filename="f.pdf"`, null],
    ['attachment; filename="C:g.pdf"', null],
    ['attachment; filename=".."', null],
    [`attachment; filename="${'h'.repeat(201)}"`, null],
    ['attachment', null],
    [null, null],
  ];
  for (const [header, name] of cases) assert.equal(parseCloudArtifactFilename(header), name, `${header}`);
});

test('a slow download goes on, but one that gets no data for 30 seconds fails', async (t) => {
  // Hands each response to the test through an event, so that the test decides when data is sent.
  const server = createServer((_, response) => void server.emit('asked', response)).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => {
    // The response is never ended, so its connection has to be cut for the server to close.
    server.closeAllConnections();
    server.close();
  });
  const clock = createTestClock();
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Not awaited yet: the server sends no headers until the first piece is written.
  const download = createDownloadHttp(clock)(url, { method: 'GET', headers: {}, maxBytes: 10 });
  const [response] = await once(server, 'asked');
  // Data comes through a real socket, independently of the test clock. A full 30,000 on the timer
  // shows that the piece has arrived and restarted it.
  const waitForDeadline = async (deadline: number) => {
    while (clock.pending()[0] !== deadline) await clock.advance(0);
  };
  // The two waits add up to 40 seconds, so a limit on the whole download would fail here.
  for (const piece of ['a', 'b']) {
    await clock.advance(20_000);
    response.write(piece);
    await waitForDeadline(30_000);
  }
  await clock.advance(30_000);
  await assert.rejects((await download).bytes());
});

test('nothing is written outside the sandbox, not even through a link', (t) => {
  const folder = temporaryFolder(t);
  const root = path.join(folder, 'sandbox');
  const outside = path.join(folder, 'cases');
  for (const made of [root, outside]) mkdirSync(made);
  symlinkSync(outside, path.join(root, 'link'));
  const write = (file: string) => {
    const written = writeCloudArtifactStagingAtomic(realCloudArtifactStagingIo, root, file, Buffer.from('a'));
    return written.ok ? 'ok' : written.code;
  };
  // The order matters: the repeated `new/a.md` shows that a file can be replaced, and the last
  // entry fails because `new` is a folder by then.
  const files = ['../cases/a.md', 'link/a.md', 'link/new/a.md', '', 'new/a.md', 'new/a.md', 'new'];
  assert.deepEqual(files.map(write), [
    ...['PATH_ESCAPE', 'PATH_ESCAPE', 'PATH_ESCAPE', 'PATH_ESCAPE'],
    ...['ok', 'ok', 'WRITE_FAILED'],
  ]);
  // `link/new/a.md` must be refused before its parent folder is created, or `new` would appear
  // behind the link.
  assert.equal(existsSync(path.join(outside, 'new')), false);
});
