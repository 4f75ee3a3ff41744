/*
 * Tests how a message projection turns the events of a session, together with turns restored from
 * a cache, into one view per turn. `createConversation` gives a test its own projection, a clock
 * that the test moves by hand, and helpers that number events and apply them. A test sends events
 * through `emit` or `turn`, or builds them with `number` to apply them later or twice, and then
 * compares the views. Many tests first call `applyRestoredTerminal` and then send the same turn
 * again, to check which parts of the cached copy survive.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { measureProcessorMs } from '../../../host/common/testSpeed.ts';
import {
  createDshMessageProjection,
  DSH_NO_EVIDENCE_ANSWER_NOTICE,
  type NoEvidenceAuditRecord,
  type RestoredTerminalInput,
} from './messageProjection.ts';

/** Creates a projection, the clock that it uses, and helpers that number events and apply them. */
function createConversation() {
  // An object, so that a test can move the clock by changing `ms` while the projection keeps
  // reading it through `traceClock`.
  const time = { ms: 1000 };
  const audits: NoEvidenceAuditRecord[] = [];
  const projection = createDshMessageProjection({
    sessionId: 's',
    traceClock: () => time.ms,
    auditSink: (record) => audits.push(record),
  });
  // Goes up with each event that is built, even if the event is refused. To repeat an event, a
  // test must therefore apply the same object again instead of calling `emit` twice.
  let seq = 0;
  const number = (type: string, fields: object = {}) => ({ seq: ++seq, type, sessionId: 's', ...fields });
  const emit = (type: string, fields?: object) => projection.apply(number(type, fields));
  // Without an answer, no text is sent at all. The tests with cached turns use this to see whether
  // the cached answer stays.
  const turn = (turnId: string, answer = '') => {
    emit('turn.started', { turnId });
    if (answer !== '') emit('answer.delta', { turnId, text: answer });
    emit('turn.completed', { turnId });
  };
  // Reads the views anew at each call, so the result shows the state at that moment. It is
  // undefined if the turn has no view.
  const view = (turnId: string) => projection.views().find((each) => each.turnId === turnId);
  return { projection, time, audits, number, emit, turn, view };
}

const toolCall = (callId: string, toolId: string) => ({ callId, toolId });
/**
 * The default id contains the index and not the id of a real turn. Tests that need a match with a
 * certain turn pass their own `turnId`.
 */
const restoredTurn = (index: number, more: Partial<RestoredTerminalInput> = {}): RestoredTerminalInput => ({
  status: 'completed',
  index,
  turnId: `restored:${index}`,
  ...more,
});

