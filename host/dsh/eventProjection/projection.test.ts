/*
 * Runs the event projector through whole conversations and checks the events, skip reasons, log
 * codes and state that come out. `createTestProjector` wraps a new projector in short functions
 * that feed it recorded events, live text and live reasoning, and `describeBatch` turns each
 * result into strings that are easy to compare. The order of calls matters in these tests, because
 * the projector remembers the current turn, the text shown so far and the inputs already seen.
 * Other tests cover the translation of error codes, inputs from the host, and the export and
 * restoring of the state.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { encodeDurableResourceMarkerV2 } from '#shared/resourceMarker.ts';
import { mapDshErrorCodeToProduct } from './errorCodes.ts';
import type { ProjectionBatch, ProjectionLogEntry } from './projectedEvents.ts';
import { createEventProjector } from './projection.ts';
import { restoreProjectionState } from './state.ts';

const SESSION = 'dshs_1';
/**
 * The real encoder builds the marker, so the tests don't depend on how it is written.
 */
const MARKER = `${encodeDurableResourceMarkerV2({
  resourceIndex: 1,
  displayName: '合同.docx',
  contentVersion: `sha256:${'ab'.repeat(32)}`,
  truncated: false,
  uri: `local://lws_${'1'.repeat(32)}/lf_${'2'.repeat(32)}`,
})}`;

/** Creates a projector, and short functions that send input to it and return a description of the events. */
function createTestProjector(restoredState?: unknown) {
  // The logger adds to this array and `codes` empties it in place, so `logged` stays the same
  // array for the test and the projector.
  const logged: ProjectionLogEntry[] = [];
  const projector = createEventProjector({
    sessionId: SESSION,
    restoredState,
    logger: { log: (entry) => logged.push(entry) },
  });
  // The projector recognizes a recorded event by its number, so each call of `durable` needs a new
  // one. The first is 101, which leaves low numbers free for tests that set their own.
  let seq = 100;
  const durable = (type: string, data: unknown = {}, time?: number) => {
    seq += 1;
    return describeBatch(projector.applyDurableEvent({ type, seq, time, data }));
  };
  return {
    projector,
    logged,
    durable,
    // Sends the finished text of one model message, which the projector compares with the live
    // text shown before it.
    final: (text: string) => durable('assistant/message', { content: [{ type: 'text', text }] }),
    // Sends the recorded reasoning of one attempt. `time` is the time of its first piece.
    attempt: (text: string, time?: number) =>
      durable('assistant/attempt', { stream: [{ type: 'reasoning-chunks', time0: time, texts: [text] }] }),
    // With an `id`, a repeated frame can be recognized. Without one, equal texts count as separate
    // pieces.
    answer: (text: string, id?: string) =>
      describeBatch(
        projector.applyLiveDeltaFrame({ type: 'chunk', id, chunk: { type: 'text-delta', text } }),
      ),
    think: (text: string, time?: number) =>
      describeBatch(
        projector.applyLiveReasoningFrame({ type: 'chunk', time, chunk: { type: 'reasoning-delta', text } }),
      ),
    // Removes the entries that it returns, so the next call gives only what was logged in between.
    codes: () => logged.splice(0).map((entry) => entry.code),
  };
}

/** Describes each event by its type and text. If the input was skipped, returns the reason instead. */
function describeBatch(batch: ProjectionBatch): unknown[] {
  // A repeated input has no skip reason and no events, so it is described by an empty list.
  if (batch.skippedReason) return [batch.skippedReason];
  return batch.events.map((event) => ('text' in event ? `${event.type} ${event.text}` : event.type));
}

test('each turn that starts gets the next number, and a turn ends only once', () => {
  const { projector, durable, codes } = createTestProjector();
  // The engine calls this turn 5, but the projector counts for itself and names it turn 1. The
  // difference is only logged, as the first of the codes below.
  const first = projector.applyDurableEvent({ type: 'turn/start', seq: 1, time: 50, data: { turn: 5 } });
  const turnId = `${SESSION}:turn:1`;
  assert.deepEqual(first.events, [
    { seq: 1, type: 'turn.started', sessionId: SESSION, turnId, startedAtMs: 50 },
  ]);
  // The number 1 is enough to recognize the event, although its time and data are missing now.
  const again = projector.applyDurableEvent({ type: 'turn/start', seq: 1 });
  assert.deepEqual(again, { events: [], duplicateSourceKey: { sourceKey: 'dsh:1', firstSeq: 1 } });

  // Turn 1 is still running here. The new turn 2 becomes the current one and receives the two ends
  // that follow, of which the second is only logged.
  durable('turn/start');
  assert.deepEqual(durable('turn/end', { reason: { kind: 'aborted' } }), ['turn.cancelled']);
  assert.deepEqual(durable('turn/end', { reason: { kind: 'stop' } }), []);
  assert.deepEqual(codes(), [
    'dsh-turn-index-differs',
    'turn-start-with-previous-running',
    'turn-terminal-superseded',
  ]);

  // The failure names its turn, so it can still end turn 1 after turn 2 was cancelled. The second
  // attempt is refused because turn 1 now has an end.
  const failure = { turnId, code: 'DSH_STREAM_ERROR', message: '中断' };
  assert.deepEqual(describeBatch(projector.applySyntheticTurnFailure(failure)), ['turn.failed']);
  assert.deepEqual(describeBatch(projector.applySyntheticTurnFailure(failure)), [
    'synthetic-turn-failure-turn-terminal',
  ]);
  assert.deepEqual(
    projector.getTurns().map((turn) => turn.status),
    ['failed', 'cancelled'],
  );
});

test('live text is appended to the answer, and a new step replaces the answer', () => {
  const { durable, answer, final, projector } = createTestProjector();
  assert.deepEqual(answer('x'), ['no-running-turn']);
  durable('turn/start');
  assert.deepEqual(answer('甲', 'f1'), ['answer.delta 甲']);
  // The same frame id marks a repetition, so nothing is added. The two `乙` below have no id and
  // both count.
  assert.deepEqual(answer('甲', 'f1'), []);
  assert.deepEqual([answer('乙'), answer('乙')], [['answer.delta 乙'], ['answer.delta 乙']]);
  // The shown text `甲乙乙` is the start of the final text, so the missing `丙` is enough.
  assert.deepEqual(final('甲乙乙丙'), ['answer.delta 丙']);
  // Once the final text is known, live text that comes late would appear twice, so it is skipped.
  assert.deepEqual(answer('late'), ['final-text-already-projected']);
  // The result of a tool starts a new step. The next live piece therefore replaces the old answer,
  // and the piece after it is appended again.
  durable('tool/result');
  assert.deepEqual(answer('丁'), ['answer.replace 丁']);
  assert.deepEqual(answer('戊'), ['answer.delta 戊']);
  assert.deepEqual(final('丁戊'), []);
  assert.deepEqual(final('己'), ['answer.replace 己']);
  durable('turn/end', { reason: { kind: 'stop' } });
  durable('turn/start');
  answer('甲');
  assert.deepEqual(final('乙'), ['answer.replace 乙']);
  // The mismatch is `甲` against `乙` in the second turn. The replacement by `己` doesn't count,
  // because no live text of that message came before it.
  assert.equal(projector.getState().finalTextMismatchCount, 1);
});

test('the text of a delegated task replaces the answer until the model writes again', () => {
  const { durable, answer, final, projector } = createTestProjector();
  const write = (sequence: number, text: string) =>
    describeBatch(projector.applyDelegationDelta({ taskId: 't', sequence, text }));
  // The refused piece isn't remembered as seen: number 1 is accepted below, once a turn is
  // running.
  assert.deepEqual(write(1, '早'), ['no-running-turn']);
  durable('turn/start');
  answer('先委托。');
  final('先委托。');
  // The first piece replaces the model's text, the second is appended, and the repeated number 2
  // is ignored.
  assert.deepEqual(
    [write(1, '审'), write(2, '查'), write(2, '查')],
    [['answer.replace 审'], ['answer.delta 查'], []],
  );
  // The model repeats the same words, but they start a new text of its own, so the first piece
  // replaces the delegated one.
  assert.deepEqual([answer('审'), answer('查')], [['answer.replace 审'], ['answer.delta 查']]);
  assert.deepEqual(final('审查完'), ['answer.delta 完']);
  write(3, '二审');
  assert.deepEqual(final('转述'), ['answer.replace 转述']);
  // The number jumps from 3 to 9, so pieces are missing and appending `尾` would leave a gap.
  // `textSoFar` holds the whole text and replaces the answer.
  const missed = projector.applyDelegationDelta({ taskId: 't', sequence: 9, text: '尾', textSoFar: '头尾' });
  assert.deepEqual(describeBatch(missed), ['answer.replace 头尾']);
  // The given chunks become the new base of the live text: `据` replaces the answer and `此`
  // continues it.
  const followedAnew = projector.reconcileLiveBaseline([{ type: 'text-chunks', texts: ['据'] }]);
  assert.deepEqual([describeBatch(followedAnew), answer('此')], [['answer.replace 据'], ['answer.delta 此']]);
  // Changes between the delegated text and the model's text are expected and don't count as
  // mismatches.
  assert.equal(projector.getState().finalTextMismatchCount, 0);
});

test('a long opinion stays in the answer if the model ends with a short remark', () => {
  // The opinion has 30,000 characters, so it also needs more than one event to be sent.
  const opinion = '意见'.repeat(15_000);
  const lastWords = '以上是完整意见。';
  const opinionAndWords = `${opinion}\n\n${lastWords}`;
  // Exactly 1,000 characters are too short to be kept. The last case adds one character, and with
  // 1,001 the text stays.
  const short = '短'.repeat(1000);
  // Each step is a text of the model followed by its tool calls. The opinion survives steps that
  // deliver or write a file, but not those that read, search or correct it with `edit`. A later
  // text of 7,501 characters, just over a quarter of the opinion, is taken as a new answer and
  // replaces it.
  const cases: [steps: readonly (readonly [text: string, ...calls: string[]])[], answer: string][] = [
    [[[opinion, 'present'], [lastWords]], opinionAndWords],
    [[[opinion, 'write'], ['现在交付。', 'present'], ['', 'present'], [lastWords]], opinionAndWords],
    [[[opinion, 'present'], ['']], opinion],
    [[[opinion, 'write', 'legal_retrieval'], [lastWords]], lastWords],
    [[[opinion, 'write'], ['再核对。', 'read'], [lastWords]], lastWords],
    [[[opinion, 'write'], ['更正：应为3万。', 'edit'], ['', 'present'], [lastWords]], lastWords],
    [[[opinion, 'present'], ['', 'write', 'present'], [lastWords]], opinionAndWords],
    [[[opinion, 'write', 'write', 'present'], [lastWords]], opinionAndWords],
    [[[opinion, 'write 意见.md presented', 'present'], [lastWords]], opinionAndWords],
    [[[opinion, 'document_capability 律师函'], [lastWords]], opinionAndWords],
    [[[opinion, 'write'], ['\n', 'write 律师函.md', 'present'], [lastWords]], opinionAndWords],
    [[[opinion, 'write'], ['另拟一函。', 'write 律师函.md'], [lastWords]], lastWords],
    [
      [
        [opinion, 'document_capability 意见'],
        ['', 'document_capability 意见.docx convert_to_pdf'],
        [lastWords],
      ],
      opinionAndWords,
    ],
    [[[opinion, 'document_capability 意见 read'], [lastWords]], lastWords],
    [
      [[opinion, 'write 意见.md refused'], ['再试一次。', 'write 意见.md refused'], [lastWords]],
      opinionAndWords,
    ],
    [[[opinion, 'write'], [`改：${opinion}`, 'present'], [lastWords]], `改：${opinionAndWords}`],
    [[[opinion, 'present'], [opinion.slice(0, 7501)]], opinion.slice(0, 7501)],
    [[[short, 'present'], [lastWords]], lastWords],
    [[[`${short}。`, 'present'], [lastWords]], `${short}。\n\n${lastWords}`],
  ];
  // The way in which the turn ends must not change the answer, so each case runs with three kinds
  // of end.
  for (const [steps, expected] of cases)
    for (const kind of ['completed', 'cancelled', 'error']) {
      const { durable, final } = createTestProjector();
      const describedEvents = [durable('turn/start')];
      for (const [text, ...calls] of steps) {
        describedEvents.push(final(text));
        for (const call of calls) {
          // A call is written as tool, file name and action, and the last two have defaults. So
          // `write` means writing `意见.md`, and `write 意见.md refused` is a call that fails.
          const [toolId, name = '意见.md', action = 'generate'] = call.split(' ');
          const callId = 'c';
          describedEvents.push(
            durable('tool/call', { callId, toolId, arguments: { path: name, fileName: name, action } }),
          );
          // The event that reports the presented file comes between the call and its result and
          // carries the same `callId`.
          if (toolId === 'present' || action === 'presented')
            durable('deliverables/presented', { turn: 1, callId, files: [{ path: name }] });
          describedEvents.push(durable('tool/result', { callId, toolId, isError: action === 'refused' }));
        }
      }
      // The second end must add nothing. If it added the remark again, the joined answer would
      // differ.
      describedEvents.push(durable('turn/end', { reason: { kind } }), durable('turn/end'));
      let answer = '';
      // Rebuilds the answer as the page would: a delta is appended, a replace starts over. The `s`
      // flag lets the dot match the line breaks between opinion and remark. Events without answer
      // text give an empty match and are passed over.
      for (const [, mode, text] of describedEvents
        .flat()
        .map((event) => /^answer\.(\w+) (.*)$/s.exec(String(event)) ?? []))
        if (mode) answer = mode === 'delta' ? answer + text : text;
      // The message shows the lengths of the texts, because the texts themselves would be far too
      // long to read.
      assert.equal(answer, expected, `${kind} ${steps.map(([text, ...calls]) => [text.length, ...calls])}`);
      // The opinion belongs to the turn that ended. If the projector still remembered it, this
      // short text would be extended by it at the end.
      durable('turn/start');
      final('不客气。');
      assert.deepEqual(durable('turn/end'), ['turn.completed'], 'the opinion is not added to the next turn');
    }
});

test('a marker in the answer is shown as the file’s name, even if the marker arrives in pieces', () => {
  const { durable, answer, final, projector } = createTestProjector();
  const quoted = `依据${MARKER}第三条[1]`;
  durable('turn/start');
  // The marker arrives letter by letter. Its letters give no events until it is complete, and
  // `flatMap` removes their empty lists, so the file's name is the third event after `依` and `据`.
  const live = [...quoted].flatMap((letter) => answer(letter));
  const [, , name, ...rest] = live.map((event) => String(event).replace('answer.delta ', ''));
  assert.deepEqual([name, rest.join('')], ['合同.docx', '第三条[1]']);
  // The final text still contains the marker. It must be compared in its shown form, or the answer
  // would be sent again.
  assert.deepEqual(final(quoted), []);

  durable('tool/result');
  // A single `[` may be the start of a marker, so it is held back until the next piece decides.
  assert.deepEqual([answer('['), answer(MARKER.slice(1))], [[], ['answer.replace 合同.docx']]);
  // Text before the bracket is sent at once. The first 100 characters of the marker are
  // incomplete, so nothing of them is shown.
  assert.deepEqual([answer('见['), answer(MARKER.slice(1, 100))], [['answer.delta 见'], []]);
  // Shown so far is the file's name and `见`. No more text can follow in the final message, so its
  // last `[` is an ordinary character and is sent.
  assert.deepEqual(final(`${MARKER}见[`), ['answer.delta [']);
  assert.equal(projector.getState().finalTextMismatchCount, 0);

  durable('turn/end');
  // What was held back in the last turn must not appear in this one.
  durable('turn/start');
  assert.deepEqual(answer('下一问'), ['answer.delta 下一问']);
});

test('an earlier opinion of the model doesn’t replace the text of a delegated task', () => {
  const { durable, final, projector } = createTestProjector();
  durable('turn/start');
  // With 2,000 characters, this text is long enough to be kept beside a short remark, as in the
  // test with the long opinion.
  final('意见'.repeat(1000));
  durable('tool/call', { toolId: 'present' });
  final('以上是完整意见。');
  projector.applyDelegationDelta({ taskId: 't', sequence: 1, text: '云端' });
  // There is no answer event before the end, so `云端` remains the answer.
  assert.deepEqual(durable('turn/end'), ['turn.completed']);
});

test('the reasoning of all attempts is joined, and its time is measured from the first piece', () => {
  const { durable, think, attempt, projector } = createTestProjector();
  durable('turn/start');
  assert.deepEqual(think('一', 100), ['thinking.delta 一']);
  // The recorded text continues the live `一`, so only `二` is sent. The next attempt is compared
  // with the part after `一二`.
  assert.deepEqual(attempt('一二'), ['thinking.delta 二']);
  think('三');
  assert.deepEqual(attempt('三'), []);
  think('错');
  // The live `错` contradicts the recorded `四`, so the joined reasoning of all attempts is sent as
  // a replacement.
  assert.deepEqual(attempt('四', 90), ['thinking.replace 一二三四']);
  const [turn] = projector.getTurns();
  assert.equal(turn.durableReasoningText, '一二三四');
  assert.equal(turn.liveReasoningText, '一二三四');
  // The earliest known time is 90 from the last attempt, not 100 from the first live piece, so the
  // thinking time is 450 - 90 = 360. Six events came before, because the attempt with `三` produced
  // none.
  const ended = projector.applyDurableEvent({ type: 'turn/end', seq: 900, time: 450 });
  assert.deepEqual(ended.events, [
    { seq: 7, type: 'turn.completed', sessionId: SESSION, turnId: turn.turnId, thinkingElapsedMs: 360 },
  ]);
});

test('a failed turn shows its own error or that of its last attempt, without secrets', () => {
  // Builds an attempt whose stream ends with an error, the place where the projector looks if the
  // turn's end has no error of its own.
  const failed = (code?: string, message?: string) => ({
    stream: [
      { type: 'chunk', chunk: { type: 'finish', reason: { kind: 'error', failure: { code, message } } } },
    ],
  });
  const secret = 'call failed: Bearer abc123';
  // The message contains a more exact code than `http_502`. The inner code decides, and a readable
  // text replaces the message.
  const unreachable = 'provider answered 502: {"error":{"code":"MORVELIN_PROXY_UPSTREAM_UNAVAILABLE"}}';
  // File paths are reduced to the file's name. The value after `token=` is hidden although it
  // looks like a file name.
  const unreadable = '无法读取《/Users/wang/李四案/起诉状.docx》：D:\\李四案\\证据 1.pdf，token=abc.pdf';
  const cases: [attempt: object, error: object | undefined, code: string, message: string][] = [
    [{}, { code: 'RATE_LIMITED', message: secret }, 'MODEL_RATE_LIMITED', 'call failed: Bearer <redacted>'],
    [failed('MISSING_CREDENTIAL', secret), undefined, 'MODEL_AUTH_FAILED', 'call failed: Bearer <redacted>'],
    [{}, undefined, 'UPSTREAM:UNKNOWN', ''],
    [
      {},
      { code: 'x', message: unreadable },
      'UPSTREAM:x',
      '无法读取《起诉状.docx》：证据 1.pdf，token=<redacted>',
    ],
    [{}, { code: 'http_502', message: unreachable }, 'DSH_GATEWAY_UNAVAILABLE', '网络异常，请检查网络后重试'],
    [failed('http_502', unreachable), undefined, 'DSH_GATEWAY_UNAVAILABLE', '网络异常，请检查网络后重试'],
  ];
  for (const [attempt, error, code, message] of cases) {
    const { durable, projector } = createTestProjector();
    durable('turn/start');
    durable('assistant/attempt', attempt);
    const { events } = projector.applyDurableEvent({
      type: 'turn/end',
      seq: 900,
      data: { reason: { kind: 'error', error } },
    });
    assert.partialDeepStrictEqual(events[0], { type: 'turn.failed', code, message });
    // The state must hold the same cleaned message as the event, because the state is exported
    // too.
    assert.equal(projector.getTurns()[0].failureMessage, message);
  }
});

test('each error code of the engine is translated, an unknown code by the first known word in it', () => {
  // The first known word wins, so `auth-timeout` is an authentication error and not a timeout.
  // `constructor` must not find an inherited member of the table, and the number 429 isn't a
  // string, so it counts as unknown.
  const cases: [code: unknown, product: string][] = [
    ['UNAUTHORIZED', 'MODEL_AUTH_FAILED'],
    ['unauthorized', 'MODEL_AUTH_FAILED'],
    ['auth-timeout', 'MODEL_AUTH_FAILED'],
    ['HTTP 429', 'MODEL_RATE_LIMITED'],
    ['x.TOOL_TIMEOUT', 'TOOL_TIMEOUT'],
    ['Request timed out', 'MODEL_TIMEOUT'],
    ['gateway:积分余额不足', 'MODEL_POINT_BALANCE_INSUFFICIENT'],
    ['constructor', 'UPSTREAM:constructor'],
    ['', 'UPSTREAM:UNKNOWN'],
    [429, 'UPSTREAM:UNKNOWN'],
  ];
  for (const [code, product] of cases) assert.equal(mapDshErrorCodeToProduct(code), product);
});

test('a text that is too long for one event is sent completely in several events', () => {
  // An emoji takes two UTF-16 units, so the text has 50,001. The leading `a` shifts the pairs: a
  // cut at exactly 20,000 would split one, and the first piece must end one unit earlier.
  const text = `a${'😀'.repeat(25_000)}`;
  const { durable, final, attempt, answer, think } = createTestProjector();
  durable('turn/start');
  // The recorded texts start with `b` and so contradict the live ones. That forces a replacement
  // of the whole text.
  const pieces: [events: unknown[], first: string][] = [
    [answer(text), 'answer.delta'],
    [think(text), 'thinking.delta'],
    [attempt(`b${text}`), 'thinking.replace'],
    [final(`b${text}`), 'answer.replace'],
  ];
  for (const [events, first] of pieces) {
    const texts = events.map((event) => String(event).split(' '));
    assert.equal(texts[0][0], first);
    // Only the first piece may replace. If a later one did, it would erase the pieces before it.
    assert.ok(texts.slice(1).every(([type]) => type === first.replace('replace', 'delta')));
    assert.ok(texts.every(([, piece]) => piece.length <= 20_000 && piece.isWellFormed()));
    assert.equal(
      texts
        .map(([, piece]) => piece)
        .join('')
        .replace(/^b/, ''),
      text,
    );
  }
});

test('the result of a tool call gets the tool’s id from the call', () => {
  const { projector } = createTestProjector();
  const apply = (seq: number, type: string, data: object) => projector.applyDurableEvent({ type, seq, data });
  // The call's id is the name of a special property. It must be stored like an ordinary key, which
  // the comparison of the entries below confirms.
  apply(1, 'tool/call', { callId: '__proto__', toolId: 'bash' });
  // The id `constructor` was never called. A lookup that finds inherited members would return a
  // function here instead of `unknown-tool`.
  for (const [seq, callId, toolId] of [
    [2, '__proto__', 'bash'],
    [3, 'constructor', 'unknown-tool'],
  ] as const)
    assert.partialDeepStrictEqual(apply(seq, 'tool/result', { callId }).events[0], { callId, toolId });
  assert.deepEqual(Object.entries(projector.getState().toolCalls), [['__proto__', 'bash']]);
});

test('ignored events are counted, and are recognized if they are sent again', () => {
  const { projector, logged } = createTestProjector();
  const types = ['step/start', 'llm/retry', 'tool/call', 'step/start', 'turn/start'];
  // The index serves as the event's number, so the numbers start at 0. The missing data makes the
  // tool call unreadable, but a turn can start without data.
  const records = types.map((type, seq) => ({ event: { type, seq, data: null } }));
  assert.deepEqual(describeBatch(projector.applySnapshot({ cursor: 4, records })), ['turn.started']);
  // Without a cursor, the snapshot is refused as a whole.
  assert.deepEqual(describeBatch(projector.applySnapshot({ records })), ['unparsable-snapshot']);
  const state = projector.getState();
  assert.deepEqual(state.ignoredKnownEventCounts, { 'step/start': 2, 'tool/call(unparsable)': 1 });
  assert.deepEqual(state.unknownEventCounts, { 'llm/retry': 1 });
  assert.deepEqual(logged[0], {
    level: 'info',
    code: 'known-event-unmapped',
    message: 'skipped known-but-unmapped event step/start',
    sourceSeq: 0,
    sourceType: 'step/start',
    sourceKey: 'dsh:0',
  });
  const again = projector.applyDurableEvent({ type: 'step/start', seq: 0 });
  // The -1 says that the event was seen before but produced nothing, unlike the number of a real
  // event.
  assert.equal(again.duplicateSourceKey?.firstSeq, -1);
});

test('a valid input of the host produces one event, even if it is repeated', () => {
  const { projector } = createTestProjector();
  // The blank `operation` is missing from the expected event, while `rememberable` stays although
  // it is false.
  const approval = {
    approvalId: 'a1',
    risk: 'high',
    summary: '写入文件',
    operation: ' ',
    rememberable: false,
  };
  const binding = { bindingId: 'b1', kind: 'skill', resourceId: 'r1', accessMode: 'invoke' } as const;
  // The number in `chunk_text` has the wrong type and `secret` isn't a known field, so neither
  // reaches the event.
  const citation = { document_title: '民法典', score: 0.5, chunk_text: 7, secret: 'x' };
  // A string is the expected reason for skipping the input, an object the expected event. Titles
  // of progress are trimmed before they are cut to 40 characters, and a blank one gets a default
  // text.
  const cases: [apply: () => ProjectionBatch, expected: object | string][] = [
    [() => projector.noteSessionCreated(), { type: 'session.created' }],
    [
      () => projector.applyApprovalRequest(approval),
      {
        type: 'approval.requested',
        approvalId: 'a1',
        risk: 'high',
        summary: '写入文件',
        rememberable: false,
      },
    ],
    [() => projector.applyApprovalRequest({ ...approval, approvalId: 'a 1' }), 'invalid-approval-request'],
    [
      () => projector.applyUserQuestionRequest({ questionId: 'q1', questions: [] }),
      'invalid-question-request',
    ],
    [() => projector.applyArtifactCreated({ artifactId: 'f1', uri: 'file:///a' }), 'invalid-artifact-ref'],
    [
      () =>
        projector.applyCloudDelegateCitations({
          taskId: 't1',
          citations: [{ document_title: ' ' }, citation, null],
        }),
      { type: 'citations.attached', taskId: 't1', citations: [{ document_title: '民法典', score: 0.5 }] },
    ],
    [
      () => projector.applyCloudDelegateCitations({ taskId: 't2', citations: [{ document_title: '' }] }),
      'empty-citations',
    ],
    [
      () => projector.applyCloudDelegateProgress({ taskId: 't1', stage: 's1', title: ` ${'阶'.repeat(50)}` }),
      { type: 'cloud.progress', taskId: 't1', stage: 's1', title: '阶'.repeat(40) },
    ],
    [
      () =>
        projector.applyCloudDelegateProgress({ taskId: 't1', stage: 's2', title: ' ', capabilityId: 'a b' }),
      { type: 'cloud.progress', taskId: 't1', stage: 's2', title: '正在处理…' },
    ],
    [
      () => projector.applyResourceBinding(binding, 'v1'),
      { type: 'resource.bound', binding, capabilityVersion: 'v1' },
    ],
    [
      () => projector.applyResourceUnbinding('b1', 'v1'),
      { type: 'resource.unbound', bindingId: 'b1', capabilityVersion: 'v1' },
    ],
  ];
  for (const [apply, expected] of cases) {
    const batch = apply();
    if (typeof expected === 'string') assert.equal(batch.skippedReason, expected);
    else {
      const { seq } = batch.events[0];
      assert.deepEqual(batch.events, [{ seq, sessionId: SESSION, ...expected }]);
      // The same input again must point to the event that it produced the first time.
      assert.equal(apply().duplicateSourceKey?.firstSeq, seq);
    }
  }
});

test('a prompt belongs to the next turn that starts', () => {
  const { projector, durable } = createTestProjector();
  for (const [id, reason] of [
    ['p1', undefined],
    ['p2', undefined],
    ['p1', 'duplicate-request-id'],
    ['', 'invalid-request-id'],
  ] as const)
    assert.equal(projector.notePromptSubmitted(id).skippedReason, reason);
  // The prompt that was noted first, `p1`, gets this turn, and `p2` waits for the next one.
  durable('turn/start');
  durable('user/message', { id: 'm1', source: { kind: 'user' }, content: 'secret' });
  const state = projector.getState();
  assert.deepEqual(state.promptTurnAssociations, [{ requestId: 'p1', turnNumber: 1 }]);
  assert.deepEqual(state.pendingPromptRequestIds, ['p2']);
  assert.deepEqual(state.promptMessageTurns, { m1: 1 });
});

test('the projector continues from an exported state, but starts empty if the state is damaged', () => {
  const before = createTestProjector();
  // These calls produce four events, with the numbers 1 to 4, because the attempt only confirms
  // the live `一`.
  before.durable('turn/start');
  before.think('一');
  before.attempt('一');
  before.think('二');
  before.answer('甲', 'f1');
  const exported = before.projector.exportState();

  const after = createTestProjector(exported);
  assert.equal(after.projector.exportState(), exported);
  // The frame ids are part of the state, so a frame repeated after the restart is still
  // recognized.
  assert.deepEqual(after.answer('甲', 'f1'), []);
  assert.deepEqual(after.answer('乙', 'f2'), ['answer.delta 乙']);
  const stream = [{ type: 'reasoning-chunks', texts: ['二三'] }];
  const attempt = after.projector.applyDurableEvent({
    type: 'assistant/attempt',
    seq: 900,
    data: { stream },
  });
  // The restored reasoning is `一` as recorded and `一二` as shown. With `二三` the recorded text
  // becomes `一二三`, so only `三` is missing. It gets number 6, after the `乙` with number 5.
  assert.partialDeepStrictEqual(attempt.events, [{ seq: 6, type: 'thinking.delta', text: '三' }]);

  const state = before.projector.getState();
  const [turn] = state.turns;
  // Each change damages one part of a valid state: numbers start at 1, the session must match, and
  // the only turn must have the number 1. One such error makes the whole state unusable.
  for (const damage of [
    { nextSeq: 0 },
    { sessionId: 'other' },
    { turns: [{ ...turn, turnNumber: 3 }] },
    { turns: [{ ...turn, status: 'paused' }] },
    { toolCalls: { c1: 7 } },
    { pendingPromptRequestIds: [null] },
  ])
    assert.equal(restoreProjectionState({ ...state, ...damage }, SESSION), null);
  // A bad `currentTurnId` is less serious: it becomes null and the rest of the state is kept.
  assert.equal(restoreProjectionState({ ...state, currentTurnId: 7 })?.currentTurnId, null);
  const fresh = createTestProjector('{');
  assert.deepEqual(fresh.codes(), ['projection-state-restore-failed']);
  assert.equal(fresh.projector.getState().nextSeq, 1);
});

test('a session id that can’t be a part of turn ids is refused', () => {
  // Turn ids have the form `<session>:turn:<number>`, so a session id that contains `:turn:` would
  // make them ambiguous.
  for (const sessionId of ['', 'a b', 'a:turn:1'])
    assert.throws(() => createEventProjector({ sessionId }), {
      message: `event projection: invalid sessionId ${JSON.stringify(sessionId)}`,
    });
});
