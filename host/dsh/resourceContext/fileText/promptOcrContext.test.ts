/*
 * Tests the two ways of reading scanned pages: the page recogniser that `createPromptOcrContext`
 * builds around an image reader, and the cloud fallback. The image reader and the HTTP function
 * are fakes that record or count what they are given, so the tests can check what was sent as well
 * as what came back. In the cloud tests, time moves only when the test clock is advanced. The
 * order of the calls matters there, because failures and late texts carry over from one call to
 * the next.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BackendHttp } from '../../../common/backendClient.ts';
import { pause } from '../../../common/clock.ts';
import { createTestClock } from '../../../common/testClock.ts';
import { createCloudOcrFallback } from './cloudOcr.ts';
import type { ImageOcrReader, ImageToRead } from './documentExtraction.ts';
import { createPromptOcrContext } from './promptOcrContext.ts';

test('a scanned page is passed to the image reader as a separate file', async () => {
  const images: ImageToRead[] = [];
  // Only the first two amounts may change. The others have no groups of three digits, no two final
  // digits, the narrow yuan sign, or a last group of four digits.
  const amounts = '￥1.234.567.89、￥ 12.345.00、￥1234.56、￥1.234.567、¥1.234.56、￥1.234.5678';
  // The answers are used up in this order, one for each call of `recognize`.
  const answers: Awaited<ReturnType<ImageOcrReader>>[] = [
    { ok: true, text: amounts, parser: '', blockCount: 1, tableCount: 0 },
    { ok: false, kind: 'too-large' },
    { ok: false, kind: 'unavailable' },
  ];
  const { createPageRecognizer, cloudOcrFallback } = createPromptOcrContext({
    cacheFilePath: null,
    async readImage(image) {
      images.push(image);
      return answers.shift()!;
    },
    logger: { info() {} },
  });
  assert.equal(cloudOcrFallback, undefined);
  const file = { workspaceId: 'lws_1', fileId: 'lf_1' };
  const recognize = (name: string) =>
    createPageRecognizer({
      ...file,
      entry: {
        ...file,
        name,
        extension: 'pdf',
        contentHash: '',
        sizeBytes: 9,
        mediaType: '',
        canReadText: false,
      },
    })({ pngBytes: Buffer.from('png'), pageNumber: 3 });
  assert.deepEqual(await recognize('合同.终稿.pdf'), {
    ok: true,
    text: '￥1,234,567.89、￥ 12,345.00、￥1234.56、￥1.234.567、¥1.234.56、￥1.234.5678',
  });
  // The reader's 'too-large' becomes 'failed'. Only 'unavailable' is passed on as it is.
  assert.deepEqual(await recognize('.pdf'), { ok: false, kind: 'failed' });
  assert.deepEqual(await recognize('合同.pdf'), { ok: false, kind: 'unavailable' });
  const [{ entry, requestId }, { entry: unnamedPage }] = images as [ImageToRead, ImageToRead];
  // Only the last extension is removed from the name. The size is that of the three picture bytes,
  // not the 9 of the PDF.
  assert.deepEqual(
    [entry.name, entry.fileId, entry.sizeBytes, requestId],
    ['合同.终稿（第 3 页）.png', 'lf_1-ocr-p3', 3, 'pdf-ocr-lf_1-p3'],
  );
  // Removing the extension from ".pdf" would leave nothing, so the whole name is kept.
  assert.equal(unnamedPage.name, '.pdf（第 3 页）.png');
});

test('the cloud reads a file with the user’s token, and gets no requests for a while after three failures', async () => {
  const clock = createTestClock();
  let answer: () => Promise<{ status: number; text(): Promise<string> }>;
  const answerWithText = (text: unknown, status = 200) => {
    const reply = { status, text: async () => JSON.stringify({ data: { extracted_text: text } }) };
    return async () => reply;
  };
  const requests: Parameters<BackendHttp>[] = [];
  let token: string | null = 'token';
  const read = createCloudOcrFallback({
    baseUrl: 'https://cloud.test/',
    voktTokenProvider: () => token,
    clock,
    // Requests are recorded before they are answered, so those that never get an answer count too.
    http: async (...request) => {
      requests.push(request);
      return answer();
    },
  });
  const ask = async (next: typeof answer) => {
    answer = next;
    return read({ bytes: Buffer.from('%PDF'), filename: '合同.pdf' });
  };

  assert.equal(await ask(answerWithText(' 合同全文\n', 201)), '合同全文');
  const [url, { headers, body }] = requests[0];
  assert.equal(url, 'https://cloud.test/morvelin/api/bank/agents/element-documents/materials/extract');
  assert.equal(headers['vokt-auth'], 'bearer token');
  const file = (body as FormData).get('file') as File;
  assert.deepEqual([file.name, file.type, await file.text()], ['合同.pdf', 'application/pdf', '%PDF']);

  // After two failures and a success, requests go on. Three failures in a row start the pause.
  const failingAnswers = [answerWithText('字', 202), answerWithText(null)];
  // A status of 202 is a failure even with a text, and so is a status of 200 without one.
  for (const failure of failingAnswers) assert.equal(await ask(failure), null);
  assert.equal(await ask(answerWithText(' ')), '', 'a file with only photos has an empty text');
  for (const failure of failingAnswers) assert.equal(await ask(failure), null);
  // Without a token nothing is sent, and this doesn't count as a failure. Otherwise it would be
  // the third in a row, and the stalled request below would never be sent.
  token = null;
  assert.equal(await ask(answerWithText('字')), null);
  token = 'token';
  // Two requests for the same file at the same time are sent to the cloud only once.
  const stalledRequests = [1, 2].map(() => ask(() => new Promise(() => {})));
  await clock.advance(30_000);
  assert.deepEqual(await Promise.all(stalledRequests), [null, null]);
  // One success, two failures, the blank text, two more failures and one shared stalled request
  // make seven.
  assert.equal(requests.length, 7);
  // The pause lasts 300,000 ms from the third failure, so one millisecond before its end even a
  // good answer isn't fetched.
  await clock.advance(299_999);
  assert.equal(await ask(answerWithText('字')), null);
  await clock.advance(1);
  assert.equal(await ask(answerWithText('字')), '字');
});

test('a text that arrives too late is returned to the next request, even during a pause after failures', async () => {
  const clock = createTestClock();
  const answerCallbacks: ((text: string) => void)[] = [];
  const read = createCloudOcrFallback({
    baseUrl: 'https://cloud.test',
    voktTokenProvider: () => 'token',
    clock,
    http: async () => {
      const text = await new Promise<string>((resolve) => answerCallbacks.push(resolve));
      return { status: 200, text: async () => JSON.stringify({ data: { extracted_text: text } }) };
    },
  });
  // The bytes come from the name, so equal names stand for the same file.
  const ask = (filename: string) => read({ bytes: Buffer.from(filename), filename });
  const askUntilTimeout = async (...names: string[]) => {
    const pendingTexts = names.map(ask);
    await clock.advance(30_000);
    assert.deepEqual(await Promise.all(pendingTexts), Array(names.length).fill(null));
  };

  // A late reading counts as one failure, even if several callers wait for it. So the third file is still sent.
  await askUntilTimeout('一.pdf', '一.pdf', '一.pdf');
  // The second file is sent, but the first only joins its running request. That makes two failures
  // so far, and the third file's timeout starts the pause.
  await askUntilTimeout('二.pdf', '一.pdf');
  await askUntilTimeout('三.pdf');
  assert.equal(answerCallbacks.length, 3);
  answerCallbacks[0]('第一份');
  // Advancing by zero lets the pending callbacks run, so the late text has arrived before the next
  // request.
  await clock.advance(0);
  // The first text is returned despite the pause. The second file is still being read, and the
  // fourth isn't sent, so both give null.
  assert.deepEqual(await Promise.all(['一.pdf', '二.pdf', '四.pdf'].map(ask)), ['第一份', null, null]);
  assert.equal(answerCallbacks.length, 3);

  // After five minutes a reading is given up, and the file is sent again.
  await clock.advance(300_000);
  await askUntilTimeout('二.pdf');
  assert.equal(answerCallbacks.length, 4);
});

test('texts that arrive after their timeout are kept for a repeated request, but only the newest ones', async () => {
  const clock = createTestClock();
  let requests = 0;
  // Each answer takes 40 seconds, longer than the timeout of 30. The infinite threshold keeps
  // these 60 timeouts from starting a pause.
  const read = createCloudOcrFallback({
    baseUrl: 'https://cloud.test',
    voktTokenProvider: () => 'token',
    failureThreshold: Number.POSITIVE_INFINITY,
    clock,
    http: async () => {
      requests += 1;
      await pause(40_000, clock);
      return { status: 200, text: async () => JSON.stringify({ data: { extracted_text: '字' } }) };
    },
  });
  const ask = (page: number) => read({ bytes: Buffer.from([page]), filename: '' });
  for (let page = 0; page < 60; page += 1) {
    const lateText = ask(page);
    await clock.advance(40_000);
    assert.equal(await lateText, null);
  }
  // The text of page 59 comes from memory, as the count stays at 60. It is read after the await,
  // so a new request would show.
  assert.deepEqual([await ask(59), requests], ['字', 60]);
  // The text of page 0 has been dropped for newer ones, so it is requested again. Nothing waits
  // for the answer, because the clock no longer advances.
  void ask(0);
  assert.equal(requests, 61);
});