test('a view contains everything about its turn, and repeated events change nothing', () => {
  const { projection, time, number } = createConversation();
  const search = toolCall('c1', 'legal_retrieval');
  const question = { id: 'q', question: '哪一方？', options: [{ label: '甲方', description: '' }] };
  const citation = { document_title: '民法典', chunk_text: '第五百八十五条' };
  // The path is split between two pieces of thinking, so its folder can be removed correctly only
  // from the joined text. The slash in 1/3 has to stay. `answer.replace` discards the draft, and
  // the text after it is appended to the replacement.
  const events = [
    number('session.created'),
    number('turn.started', { turnId: 't1', startedAtMs: 5 }),
    number('thinking.delta', { turnId: 't1', text: '先看 /a/合同' }),
    number('thinking.delta', { turnId: 't1', text: '.docx，付了1/3' }),
    number('tool.proposed', { ...search, summary: '违约金' }),
    number('tool.started', search),
    number('answer.delta', { turnId: 't1', text: '草稿' }),
    number('answer.replace', { turnId: 't1', text: '违约金' }),
    number('answer.delta', { turnId: 't1', text: '过高。' }),
  ];
  // Repeats content under new numbers: a citation within one event and across two, a question card
  // with the same id, a stage title, and a file with the same id and address. A file with the same
  // id but another address is a different one and is kept.
  const laterEvents = [
    number('tool.completed', { ...search, isError: false }),
    number('citations.attached', { taskId: 'x', citations: [citation, { ...citation }] }),
    number('citations.attached', { taskId: 'y', citations: [citation, { document_title: '合同法' }] }),
    number('question.requested', { questionId: 'card', questions: [question] }),
    number('question.requested', { questionId: 'card', questions: [{ ...question, id: 'other' }] }),
    ...['甲', '乙', '甲'].map((title) => number('cloud.progress', { taskId: 'task', stage: title, title })),
    number('artifact.created', { artifact: { artifactId: 'f', uri: 'artifact://f' } }),
    number('artifact.created', { artifact: { artifactId: 'f', uri: 'artifact://f', version: '2' } }),
    number('artifact.created', { artifact: { artifactId: 'f', uri: 'artifact://g' } }),
    number('turn.completed', { turnId: 't1', thinkingElapsedMs: 70, gateNotice: '请核对引用' }),
  ];
  assert.equal(projection.applyAll(events), events.length);
  // Falls between the start and the end of the tool call, so its row must show 250 ms. The clock
  // stands still during the cloud stages, which gives their row a duration of 0.
  time.ms += 250;
  // The repeated content still counts as accepted, because its events have new numbers. It just
  // leaves no trace in the view.
  assert.equal(projection.applyAll(laterEvents), laterEvents.length);

  const views = projection.views();
  // The event has no name for the file, so its id is shown. The version stays null, because the
  // later event with version 2 is a duplicate and doesn't update the file.
  const artifact = {
    artifactId: 'f',
    uri: 'artifact://f',
    displayName: 'f',
    mimeType: null,
    contentVersion: null,
  };
  // `cloudStages` lists each title once, in the order of first appearance, while the summary of
  // the cloud row is the latest title, here the repeated 甲. The empty description of the option is
  // left out.
  const expected = {
    turnId: 't1',
    status: 'completed',
    startedAtMs: 5,
    answerText: '违约金过高。',
    thinkingText: '先看 合同.docx，付了1/3',
    thinkingElapsedMs: 70,
    gateTerminal: null,
    noEvidenceNotice: null,
    citationGateNotice: '请核对引用',
    restoredAnswerText: '',
    tools: [{ ...search, phase: 'completed' }],
    artifacts: [artifact, { ...artifact, uri: 'artifact://g' }],
    questions: [{ questionId: 'card', questions: [{ ...question, options: [{ label: '甲方' }] }] }],
    citations: [citation, { document_title: '合同法' }],
    cloudStages: ['甲', '乙'],
    traceTimeline: [
      {
        key: 's:t1:c1:tool',
        kind: 'tool',
        title: '法条检索',
        summary: '检索：违约金',
        status: 'done',
        sourceEventType: 'tool.proposed',
        ...search,
        durationMs: 250,
      },
      {
        key: 's:-:task:cloud.progress',
        kind: 'cloud',
        title: '专业任务处理',
        summary: '甲',
        status: 'done',
        sourceEventType: 'cloud.progress',
        durationMs: 0,
      },
    ],
    restoredThinkingSteps: [],
    failureCode: null,
    failureMessage: null,
    cancelRequested: false,
    phaseSummary: '已完成',
    citationsRevealed: true,
    answerStarted: true,
  };
  assert.deepEqual(views, [expected]);
  // `deepEqual` ignores the order of keys, so the order is compared here.
  assert.deepEqual(Object.keys(views[0]), Object.keys(expected));
  assert.deepEqual(projection.artifacts(), expected.artifacts);

  // Views are copies: changing one doesn't change the projection. Events that were accepted before are refused now.
  (views[0].questions[0].questions as unknown[]).length = 0;
  // The same objects are sent again, with their old numbers. The view has just been changed as
  // well, so the next comparison covers both.
  assert.equal(projection.applyAll([...events, ...laterEvents]), 0);
  assert.deepEqual(projection.views(), [expected]);
  assert.equal(projection.consumedCount, events.length + laterEvents.length);
});

