/*
 * Checks how PDF pages without text are drawn and recognised, and what the reader of the result is
 * told about pages that are missing. Recognition is replaced by small functions, so each test
 * decides what a page yields, when it fails and how long it takes. Three tests send PDF bytes
 * through `extract`; the two about the order of drawing and the loss of the drawing process call
 * `runPdfOcrFallback` directly with their own `drawPage`. Whether a result may be cached is seen
 * from what reaches `put`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurnOfLoop } from 'node:timers/promises';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { pdf } from '../../../common/testDocuments.ts';
import type { ExtractedText, PageRecognizer, PdfOcrFallbackOptions } from './documentExtraction.ts';
import { runPdfOcrFallback } from './scannedPages.ts';
import { createTestExtraction } from './testExtraction.ts';

/**
 * The text names its page, so the results show which pages were recognised and in which order.
 */
const recognizeText: PageRecognizer = async ({ pageNumber }) => ({ ok: true, text: `第${pageNumber}页` });
const TIME_LIMIT = 120_000;
const unavailable = { ok: false, kind: 'unavailable' } as const;

test('a notice says which scanned pages were recognised, and a result isn’t cached if another try could improve it', async (t) => {
  t.mock.method(console, 'info', () => {});
  const warnings = t.mock.method(console, 'warn', () => {});
  // Only `setTimeout` and `Date` are replaced, so time passes only where a case calls `tick`.
  // `setImmediate` stays real, which lets `nextTurnOfLoop` work while the clock stands still.
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const { extract } = createTestExtraction(t);
  // An empty string in `pages` is a page without text, which has to be recognised. Fields that a
  // case leaves out stand for the normal result: everything read, no notice for the model, and the
  // result cached.
  const cases: {
    readonly pages: readonly string[];
    readonly recognizePage?: PageRecognizer;
    readonly options?: Partial<PdfOcrFallbackOptions>;
    /** The first line of the text, or the reason if reading fails. */
    readonly notice: string;
    /** The notice that asks the model to tell the user about unread pages contains this text. */
    readonly unread?: string;
    readonly stoppedEarly?: boolean;
    readonly pagesProcessed?: number;
    readonly isKept?: boolean;
  }[] = [
    { pages: ['', ''], notice: '【扫描件本地识别（OCR）】' },
    {
      pages: ['', '', ''],
      options: { maxOcrPages: 2 },
      notice: '【扫描件本地识别：以下为前 2 页内容（共 3 页）】',
      unread: '第 3 页没有读取。回答时请告诉用户缺了这些页，并建议他把文件拆成每份不超过 2 页再附上',
      ...{ stoppedEarly: true, pagesProcessed: 2 },
    },
    {
      pages: ['', '', ''],
      // Recognition becomes unavailable at the second page.
      recognizePage: async (page) => (page.pageNumber === 1 ? recognizeText(page) : unavailable),
      notice: '【扫描件本地识别（OCR）；第 2-3 页没有识别出文字】',
      unread: '第 2-3 页没有读取。回答时请告诉用户缺了这些页，并建议他稍后再试',
      ...{ stoppedEarly: true, isKept: false },
    },
    {
      pages: ['', '', ''],
      // Two kinds of delay in one case: a single jump of an hour, 30 times the limit, must not end
      // the recognition, but the same clock moving on in small steps must.
      recognizePage: async (page) => {
        // The computer sleeps for an hour, which doesn't count.
        if (page.pageNumber === 1) t.mock.timers.tick(3_600_000);
        if (page.pageNumber < 3) return recognizeText(page);
        // Waits for a turn of the loop, so that the time runs out only after this function has
        // returned its promise. Twelve steps of 10,000 ms make up the limit of 120,000.
        void nextTurnOfLoop().then(() => {
          for (let ms = 0; ms < TIME_LIMIT; ms += 10_000) t.mock.timers.tick(10_000);
        });
        // Never settles, so only the time limit can end this page.
        return new Promise(() => {});
      },
      notice: '【扫描件本地识别：识别超时，以下为已识别的前 2 页内容（共 3 页）】',
      unread: '第 3 页没有读取',
      ...{ stoppedEarly: true, pagesProcessed: 2, isKept: false },
    },
    {
      pages: ['一', '', '三', '', ''],
      // One broken page is skipped and the next is still recognised. Trying again wouldn't help,
      // so this result is cached, unlike those after a timeout or when recognition is unavailable.
      recognizePage: async (page) => {
        if (page.pageNumber === 4) throw new Error('broken picture');
        return recognizeText(page);
      },
      notice: '【扫描件本地识别（OCR）：第 2、5 页为扫描页，已本地识别；第 4 页没有识别出文字】',
    },
    {
      pages: ['一', '', ''],
      options: { maxOcrPages: 1 },
      notice: '【扫描件本地识别（OCR）：第 2 页为扫描页，已本地识别（仅识别前 1 个扫描页）】',
      unread: '第 3 页没有读取',
      stoppedEarly: true,
    },
    {
      pages: ['一', '', ''],
      // Recognition succeeds but finds only a space, which counts as no text. This is a final
      // result and is cached.
      recognizePage: async () => ({ ok: true, text: ' ' }),
      notice: '【扫描件本地识别：第 2-3 页为扫描页，未能识别出文字】',
      stoppedEarly: true,
    },
    {
      pages: [''],
      recognizePage: async () => ({ ok: false, kind: 'failed' }),
      notice: 'ocr-failed',
      isKept: false,
    },
    { pages: [''], recognizePage: async () => unavailable, notice: 'no-text', isKept: false },
  ];
  // What remains in `expected` are the counts that differ from the normal ones; they are spread
  // over the defaults further down.
  for (const {
    pages,
    recognizePage = recognizeText,
    options,
    notice,
    unread,
    isKept = true,
    ...expected
  } of cases) {
    // Each case needs its own map, because they all use the same cache key.
    const storedOutcomes = new Map<string, ExtractedText>();
    const cache = {
      get: (key: string) => storedOutcomes.get(key) ?? null,
      put: storedOutcomes.set.bind(storedOutcomes),
    };
    const pdfOcrFallback = {
      recognizePage,
      maxOcrPages: 20,
      timeoutMs: TIME_LIMIT,
      cache,
      cacheKey: 'f',
      ...options,
    };
    const outcome = await extract('pdf', pdf(pages), { pdfOcrFallback });
    assert.equal(storedOutcomes.size, Number(isKept), notice);
    if (!outcome.ok) {
      assert.equal(outcome.reason, notice);
      continue;
    }
    const { text, preface, ...counts } = outcome;
    assert.equal(text.split('\n')[0], notice);
    // Without `unread`, there must be no preface at all, so an unneeded warning to the model fails
    // the test too.
    assert.ok(unread ? preface?.includes(unread) : preface === undefined, preface);
    const pageCount = pages.length;
    assert.deepEqual(counts, {
      ok: true,
      stoppedEarly: false,
      pagesProcessed: pageCount,
      pageCount,
      ...expected,
    });
    if (!isKept) continue;
    // Reads the file again with a recogniser that fails the test when called: the same outcome can
    // then only come from the cache.
    const optionsWithoutReader = { ...pdfOcrFallback, recognizePage: () => assert.fail('read again') };
    assert.deepEqual(await extract('pdf', pdf(pages), { pdfOcrFallback: optionsWithoutReader }), outcome);
  }
  // Covers all cases together: only the page whose recogniser threw is logged, and only once,
  // since the second reading comes from the cache.
  assert.deepEqual(
    warnings.mock.calls.map(({ arguments: [line] }) => line),
    ['[pdf-ocr] page 4 skipped by render/recognize error: broken picture'],
  );
});

