/*
 * Checks searches against a real index: files are added to a test workspace, a scan indexes them,
 * and queries must return exact names, scores and order. The second test renames a file through
 * the store and searches again without another scan.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestWorkspace } from '../testStore.ts';

test('a search finds whole words in names, extensions and the beginnings of texts', async (t) => {
  const { store, scope, addFile } = openTestWorkspace(t);
  addFile('劳动合同.DOCX');
  addFile('说明.txt', `标的  docx\r\n文件 ${'字'.repeat(100)} ${'很长 '.repeat(300)}末尾`);
  addFile('违约 合同.txt', '');
  store.scanWorkspace(scope);
  await store.importSessionAttachment({
    ...scope,
    sessionId: 'dshs_12345678',
    fileName: '违约.txt',
    bytes: Buffer.from('违约'),
  });
  const find = (query: string, limit?: number) =>
    store.findFiles({ ...scope, query, limit }).map(({ name, score }) => [name, score]);
  // 合同 and 劳动合同 are different whole words, so each finds one file. Both files score 12 in the
  // combined queries, so the order of the words in the query decides. The attachment 违约.txt never
  // appears.
  const cases: [string, [string, number][]][] = [
    [
      'DOCX docx',
      [
        ['劳动合同.DOCX', 16],
        ['说明.txt', 2],
      ],
    ],
    ['合同', [['违约 合同.txt', 12]]],
    [
      '合同 劳动合同',
      [
        ['违约 合同.txt', 12],
        ['劳动合同.DOCX', 12],
      ],
    ],
    [
      '劳动合同 合同',
      [
        ['劳动合同.DOCX', 12],
        ['违约 合同.txt', 12],
      ],
    ],
    ['违约', [['违约 合同.txt', 12]]],
    ['末尾', []],
    ['合', []],
    ['。，', []],
  ];
  for (const [query, hits] of cases) assert.deepEqual(find(query), hits, query);
  assert.deepEqual(find('docx', 1), [['劳动合同.DOCX', 16]]);

  // With its whitespace collapsed, the text has 1012 characters before 末尾. The summary ends at
  // 800, and the search above doesn't find that word either.
  const { summary, summary_provider } = store.summarizeDocument({ ...scope, relativePath: '说明.txt' });
  assert.equal(summary.length, 800);
  assert.match(summary, /^标的 docx 文件 字+ 很长 很长 /);
  assert.equal(summary_provider, 'rule');
  assert.throws(() => store.summarizeDocument({ ...scope, relativePath: '没有.txt' }), {
    message: 'FILE_NOT_INDEXED',
  });
});

test('a renamed file is found by its new name only', async (t) => {
  const { store, scope, addFile } = openTestWorkspace(t);
  addFile('起诉状.pdf');
  store.scanWorkspace(scope);
  const fileId = store.listFiles(scope)[0].id;
  await store.renameDocument({ ...scope, fileId, name: '答辩状.pdf' });
  assert.deepEqual(store.findFiles({ ...scope, query: '起诉状' }), []);
  assert.equal(store.findFiles({ ...scope, query: '答辩状' })[0]?.id, fileId);
});