test('before a turn has started, its end is refused and its other events have no effect', () => {
  const { projection, number, emit, view } = createConversation();
  // Built first and thus number 1, but applied again after events with higher numbers.
  const end = number('turn.failed', { turnId: 't1', code: 'MODEL_TIMEOUT', message: '超时' });
  assert.equal(projection.apply(end), false);
  assert.equal(emit('answer.delta', { turnId: 't1', text: '早到' }), true);
  assert.equal(emit('tool.started', toolCall('c', 'bash')), true);
  // The two early events are counted as consumed although they show nothing. The refused end is
  // not counted.
  assert.equal(projection.consumedCount, 2);
  assert.deepEqual(projection.views(), []);

  emit('turn.started', { turnId: 't1' });
  assert.equal(projection.streamingTurnId(), 't1');
  // The refusal didn't use up the event's number, so the same end is accepted once its turn is
  // running.
  assert.equal(projection.apply(end), true);
  assert.equal(projection.streamingTurnId(), null);
  // The answer is empty: text that came before the start is not kept for later.
  assert.deepEqual(
    [view('t1')?.status, view('t1')?.failureCode, view('t1')?.failureMessage, view('t1')?.answerText],
    ['failed', 'MODEL_TIMEOUT', '超时', ''],
  );
  // The number 99 is new, so these events can't be refused as repeated ones.
  for (const event of [null, {}, { ...end, seq: 99, sessionId: 'other' }, { ...end, seq: 99, extra: 1 }])
    assert.equal(projection.apply(event), false);
});

test('the row of a tool call shows its duration and what it searches for, or an error that the user can act on', () => {
  const { time, emit, view } = createConversation();
  const failed = (callId: string, toolId: string, errorCode: string) =>
    emit('tool.completed', { ...toolCall(callId, toolId), isError: true, errorCode });
  emit('turn.started', { turnId: 't1' });
  // `t1` is still running, so both turns could claim the tool calls that follow.
  emit('turn.started', { turnId: 't2' });
  emit('tool.proposed', { ...toolCall('limit', 'legal_retrieval'), summary: '违约' });
  emit('tool.proposed', { ...toolCall('denied', 'web_search'), summary: '新闻' });
  emit('tool.proposed', { ...toolCall('late', 'kb_search'), summary: '案例' });
  emit('tool.started', toolCall('open', 'bash'));
  time.ms += 30;
  failed('limit', 'legal_retrieval', 'LEGAL_RETRIEVAL_TURN_LIMIT');
  failed('denied', 'web_search', 'WEB_SEARCH_DENIED');
  failed('late', 'kb_search', 'TOOL_TIMEOUT');
  // The end of this call comes before its start, so there is no time from which to measure a
  // duration.
  emit('tool.completed', { ...toolCall('unseen', 'present'), isError: false });
  emit('tool.started', toolCall('unseen', 'present'));
  time.ms += 30;
  // Ends the call `open`, which never got an end of its own, 60 ms after it started.
  emit('turn.failed', { turnId: 't2', code: 'X', message: '' });

  assert.deepEqual(view('t1')?.tools, [], 'tools belong to the later of two running turns');
  // The call that reached its limit has no row at all. A refused permission replaces the search
  // text with what the user can do, whereas a timeout keeps the search text. The late start of
  // `unseen` doesn't reopen its finished row.
  assert.deepEqual(
    view('t2')?.traceTimeline.map((row) => [row.callId, row.summary, row.status, row.durationMs]),
    [
      ['denied', '需要你的允许才能执行', 'failed', 30],
      ['late', '检索：案例', 'failed', 30],
      ['open', '', 'failed', 60],
      ['unseen', '', 'done', null],
    ],
  );
  // `tools` follows the events of the calls and not the end of the turn: `open` and `unseen` are
  // still running here, although their rows are finished. The call that reached its limit is also
  // listed.
  assert.deepEqual(
    view('t2')?.tools.map((tool) => [tool.callId, tool.phase]),
    [
      ['limit', 'failed'],
      ['denied', 'failed'],
      ['late', 'failed'],
      ['open', 'running'],
      ['unseen', 'running'],
    ],
  );
});

