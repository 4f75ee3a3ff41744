/*
 * Checks which pages count as scans, first with plain strings and then through the extraction of a
 * whole PDF. The first two tests call `findStampedScans` directly, so their results depend only on
 * the page texts and on the callback that answers for the pictures. The last test compares the
 * final text, which shows whether recognition has replaced the stamps.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pdf } from '../../../common/testDocuments.ts';
import { findStampedScans } from './pdfStamps.ts';
import { createTestExtraction } from './testExtraction.ts';

/**
 * Digits and spaces are ignored when lines are compared, so all pages built here share one stamp.
 */
const numberPages = (line: string, count: number) =>
  Array.from({ length: count }, (_, index) => `${line} ${index + 1}`);
const CLAUSE = '第一条 甲方应于签约后三十日内支付价款。\n第二条 乙方应于收款后交付货物。';

test('a page with a large picture is a scan if its only text is a stamp', async () => {
  // In 'page numbers', the page "2" has no line left without its digits, but still counts as a
  // stamp. The receipts have five lines, one above the limit. The figures are one repeated line,
  // but 20 × 20 = 400 characters exceed 300.
  const cases: readonly (readonly [title: string, pages: readonly string[], scans: readonly number[]])[] = [
    ['a stamp on each page', numberPages('Downloaded by Zhang San\nConfidential, page', 3), [1, 2, 3]],
    ['page numbers', ['- 1 -', '2', ''], [1, 2]],
    ['a typed cover page', [CLAUSE, ...numberPages('由扫描软件扫描', 2)], [2, 3]],
    ['one scan in a stamped contract', [`${CLAUSE}\n第 1 页`, `${CLAUSE}付款。\n第 2 页`, '第 3 页'], [3]],
    ['one page with a short text', ['张三\n2024年3月下载'], [1]],
    ['slides with a background', ['概况\n远山公司的业务', '风险\n大海公司的诉讼'], []],
    ['receipts with a background', numberPages('回单\n付款人：甲\n收款人：乙\n用途：货款\n金额：', 3), []],
    ['rows of figures', Array(3).fill('2024-03-01 1,200.00\n'.repeat(20)), []],
  ];
  for (const [title, pages, scans] of cases)
    assert.deepEqual([...(await findStampedScans(pages, async () => true))], scans, title);
  // A picture on one of the pages is enough, because the back of a sheet may be empty.
  const stamps = numberPages('第几页', 3);
  assert.equal((await findStampedScans(stamps, async (pageNumber) => pageNumber === 2)).size, 3);
  assert.equal((await findStampedScans(stamps, async () => false)).size, 0);
});

test('a long file without pictures isn’t searched for pictures page by page', async () => {
  let checkedPages = 0;
  await findStampedScans(numberPages('第几页', 300), async () => {
    checkedPages += 1;
    return false;
  });
  // All 300 pages share one stamp, so the search ends after its first ten pages.
  assert.ok(checkedPages <= 10);
});

test('a stamped page is recognised if its picture is large, but not if the picture is a letterhead', async (t) => {
  t.mock.method(console, 'info', () => {});
  const { extract } = createTestExtraction(t);
  const pdfOcrFallback = {
    recognizePage: async () => ({ ok: true, text: '合同正文' }) as const,
    maxOcrPages: 20,
    timeoutMs: 60_000,
  };
  for (const [pictureHeight, text] of [
    [842, '【扫描件本地识别（OCR）】\n合同正文\n合同正文'],
    [100, '第1页\n第2页'],
  ] as const) {
    const result = await extract('pdf', pdf(['第1页', '第2页'], [], pictureHeight), { pdfOcrFallback });
    assert.equal(result.ok && result.text, text);
  }
});