test('a scanned form is recognised, and the contents of its fields appear only once', async (t) => {
  t.mock.method(console, 'info', () => {});
  const { extract } = createTestExtraction(t);
  // Only the field "court" has a picture in the file, so only this field is visible on the drawn page.
  const filledForm = pdf([''], ['/FT/Tx/T(name)/V(Zhang)', '/FT/Ch/T(court)/V(Beijing)/AP<</N 6 0 R>>']);
  // Passes no cache, so the second call can't get the result of the first.
  const readFormWith = async (recognizePage: PageRecognizer) => {
    const options = { recognizePage, maxOcrPages: 1, timeoutMs: TIME_LIMIT };
    const read = await extract('pdf', filledForm, { pdfOcrFallback: options });
    return read.ok && read.text;
  };
  // The recognised text doesn't contain "Beijing", so its absence shows that a field with a
  // picture is left to recognition. If recognition fails, as below, the field must come from the
  // form data, or its content would be lost.
  assert.equal(await readFormWith(recognizeText), '【扫描件本地识别（OCR）】\n第1页\nname：Zhang');
  const textAfterFailure = await readFormWith(async () => ({ ok: false, kind: 'failed' }));
  assert.equal(
    textAfterFailure,
    '【扫描件本地识别（OCR）；第 1 页没有识别出文字】\nname：Zhang\ncourt：Beijing',
  );
});