test('a cloud task stays with the turn that started it, and its stages after that turn are shown as done', () => {
  const { emit, turn, view } = createConversation();
  turn('t1');
  // No turn is running now, so the task is assigned to `t1`, which has just ended.
  emit('cloud.progress', { taskId: 'task', stage: 'a', title: '起草' });
  emit('turn.started', { turnId: 't2' });
  // The same `taskId` leads back to `t1`, although `t2` is running.
  emit('cloud.progress', { taskId: 'task', stage: 'b', title: '校对' });
  const stages = (turnId: string) => view(turnId)?.traceTimeline.map((row) => [row.summary, row.status]);
  // Both stages share one row, which shows the latest title. The row is done at once because its
  // turn is over.
  assert.deepEqual(stages('t1'), [['校对', 'done']]);
  assert.deepEqual(view('t1')?.cloudStages, ['起草', '校对']);
  assert.deepEqual(stages('t2'), []);
});

test('citations found later are added to the answer that needs them, even if the next turn is running', () => {
  const { emit, turn, view } = createConversation();
  turn('t1');
  emit('turn.started', { turnId: 't2' });
  // The task's id begins with `t1`, and the citations go to that turn. With an id such as `x`,
  // they would go to the running turn.
  emit('citations.attached', { taskId: 't1-cr-1', citations: [{ document_title: '民法典' }] });
  assert.deepEqual([view('t1')?.citations.length, view('t2')?.citations.length], [1, 0]);
});

test('after a request to stop, a turn shows no new text and can be cancelled without an end event', () => {
  const { projection, emit, view } = createConversation();
  for (const turnId of ['t1', 't2']) {
    emit('turn.started', { turnId });
    emit('answer.delta', { turnId, text: '前' });
    projection.noteCancelRequested(turnId);
    emit('answer.delta', { turnId, text: '后' });
    emit('thinking.delta', { turnId, text: '想' });
  }
  // Until an end arrives, the turn is still running and shows that it is stopping.
  assert.equal(view('t1')?.phaseSummary, '正在停止…');
  emit('turn.cancelled', { turnId: 't1' });
  assert.equal(projection.forceTerminalCancelled('t2'), true);
  // Nothing is left to cancel: `t1` got its event, `t2` was just ended by force, and `t3` never
  // existed.
  for (const turnId of ['t1', 't2', 't3']) assert.equal(projection.forceTerminalCancelled(turnId), false);
  assert.deepEqual(
    projection.views().map((each) => [each.status, each.answerText, each.thinkingText]),
    [
      ['cancelled', '前', ''],
      ['cancelled', '前', ''],
    ],
  );
});

test('a turn that completes despite a request to stop shows its complete answer', () => {
  const { projection, emit, view } = createConversation();
  for (const turnId of ['t1', 't2']) {
    emit('turn.started', { turnId });
    emit('answer.delta', { turnId, text: '可以解除，' });
    projection.noteCancelRequested(turnId);
    emit('answer.delta', { turnId, text: '但须先催告' });
    // The text that came after the request is held back but not lost, since the turn may still
    // complete.
    assert.equal(view(turnId)?.answerText, '可以解除，');
  }
  // Sent while the request is pending. The replacement must discard the visible text as well as
  // the text held back.
  emit('answer.replace', { turnId: 't2', text: '须先催告' });
  for (const turnId of ['t1', 't2']) {
    emit('answer.delta', { turnId, text: '。' });
    emit('turn.completed', { turnId });
  }
  // `t1` joins all three pieces, including the one that was hidden. `t2` has only the replacement
  // and the full stop after it.
  assert.deepEqual(
    [view('t1')?.answerText, view('t2')?.answerText],
    ['可以解除，但须先催告。', '须先催告。'],
  );
});

