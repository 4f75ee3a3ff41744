/*
 * Checks the cache of recognised texts through its file: what is saved, what is dropped and what
 * is read back. Each test has its own temporary folder. A second cache created with the same path
 * stands for a restart, because it can know only what the first one has written. Other tests write
 * the file themselves, to see how older or damaged contents are read.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { documentFiles } from '../../../common/smallDocument.ts';
import { temporaryFolder } from '../../../common/testFolder.ts';
import { createPdfOcrCache } from './pdfOcrCache.ts';

const createOutcome = (text: string) => ({ text, stoppedEarly: false, pagesProcessed: 1, pageCount: 1 });

test('the 100 most recently used texts are still cached after a restart', (t) => {
  const filePath = path.join(temporaryFolder(t), 'cache.json');
  // The clock stands still, so all texts have the same time of use. The order of use must
  // therefore survive a restart without the help of different times.
  const openCache = () => createPdfOcrCache({ ...documentFiles, filePath, nowMs: () => 5 });
  let cache = openCache();
  assert.equal(cache.get('0'), null);
  cache.put('0', createOutcome(''));
  cache.put('0', createOutcome('长'.repeat(1_228_801)));
  // Neither an empty text nor one of 1,228,801 characters (3,686,403 bytes in UTF-8) is saved, so
  // there is no file yet.
  assert.ok(!existsSync(filePath));

  for (let key = 0; key < 100; key += 1) cache.put(`${key}`, createOutcome(`第${key}份`));
  cache = openCache();
  // Text 0 is used again, so text 1 is now the oldest. Text 100 replaces it.
  assert.deepEqual(cache.get('0'), createOutcome('第0份'));
  cache.put('100', createOutcome('第100份'));
  cache = openCache();
  assert.deepEqual(
    ['0', '1', '2', '100'].map((key) => cache.get(key)?.text),
    ['第0份', undefined, '第2份', '第100份'],
  );
  // The mask removes the bits for the type of file. Only the owner may read or write the
  // recognised texts.
  assert.equal(statSync(filePath).mode & 0o777, 0o600);

  // The open cache still has its 100 texts in memory, so the next put writes the whole file again.
  // Text 1 takes the place of another text, and the number stays 100.
  rmSync(filePath);
  cache.put('1', createOutcome('又一份'));
  assert.equal(JSON.parse(readFileSync(filePath, 'utf8')).entries.length, 100);
});

test('discarding the cache deletes its texts, and it saves no text that is recognised later', (t) => {
  const filePath = path.join(temporaryFolder(t), 'cache.json');
  const cache = createPdfOcrCache({ ...documentFiles, filePath });
  cache.put('will', { ...createOutcome('遗嘱'), preface: '缺页' });
  assert.equal(createPdfOcrCache({ ...documentFiles, filePath }).get('will')?.preface, '缺页');
  cache.discard();
  // This is like a recognition that ends after the cache was discarded: its text must not bring
  // the file back.
  cache.put('will', createOutcome('遗嘱'));
  assert.equal(cache.get('will'), null);
  assert.ok(!existsSync(filePath));
});

test('a text that an earlier version has cached is found by its old key and by its content hash', (t) => {
  const filePath = path.join(temporaryFolder(t), 'cache.json');
  const content = 'c'.repeat(64);
  // The old keys have a file's ID before the content hash. Today's keys are the hash alone, with
  // ":cloud" added for the cloud's text, so both kinds of text must be found in both ways.
  const rows = ['', ':cloud'].map((kind) => ({
    key: `lf_${'f'.repeat(32)}:${content}${kind}`,
    ...createOutcome(`全文${kind}`),
    usedAt: 1,
  }));
  writeFileSync(filePath, JSON.stringify({ version: 1, entries: rows }));
  const cache = createPdfOcrCache({ ...documentFiles, filePath });
  const keys = [content, `${content}:cloud`, ...rows.map(({ key }) => key)];
  assert.deepEqual(
    keys.map((key) => cache.get(key)?.text),
    ['全文', '全文:cloud', '全文', '全文:cloud'],
  );
});

test('invalid entries and damaged cache files are ignored', (t) => {
  const filePath = path.join(temporaryFolder(t), 'cache.json');
  const row = { key: 'good', ...createOutcome('好'), usedAt: 1 };
  // Each of the first three rows has one invalid field; JSON.stringify leaves out the undefined
  // one. They must not take the valid row along.
  const rows = [
    { ...row, key: 'half', pagesProcessed: 1.5 },
    { ...row, key: 'early', usedAt: -1 },
    { ...row, key: 'open', stoppedEarly: undefined },
    row,
  ];
  for (const [text, expectedText] of [
    [JSON.stringify({ version: 2, entries: rows }), '好'],
    ['[]', undefined],
    ['{"entries":{}}', undefined],
    ['{"entr', undefined],
  ] as const) {
    writeFileSync(filePath, text);
    const cache = createPdfOcrCache({ ...documentFiles, filePath });
    assert.equal(cache.get('good')?.text, expectedText);
    for (const key of ['half', 'early', 'open']) assert.equal(cache.get(key), null);
    cache.put('new', createOutcome('新'));
    // Even after a damaged file, the cache can save again, and it writes the text used last at the
    // end.
    assert.equal(JSON.parse(readFileSync(filePath, 'utf8')).entries.at(-1).key, 'new');
  }
});