test('while a page is being recognised, only the next page is drawn', async (t) => {
  t.mock.method(console, 'info', () => {});
  const warnings = t.mock.method(console, 'warn', () => {});
  const log: string[] = [];
  // Page 2 fails while page 1 is still being recognised. The error has to be held back until it is
  // that page's turn: the log shows no warning after page 1 and one after page 3.
  const drawPage = async (pageNumber: number) => {
    log.push(`draws ${pageNumber}`);
    if (pageNumber === 2) throw new Error('broken picture');
    return new Uint8Array(1);
  };
  const recognizePage: PageRecognizer = async (page) => {
    // Gives the drawing of the next page time to start, so that it appears in the log before this
    // page is finished.
    await nextTurnOfLoop();
    log.push(`has read ${page.pageNumber}, ${warnings.mock.callCount()} warnings`);
    return recognizeText(page);
  };
  const entries = [1, 2, 3, 4, 5].map((pageNumber) => ({ pageNumber, text: null }));
  const plan = { entries, pageCount: 5, textLayerStoppedEarly: false };
  // The limit of 4 pages leaves out page 5, which must not even be drawn in advance.
  await runPdfOcrFallback(drawPage, { recognizePage, maxOcrPages: 4, timeoutMs: TIME_LIMIT }, 1000, plan);
  assert.deepEqual(log, [
    ...['draws 1', 'draws 2', 'has read 1, 0 warnings'],
    ...['draws 3', 'draws 4', 'has read 3, 1 warnings', 'has read 4, 1 warnings'],
  ]);
});

test('if drawing a page ends the reader process, the incomplete result is not cached', async (t) => {
  t.mock.method(console, 'info', () => {});
  // From page 2 on there is no picture, as when the process that draws has ended. The pages count
  // as unread, and `put` fails the test if the result is cached.
  const drawPage = async (pageNumber: number) => (pageNumber === 1 ? new Uint8Array(1) : null);
  const cache = { get: () => null, put: () => assert.fail('kept') };
  const options = {
    recognizePage: recognizeText,
    maxOcrPages: 20,
    timeoutMs: TIME_LIMIT,
    cache,
    cacheKey: 'f',
  };
  const entries = [1, 2, 3].map((pageNumber) => ({ pageNumber, text: null }));
  const plan = { entries, pageCount: 3, textLayerStoppedEarly: false };
  assert.deepEqual(await runPdfOcrFallback(drawPage, options, 1000, plan), {
    ok: true,
    preface: '【扫描件本地识别不完整：第 2-3 页没有读取。回答时请告诉用户缺了这些页，并建议他稍后再试】\n',
    text: '【扫描件本地识别（OCR）；第 2-3 页没有识别出文字】\n第1页',
    ...{ stoppedEarly: true, pagesProcessed: 3, pageCount: 3 },
  });
});

test('a scan in the fax format that copiers use is drawn, not left white', async (t) => {
  t.mock.method(console, 'info', () => {});
  const { extract } = createTestExtraction(t);
  const scan = 'ffff350357ffffffffffffffffffffffe3fffe002002>';
  // The filters apply in order: first the hexadecimal digits are decoded, then the fax data.
  // `null` in `DecodeParms` belongs to the first filter, which has no parameters. The image is
  // scaled to 64 by 64, so it fills the page.
  const bytes = Buffer.from(`%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Count 1/Kids[3 0 R]>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 64 64]/Resources<</XObject<</I 4 0 R>>>>/Contents 5 0 R>>endobj
4 0 obj<</Type/XObject/Subtype/Image/Width 64/Height 64/BitsPerComponent 1/ColorSpace/DeviceGray/Length ${scan.length}
/Filter[/ASCIIHexDecode/CCITTFaxDecode]/DecodeParms[null<</K -1/Columns 64/Rows 64>>]>>stream
${scan}
endstream endobj
5 0 obj<</Length 23>>stream
64 0 0 64 0 0 cm /I Do
endstream endobj
trailer<</Root 1 0 R>>`);
  // Is set inside the recogniser, the only place where the test gets to see the drawn page. It
  // stays 0 if the recogniser is never called, so that fails the test as well.
  let darkPixels = 0;
  const recognizePage: PageRecognizer = async ({ pngBytes }) => {
    const image = await loadImage(pngBytes);
    const context = createCanvas(image.width, image.height).getContext('2d');
    context.drawImage(image, 0, 0);
    const { data } = context.getImageData(0, 0, image.width, image.height);
    // The data has four bytes for each pixel. Only the first, red, is counted, which is enough to
    // tell black from white: a white pixel has 255 there.
    darkPixels = data.filter((value, index) => index % 4 === 0 && value < 128).length;
    return { ok: true, text: '字' };
  };
  await extract('pdf', bytes, { pdfOcrFallback: { recognizePage, maxOcrPages: 1, timeoutMs: 60_000 } });
  assert.ok(darkPixels > 100, `${darkPixels} dark pixels`);
});