test('when a stopped or failed turn is sent again, the longer of the cached and the new answer is shown', () => {
  // In the first row, the cached 6 characters beat the new 4. A completed turn shows its new
  // answer even if that is shorter. In the last row, the cached answer belongs to another turn, so
  // its length doesn't matter.
  const cases: [kept: string, keptFor: string, told: string, end: string, shown: string][] = [
    ['云端写了很多', 't1', '交给云端', 'turn.cancelled', '云端写了很多'],
    ['云端写了很多', 't1', '交给云端', 'turn.failed', '云端写了很多'],
    ['云端写了很多', 't1', '答案', 'turn.completed', '答案'],
    ['短', 't1', '交给云端', 'turn.cancelled', '交给云端'],
    ['另一个问题的回答', 't0', '交给云端', 'turn.cancelled', '交给云端'],
  ];
  for (const [answerText, keptFor, text, end, shown] of cases) {
    const { projection, emit, view } = createConversation();
    projection.applyRestoredTerminal(
      restoredTurn(0, { status: 'cancelled', turnId: `restored:${keptFor}`, answerText }),
    );
    emit('turn.started', { turnId: 't1' });
    emit('answer.delta', { turnId: 't1', text });
    emit(end, { turnId: 't1', ...(end === 'turn.failed' && { code: 'X', message: '' }) });
    assert.equal(view('t1')?.answerText, shown, `${answerText} ${keptFor} ${end}`);
  }
});

test('a notice about citations stays if its completed turn is sent again without the notice', () => {
  // The cached notice fills in only for the same turn, and only if that turn completes without a
  // notice of its own. A cancelled turn shows none.
  for (const [keptFor, end, notice] of [
    ['t1', { type: 'turn.completed' }, '请核对引用'],
    ['t1', { type: 'turn.completed', gateNotice: '有 1 处引用未核验' }, '有 1 处引用未核验'],
    ['t1', { type: 'turn.cancelled' }, null],
    ['t0', { type: 'turn.completed' }, null],
  ] as const) {
    const { projection, emit, view } = createConversation();
    const turnId = `restored:${keptFor}`;
    projection.applyRestoredTerminal(restoredTurn(0, { turnId, citationGateNotice: '请核对引用' }));
    const { type, ...fields } = end;
    emit('turn.started', { turnId: 't1' });
    emit(type, { turnId: 't1', ...fields });
    assert.equal(view('t1')?.citationGateNotice, notice);
  }
});

test('when a turn is sent again, the notice about missing files is updated and the one about citations stays', () => {
  // The two kinds of notice may be combined in one text, one per line. The table below checks that
  // they are told apart again.
  const unchecked = '有 1 处引用未核验';
  const missing = (name: string) => `没有交付《${name}》。可以请助手再交付一次`;
  // A notice about missing files is dropped unless the new end repeats it, because the files may
  // have been delivered since. In the last row, the line about citations is in both texts and must
  // not appear twice.
  for (const [kept, gateNotice, shown] of [
    [`${unchecked}\n${missing('甲.md')}`, undefined, unchecked],
    [missing('甲.md'), undefined, null],
    [`${unchecked}\n${missing('甲.md')}`, missing('乙.md'), `${unchecked}\n${missing('乙.md')}`],
    [unchecked, `${unchecked}\n${missing('乙.md')}`, `${unchecked}\n${missing('乙.md')}`],
  ] as const) {
    const { projection, emit, view } = createConversation();
    projection.applyRestoredTerminal(restoredTurn(0, { turnId: 'restored:t1', citationGateNotice: kept }));
    emit('turn.started', { turnId: 't1' });
    // Leaves the field out if there is no notice, instead of sending it as undefined.
    emit('turn.completed', { turnId: 't1', ...(gateNotice && { gateNotice }) });
    assert.equal(view('t1')?.citationGateNotice, shown);
  }
});

