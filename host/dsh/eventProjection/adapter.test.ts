/*
 * Checks how the adapter's functions turn untyped data from the engine into typed records, text or
 * null. Most tests walk through a table of inputs, in which neighbouring rows differ in one detail
 * that decides the result. The inputs are literals and the tests share no state, so their order
 * doesn't matter. The expected nulls matter to callers: the projection code skips a frame or
 * message when it gets null.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinearForRepeats } from '../../common/testSpeed.ts';
import {
  extractAssistantFinalText,
  extractAttemptFailure,
  extractAttemptReasoningText,
  extractAttemptReasoningTimeSpan,
  extractPresentedFiles,
  extractStopReason,
  extractToolCall,
  extractToolResult,
  parseLiveDeltaText,
  parseLiveFrameId,
  parseLiveReasoningText,
  parseWireDurableEvent,
  parseWireSnapshot,
  safeToolCallSummary,
} from './adapter.ts';

test('invalid records are left out of a snapshot, but an invalid snapshot is refused', () => {
  const good = { type: 'turn/start', seq: 3, time: 1.5 };
  // Only the second record survives: 7 is no object, -1 is no valid sequence number, and an empty
  // type is refused.
  const records = [7, { event: good }, { event: { ...good, seq: -1 } }, { event: { ...good, type: '' } }];
  // The time 1.5 becomes null, but the record is kept. The strict comparison also requires the key
  // `data` to exist, with the value undefined.
  assert.deepEqual(parseWireSnapshot({ cursor: 4, hasMore: true, records }), {
    cursor: 4,
    hasMore: true,
    records: [{ type: 'turn/start', seq: 3, time: null, data: undefined }],
  });
  // A missing `hasMore` stays missing instead of becoming false, while missing records become an
  // empty list.
  assert.deepEqual(parseWireSnapshot({ cursor: 0 }), { cursor: 0, records: [] });
  for (const refused of [
    {},
    { cursor: 1.5 },
    { cursor: 1, hasMore: 'true' },
    { cursor: 1, records: {} },
    null,
  ])
    assert.equal(parseWireSnapshot(refused), null);
  assert.equal(parseWireDurableEvent([good]), null);
});

test('the text of a live frame is read as answer or as reasoning', () => {
  // Lists win over `text` and lose their non-strings, so the first row gives "ab", but an empty
  // list falls back to "c". A `delta` field counts only in a chunk without a type.
  const cases: [frame: unknown, answer: string | null, reasoning: string | null][] = [
    [{ type: 'text-chunks', texts: ['a', 1, 'b'], text: 'c' }, 'ab', null],
    [{ type: 'text-chunks', texts: [], text: 'c' }, 'c', null],
    [{ type: 'assistant-stream', text: 'c' }, 'c', null],
    [{ type: 'chunk', text: 'c' }, null, null],
    [{ type: 'chunk', chunk: { type: 'text-delta', delta: 'x' } }, null, null],
    [{ type: 'chunk', chunk: { delta: 'x' } }, 'x', null],
    [{ type: 'chunk', chunk: { type: 'text-chunks', text: '', texts: ['y', 'z'] } }, 'yz', null],
    [{ type: 'chunk', chunk: { type: 'reasoning-delta', text: 'r' } }, null, 'r'],
    [{ type: 'chunk', chunk: { type: 'reasoning-chunks', texts: ['r', 's'] } }, null, 'rs'],
    [{ type: 'reasoning-chunks', texts: ['r', 's'] }, null, 'rs'],
    [{ type: 'chunk', chunk: { type: 'tool-call-delta', text: '{' } }, null, null],
    ['text', null, null],
  ];
  for (const [frame, answer, reasoning] of cases)
    assert.deepEqual([parseLiveDeltaText(frame), parseLiveReasoningText(frame)], [answer, reasoning]);
  // A numeric `id` isn't replaced by `frameId`, but a null one is. Without an ID,
  // applyLiveDeltaFrame builds its source key from the turn number and a counter.
  assert.equal(parseLiveFrameId({ id: 7, frameId: 'f' }), null);
  assert.equal(parseLiveFrameId({ id: null, frameId: 'f' }), 'f');
});

test('the stream of an attempt is read both as a list and as JSON text', () => {
  // The reasoning times are out of order, and the answer has the earliest time, 1. The span must
  // therefore be 100 to 200, from reasoning entries alone.
  const stream = [
    { type: 'reasoning-chunks', time0: 200, texts: ['a', 'b'] },
    { type: 'text-chunks', time0: 1, texts: ['answer'] },
    { type: 'chunk', time: 100, chunk: { type: 'reasoning-delta', text: 'c' } },
    { type: 'chunk', chunk: { type: 'finish', reason: { kind: 'stop' } } },
    { type: 'chunk', chunk: { type: 'finish', reason: { kind: 'error', failure: { message: 'm' } } } },
  ];
  for (const data of [{ stream }, { stream: JSON.stringify(stream) }]) {
    assert.equal(extractAttemptReasoningText(data), 'abc');
    assert.deepEqual(extractAttemptReasoningTimeSpan(data), { firstMs: 100, lastMs: 200 });
    // The earlier finish with "stop" is passed over, and the missing code becomes an empty string.
    assert.deepEqual(extractAttemptFailure(data), { code: '', message: 'm' });
  }
  assert.equal(extractAttemptReasoningText({ stream: '[{' }), null);
});

test('the end of a turn and the assistant’s text are read in each form that the engine uses', () => {
  const error = { code: '', message: '' };
  // An empty error message is kept as an empty string, and the code is dropped.
  assert.deepEqual(extractStopReason({ reason: { kind: 'error', error } }), {
    kind: 'error',
    errorMessage: '',
  });
  assert.deepEqual(extractStopReason({ reason: '{"kind":"cancelled"}' }), { kind: 'cancelled' });
  // This is valid JSON, but it holds a string instead of a record with a kind.
  assert.equal(extractStopReason({ reason: '"cancelled"' }), null);

  const parts = (...texts: string[]) => texts.map((text) => ({ type: 'text', text }));
  const image = { type: 'image', text: 'x' };
  assert.equal(extractAssistantFinalText({ message: { content: [...parts('a', 'b'), image] } }), 'ab');
  // A message with only empty text doesn't count, so the outer content is used.
  assert.equal(extractAssistantFinalText({ message: { content: parts('') }, content: parts('ok') }), 'ok');
  assert.equal(extractAssistantFinalText({ message: { content: [image] } }), null);
});

test('a list of presented files is refused if any part of it is invalid', () => {
  const event = (files: unknown[], callId = 'c1') => ({ turn: 2, callId, files });
  const file = { path: '/out/a.docx' };
  // A missing description becomes null, yet a description given as null is refused below.
  assert.deepEqual(extractPresentedFiles(event([file, { path: 'b', description: '稿' }])), {
    turn: 2,
    callId: 'c1',
    files: [
      { path: '/out/a.docx', description: null },
      { path: 'b', description: '稿' },
    ],
  });
  // The refused events have no files, 33 files, a null description, a NUL character in a path, a
  // space in the call ID, and turn 0.
  const refused = [
    event([]),
    event(Array(33).fill(file)),
    event([file, { path: 'b', description: null }]),
    event([{ path: 'a\0b' }]),
    event([file], 'c 1'),
    { ...event([file]), turn: 0 },
  ];
  for (const data of refused) assert.equal(extractPresentedFiles(data), null);
});

test('the summary of a search shows its query without paths, addresses, tokens and phone numbers', () => {
  const search = (query: string) => safeToolCallSummary('web_search', { query });
  // A slash inside a word hides the rest up to the space. Twelve digits are no phone number. Text
  // is cut after 80 characters, and 80 emoji stay whole although they take 160 UTF-16 units.
  const cases: [query: string, summary: string][] = [
    ['合同 /Users/a/合同.docx 电话 13800138000', '合同 〈已脱敏〉 电话 〈已脱敏〉'],
    ['甲方/乙方 责任', '甲方〈已脱敏〉 责任'],
    ['见https://a.b/c 与 1x+y://z', '见〈已脱敏〉 与 1〈已脱敏〉'],
    ['://x C:\\a ~/b \\\\c', ':〈已脱敏〉 〈已脱敏〉 〈已脱敏〉 〈已脱敏〉'],
    ['eyJabcdefghij.eyJ0.k 138001380001', '〈已脱敏〉.eyJ0.k 138001380001'],
    ['法'.repeat(100), `${'法'.repeat(80)}…`],
    ['😀'.repeat(80), '😀'.repeat(80)],
    ['  ', ''],
  ];
  for (const [query, summary] of cases) assert.equal(search(query), summary);
  assert.equal(safeToolCallSummary('kb_search', '{"query":"违约金"}'), '违约金');
  // The tool decides whether a query is shown: the same field gives nothing for `bash`.
  assert.equal(safeToolCallSummary('bash', { query: 'ls' }), '');
  const delegate = (capabilityId: string) => safeToolCallSummary('cloud_delegate', { capabilityId });
  assert.equal(delegate(' legal.contract.review '), 'legal.contract.review');
  // Refused are a capital letter, an ID with only two parts, and one of 68 characters.
  for (const id of ['Legal.contract.review', 'legal.contract', `legal.a.${'b'.repeat(60)}`])
    assert.equal(delegate(id), '');
});

// The repeated pieces resemble the start of a token or a phone number, where a pattern could
// backtrack for long. The limit of 81 is 80 characters plus the ellipsis.
test('the time for a summary grows only linearly with the query', () =>
  assertLinearForRepeats(['a', 'eyJabcd-', '1380013800'], 300_000, (query) =>
    assert.ok(safeToolCallSummary('web_search', { query }).length <= 81),
  ));

test('the tool, the call and the error are found in each field that may contain them', () => {
  // Without a call ID, the second argument supplies one, so 17 gives "toolcall-17".
  assert.deepEqual(extractToolCall({ name: 'bash', arguments: { command: 'ls' } }, 17), {
    callId: 'toolcall-17',
    toolId: 'bash',
    summary: '',
  });
  assert.equal(extractToolCall({ callId: 'c' }, 1), null);

  // The leading null checks that unusable content parts are passed over.
  const nested = (item: object) => ({ message: { content: [null, { type: 'tool-result', ...item }] } });
  const limit = 'LEGAL_RETRIEVAL_TURN_LIMIT';
  // An error text outweighs `isError: false`, but an error object doesn't. An unlisted code such
  // as "OTHER" still marks an error, with a null code.
  const cases: [data: object, isError: boolean, errorCode: string | null][] = [
    [{ isError: false, error: `failed: ${limit}` }, true, limit],
    [{ isError: false, error: { code: limit } }, false, null],
    [{ error: { code: 'OTHER' } }, true, null],
    [{ error: { code: 'WEB_SEARCH_DENIED' } }, true, 'WEB_SEARCH_DENIED'],
    [nested({ isError: true, result: `DOCUMENT_TOOL_NOT_FOUND ${limit}` }), true, limit],
    [nested({ isError: true, error: { code: 'KB_SEARCH_REJECTED' } }), true, 'KB_SEARCH_REJECTED'],
    [{ ...nested({ isError: null }), error: {} }, false, null],
    [{}, false, null],
  ];
  for (const [data, isError, errorCode] of cases)
    assert.deepEqual(extractToolResult(data, 5), { callId: 'toolcall-5', toolId: null, isError, errorCode });
  assert.equal(extractToolResult(nested({ toolCallId: 'c9' }), 5)?.callId, 'c9');
});