test('turns that the engine sends again replace the turns from the cache', () => {
  const inOrder = createConversation();
  for (const index of [0, 1, 2])
    inOrder.projection.applyRestoredTerminal(
      restoredTurn(index, {
        answerText: `旧${index}`,
        thinkingSteps: ['想'],
        citations: [{ document_title: '民法典' }],
      }),
    );
  // These ids contain no position, so the turns take the places of the cached ones in order: `a`
  // replaces the first and `b` the second.
  inOrder.turn('a');
  inOrder.turn('b', '新');
  // `a` was sent without text and keeps the cached answer, while `b` shows its new one. Both keep
  // the cached thinking steps.
  assert.deepEqual(
    inOrder.projection
      .views()
      .map((view) => [view.turnId, view.answerText, view.restoredThinkingSteps.length]),
    [
      ['a', '旧0', 1],
      ['b', '新', 1],
      ['restored:2', '旧2', 1],
    ],
  );
  // Takes the place of the last cached turn and inherits its citation. One of the two citations
  // that follow is the same, so the result is 2 and not 3.
  inOrder.emit('turn.started', { turnId: 'c' });
  inOrder.emit('citations.attached', {
    taskId: 'x',
    citations: [{ document_title: '民法典' }, { document_title: '刑法' }],
  });
  // No cached turn is left to replace, so this one is added without any citations.
  inOrder.turn('d');
  assert.deepEqual(
    inOrder.projection.views().map((view) => [view.turnId, view.citations.length]),
    [
      ['a', 1],
      ['b', 1],
      ['c', 2],
      ['d', 0],
    ],
  );

  // Only the newest turns of a long conversation are sent again. The numbers in their ids tell their positions.
  const lateConversation = createConversation();
  for (const index of [0, 1, 2, 3]) lateConversation.projection.applyRestoredTerminal(restoredTurn(index));
  // The numbers start at 1 and the indexes at 0: turn 3 replaces index 2, turn 4 replaces index 3,
  // and turn 5 is new. Replacing in order would wrongly start at index 0.
  for (const turnId of ['s:turn:3', 's:turn:4', 's:turn:5']) lateConversation.turn(turnId);
  assert.deepEqual(
    lateConversation.projection.views().map((view) => view.turnId),
    ['restored:0', 'restored:1', 's:turn:3', 's:turn:4', 's:turn:5'],
  );
});

test('a turn replaces its own copy from the cache, and a new turn follows the cached ones', () => {
  // In the first case, turn 2 must not replace turn 1, although that is the only one in the cache.
  // In the last case, turns 5 and 6 are cached at indexes 1 and 2, so they can be found by their
  // ids but not by their positions.
  for (const [kept, told, expected] of [
    [[1], [2], ['restored:s:turn:1', 's:turn:2']],
    [
      [1, 2, 3],
      [3, 4],
      ['restored:s:turn:1', 'restored:s:turn:2', 's:turn:3', 's:turn:4'],
    ],
    [
      [1, 5, 6],
      [5, 6, 7],
      ['restored:s:turn:1', 's:turn:5', 's:turn:6', 's:turn:7'],
    ],
  ]) {
    const { projection, turn } = createConversation();
    for (const [index, number] of kept.entries())
      projection.applyRestoredTerminal(restoredTurn(index, { turnId: `restored:s:turn:${number}` }));
    for (const number of told) turn(`s:turn:${number}`);
    assert.deepEqual(
      projection.views().map(({ turnId }) => turnId),
      expected,
    );
  }
});

test('a turn keeps its cached answer and tool calls if the engine sends only its end again', () => {
  // Mentions a number of files, which brings up the notice about missing evidence unless the turn
  // has used a tool that looks at files.
  const words = '以上是 3 个文件的意见。';
  const opinion = `合同无效。\n\n${words}`;
  const read = { ...toolCall('c1', 'workspace_read'), phase: 'completed' } as const;
  // The cached answer is kept if its turn completed and it ends with the words that are sent
  // again. In the second and third rows one of these conditions fails, but the cached tool call
  // still prevents the notice. In the last row, the tool call belongs to another turn.
  for (const [keptFor, status, answerText, shown, notice] of [
    ['t1', 'completed', opinion, opinion, null],
    ['t1', 'completed', `${opinion}此外无他。`, words, null],
    ['t1', 'failed', `先看合同。${words}`, words, null],
    ['t0', 'completed', opinion, words, DSH_NO_EVIDENCE_ANSWER_NOTICE],
  ] as const) {
    const { projection, turn, view } = createConversation();
    const turnId = `restored:${keptFor}`;
    projection.applyRestoredTerminal(restoredTurn(0, { turnId, status, answerText, tools: [read] }));
    turn('t1', words);
    assert.deepEqual([view('t1')?.answerText, view('t1')?.noEvidenceNotice], [shown, notice]);
  }
});

test('currentViews shows every change and returns the same object for an unchanged turn', () => {
  const { projection, emit, turn } = createConversation();
  projection.applyRestoredTerminal(restoredTurn(0, { answerText: '旧' }));
  turn('a', '甲');
  turn('b', '乙');
  const [first] = projection.currentViews();
  // The order matters: the first four changes concern `b`, and `c` has to start before the others
  // can apply to it. `noteCancelRequested` reports no success, so `?? true` lets it pass the same
  // check.
  const changes = [
    () => emit('citations.attached', { taskId: 'x', citations: [{ document_title: '民法典' }] }),
    () => emit('artifact.created', { artifact: { artifactId: 'f', uri: 'artifact://local/w/f' } }),
    () => projection.applyRestoredTerminal(restoredTurn(1, { turnId: 'b', thinkingText: '想' })),
    () => projection.noteDshAgentGateTerminal('b', 'partial'),
    () => emit('turn.started', { turnId: 'c' }),
    () => emit('answer.delta', { turnId: 'c', text: '丙' }),
    () => emit('tool.started', toolCall('c1', 'legal_retrieval')),
    () => projection.noteCancelRequested('c') ?? true,
    () => projection.forceTerminalCancelled('c'),
  ];
  // Compares with the views before the change, to see that it shows, and with freshly built ones,
  // to see that nothing else is outdated. The last check is for the identical object, because `a`
  // is never changed.
  for (const change of changes) {
    const before = projection.currentViews();
    assert.equal(change(), true);
    assert.notDeepEqual(projection.currentViews(), before, String(change));
    assert.deepEqual(projection.currentViews(), projection.views(), String(change));
    assert.equal(projection.currentViews()[0], first);
  }
});

test('a turn from the cache ends a running turn, fills gaps in a finished one, or is added', () => {
  const { projection, emit, view } = createConversation();
  // Contains a blank step and 45 others to test the limit of 40, and 60 citations, which must all
  // be kept.
  const completeTurn = {
    answerText: '答',
    thinkingSteps: [' ', ...Array.from({ length: 45 }, (_, index) => `第${index}步`)],
    citations: Array.from({ length: 60 }, (_, index) => ({ document_title: `法${index}` })),
    thinkingText: '看 /a/b.txt',
    thinkingElapsedMs: 9,
    citationGateNotice: '请核对',
    failureCode: 'X',
    failureMessage: '错',
  };
  emit('turn.started', { turnId: 't1' });
  emit('answer.delta', { turnId: 't1', text: '半' });
  emit('tool.started', toolCall('c', 'bash'));
  // The running turn takes the cached status but keeps the text it has received, and the row of
  // its open tool call fails.
  assert.equal(projection.applyRestoredTerminal(restoredTurn(0, { turnId: 't1', status: 'failed' })), true);
  assert.deepEqual(
    [view('t1')?.status, view('t1')?.answerText, view('t1')?.traceTimeline[0].status],
    ['failed', '半', 'failed'],
  );
  assert.equal(projection.applyRestoredTerminal(restoredTurn(0, { turnId: 't1', ...completeTurn })), true);
  // The first call filled all the gaps it could, so the same data changes nothing now.
  assert.equal(projection.applyRestoredTerminal(restoredTurn(0, { turnId: 't1', ...completeTurn })), false);
  assert.equal(
    projection.applyRestoredTerminal(restoredTurn(99, { status: 'failed', ...completeTurn })),
    true,
  );
  // Added last, but shown first.
  assert.equal(projection.applyRestoredTerminal(restoredTurn(0)), true);

  const views = projection.views();
  // `t1` keeps its own partial answer and doesn't take over the failure code. The turn with index
  // 99 had no match, so it shows everything from the cache.
  assert.deepEqual(
    views.map((each) => [each.turnId, each.answerText, each.failureCode]),
    [
      ['restored:0', '', null],
      ['t1', '半', null],
      ['restored:99', '答', 'X'],
    ],
  );
  // Blank steps are removed before the limit is applied, so the list begins with step 0 and not
  // with the blank one.
  for (const filled of views.slice(1))
    assert.deepEqual(
      [
        filled.restoredThinkingSteps.length,
        filled.restoredThinkingSteps[0],
        filled.citations.length,
        filled.thinkingText,
        filled.thinkingElapsedMs,
        filled.citationGateNotice,
      ],
      [40, '第0步', 60, '看 b.txt', 9, '请核对'],
    );
  // These change one field of a valid turn, except `null`, which is passed as it is.
  const refused = [null, { status: 'streaming' }, { index: -1 }, { index: Number.NaN }, { turnId: '' }];
  for (const change of refused)
    assert.equal(projection.applyRestoredTerminal(change && { ...restoredTurn(1), ...change }), false);
});

test('an answer about files that its turn has not looked at gets one notice and one audit record', () => {
  const { projection, audits, emit, turn, view } = createConversation();
  turn('t1', '共有 3 个文件');
  // The same answer comes again from the cache. It must not cause a second audit record.
  projection.applyRestoredTerminal(restoredTurn(0, { turnId: 't1', answerText: '共有 3 个文件' }));
  emit('turn.started', { turnId: 't2' });
  emit('tool.completed', { ...toolCall('c', 'workspace_list'), isError: false });
  emit('answer.delta', { turnId: 't2', text: '共有 3 个文件' });
  emit('turn.completed', { turnId: 't2' });
  assert.equal(view('t1')?.noEvidenceNotice, DSH_NO_EVIDENCE_ANSWER_NOTICE);
  // The notice is shown in addition to the answer, which stays unchanged.
  assert.equal(view('t1')?.answerText, '共有 3 个文件');
  assert.equal(view('t2')?.noEvidenceNotice, null);
  // The cached copy of `t2` includes its tool calls, so it still counts as having looked at the
  // files.
  projection.applyRestoredTerminal({ ...restoredTurn(0), ...view('t2'), turnId: 'restored:t2' });
  assert.equal(view('restored:t2')?.noEvidenceNotice, null);
  const record = { type: 'no-evidence-answer-replaced', turnId: 't1', signals: ['file-count'] };
  assert.deepEqual([audits, projection.auditRecords()], [[record], [record]]);
});

test('a later result of the citation check does not replace the first one', () => {
  const { projection, turn, view } = createConversation();
  turn('t1');
  const results = ['failed', 'partial', 'completed', 'partial'].map((terminal) =>
    projection.noteDshAgentGateTerminal('t1', terminal),
  );
  // `failed` is no valid result here, even as the first one. Once `partial` is stored, `completed`
  // is refused, but reporting `partial` again succeeds.
  assert.deepEqual(results, [false, true, false, true]);
  // A turn that doesn't exist can't store a result.
  assert.equal(projection.noteDshAgentGateTerminal('t2', 'partial'), false);
  assert.equal(view('t1')?.gateTerminal, 'partial');
});

test('thousands of events are processed quickly, and the thinking text is cut at its limit', async () => {
  const { projection, emit, view } = createConversation();
  emit('turn.started', { turnId: 't1' });
  // Sends 10,000 pieces of 20 characters, 200,000 in all, and starts as many tool calls. No view
  // is read in the loop, so the time is that of applying the events.
  const spentMs = await measureProcessorMs(() => {
    for (let index = 0; index < 10_000; index += 1) {
      emit('thinking.delta', { turnId: 't1', text: '思考的文字'.repeat(4) });
      emit('tool.started', toolCall(`c${index}`, 'bash'));
    }
  });
  // The limit is 8,000 characters, 5 times 1,600, followed by an ellipsis.
  assert.equal(view('t1')?.thinkingText, `${'思考的文字'.repeat(1600)}…`);
  assert.equal(view('t1')?.tools.length, 10_000);
  // The start of the turn and two events in each of the 10,000 rounds. Text beyond the limit isn't
  // shown, but its events are still consumed.
  assert.equal(projection.consumedCount, 20_001);
  // Sanitizing the thinking at every event, or searching all earlier calls, would take many times as long.
  assert.ok(spentMs < 3000, `${spentMs} ms`);
});
