/*
 * Feeds hand-made engine records, live frames and snapshots into the subscription pipeline and
 * checks what comes out: projected events, running-turn counts, timers and log lines. Most tests
 * open a pipeline with recording callbacks, send it input in a chosen order, and then fold the
 * collected events into page views with the same projection a page would use. Comparing views
 * instead of raw events lets two different input paths count as equal when the reader sees the
 * same turn. No real clock runs: times are derived from sequence numbers, and timers fire only
 * when a test fires them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createDshMessageProjection } from '#shared/messageProjection.ts';
import type { DshProjectedEventDto } from '#shared/protocol/eventFields.ts';
import { isDshProjectedEventDto } from '#shared/protocol/projectedEvents.ts';
import { parseWireSnapshot } from './adapter.ts';
import { createSubscriptionEventPipeline, type SubscriptionPipelineOptions } from './subscriptionPipeline.ts';
import { firstTurnNumber } from './turnId.ts';

const SESSION = 'dshs_1';

/**
 * Serves as the handle that the pipeline gets back from `setTimer`, so a test can read the
 * requested delay and run the callback by hand.
 */
interface Timer {
  readonly delayMs: number;
  readonly fire: () => void;
}

/**
 * Opens a pipeline whose callbacks write into the returned arrays. The caller's options are spread
 * last, so a test that passes its own `onEvents` replaces the recorder, and `events` and
 * `replayed` then stay empty. The arrays are shared with the callbacks: empty them in place with
 * `length = 0`, because a new array would no longer be filled.
 */
function openPipeline(options: Partial<SubscriptionPipelineOptions> = {}) {
  const events: DshProjectedEventDto[] = [];
  const replayed: DshProjectedEventDto[] = [];
  const timers = new Set<Timer>();
  const log: string[] = [];
  const runningCounts: number[] = [];
  const pipeline = createSubscriptionEventPipeline({
    sessionId: SESSION,
    logger: { info: (line) => log.push(line), warn: (line) => log.push(line) },
    onEvents: (slice, delivery) => {
      // Each delivery must hold at least one event, and each event must pass the shared protocol
      // check. A failure here throws inside the pipeline call that caused it.
      assert.ok(slice.length > 0 && slice.every(isDshProjectedEventDto), JSON.stringify(slice));
      events.push(...slice);
      if (delivery.replayed) replayed.push(...slice);
    },
    onRunningTurnsChange: (count) => runningCounts.push(count),
    setTimer: (delayMs, fire) => {
      const timer = { delayMs, fire };
      // The set holds the timers that were set and not cleared, so its size tells whether the
      // watchdog is armed. Firing a timer doesn't remove it.
      timers.add(timer);
      return timer;
    },
    clearTimer: (timer) => timers.delete(timer as Timer),
    ...options,
  });
  return { pipeline, ...pipeline.handlers, events, replayed, timers, log, runningCounts };
}

/**
 * Builds one durable engine record. The default time is the sequence number in seconds, so record
 * 50 has the time 50000; the expected start times in later tests rely on this.
 */
function durable(seq: number, type: string, data: unknown = {}, time = seq * 1000) {
  return { type, seq, time, data };
}

/**
 * Wraps records in the form of an engine snapshot. `stream` is the unfinished output of the active
 * attempt, which the pipeline reads as the live baseline. `more` is spread last, so it can add
 * `hasMore` or replace a field.
 */
function createSnapshot(events: readonly object[], stream: readonly object[] = [], more: object = {}) {
  const records = events.map((event) => ({ event }));
  return {
    type: 'snapshot',
    cursor: events.length,
    records,
    assistantStream: { activeAttempt: { stream } },
    ...more,
  };
}

/** Returns the turns as a page shows them. Fails if the page refuses an event. */
function viewOf(events: readonly DshProjectedEventDto[]) {
  // The constant trace clock keeps the time of the test run out of the views, so views from two
  // pipelines can be compared with `deepEqual`.
  const projection = createDshMessageProjection({ sessionId: SESSION, traceClock: () => 0 });
  assert.equal(projection.applyAll(events), events.length);
  return projection.views();
}

/** Returns the engine's messages for a turn with two steps. The first attempt of the first step fails. */
function recordTurn() {
  // Each item holds either a durable record or a live frame, in the order in which they happen. A
  // record's sequence number is its index in this list, so frames leave gaps: records 0 and 1 are
  // followed by four frames, and the next record gets number 6.
  const recordedItems: { event?: ReturnType<typeof durable>; frame?: object }[] = [];
  let time = 1000;
  const nextTime = () => {
    time += 10;
    return time;
  };
  const record = (type: string, data: object = {}) => {
    recordedItems.push({ event: durable(recordedItems.length, type, data, nextTime()) });
  };
  const attempt = (
    step: number,
    attemptId: string,
    thinking: string[],
    answer: string[],
    failure?: object,
  ) => {
    // Thinking comes before the answer, and each chunk takes its time before the attempt's record
    // does, so times rise in list order.
    const chunks = [
      ...thinking.map((text) => ({ type: 'reasoning-delta', text })),
      ...answer.map((text) => ({ type: 'text-delta', text })),
    ].map((chunk) => ({ type: 'chunk', time: nextTime(), chunk }));
    // The same chunks are used twice: as live frames with an attempt id, and without the id inside
    // the stored stream of the attempt record.
    for (const chunk of chunks) recordedItems.push({ frame: { ...chunk, attemptId } });
    const reason = failure ? { kind: 'error', failure } : { kind: 'stop' };
    const stream = [...chunks, { type: 'chunk', chunk: { type: 'finish', reason } }];
    record('assistant/attempt', { turn: 1, step, stream });
    // A failed attempt leaves no message record. That is why its thinking, 先查, appears in the
    // expected turn while its answer text, 我来检, does not.
    if (!failure)
      record('assistant/message', { turn: 1, step, content: [{ type: 'text', text: answer.join('') }] });
  };
  record('turn/start', { turn: 1 });
  record('user/message', { id: 'm1', source: { kind: 'user' } });
  attempt(1, 'a1', ['先', '查'], ['我来', '检'], { code: 'TIMEOUT', message: 'timed out' });
  attempt(1, 'a2', ['再', '查'], ['我来', '检索']);
  record('tool/call', { callId: 'c1', toolId: 'legal_retrieval', arguments: { query: '违约金' } });
  record('tool/result', { callId: 'c1', isError: false });
  attempt(2, 'a3', ['据', '此'], ['违约金', '过高', '。']);
  record('turn/end', { reason: { kind: 'stop' } });
  return recordedItems;
}

test('a turn looks the same when it is followed live, loaded later, or interrupted by a reconnect', () => {
  const recordedItems = recordTurn();
  // Keeps only the durable records of the first `end` items, since a frame item maps to an empty
  // list.
  const recordsBefore = (end: number) => recordedItems.slice(0, end).flatMap(({ event }) => event ?? []);
  // Sends the items from `from` up to, but not including, `end` as live input. Without `end` it
  // goes on to the last item.
  const replayTo = (to: ReturnType<typeof openPipeline>, from: number, end?: number) => {
    for (const { event, frame } of recordedItems.slice(from, end)) {
      if (event) to.onEvent(event);
      if (frame) to.onAssistantStream(frame);
    }
  };

  const replayedAtOnce = openPipeline();
  replayedAtOnce.onSnapshot(createSnapshot(recordsBefore(recordedItems.length)));
  const expected = viewOf(replayedAtOnce.events);
  assert.partialDeepStrictEqual(expected, [
    { status: 'completed', answerText: '违约金过高。', thinkingText: '先查再查据此' },
  ]);
  // Everything read from a first snapshot must be marked as replayed.
  assert.deepEqual(replayedAtOnce.replayed, replayedAtOnce.events);
  assert.deepEqual(replayedAtOnce.runningCounts, [1, 0]);

  // Tries a reconnect at each possible point, including before the first item and after the last.
  // The recording has 23 items, so the loop runs 24 times.
  for (let itemCount = 0; itemCount <= recordedItems.length; itemCount += 1) {
    const live = openPipeline();
    live.onSnapshot(createSnapshot([]));
    replayTo(live, 0, itemCount);
    // Frames after the last record are in no record yet, so they form the baseline. With four
    // items, records 0 and 1 are followed by frames 2 and 3, and the baseline is those two frames.
    // If there is no record, the index is -1 and the slice starts at 0.
    const lastRecord = recordedItems.slice(0, itemCount).findLastIndex(({ event }) => event);
    const baseline = recordedItems.slice(lastRecord + 1, itemCount).flatMap(({ frame }) => frame ?? []);
    const snapshot = createSnapshot(recordsBefore(itemCount), baseline);
    // For `live` this is the second snapshot, so its baseline is reconciled with the text already
    // shown. For `opened` the same snapshot is the first, and its baseline is fed in frame by
    // frame.
    live.onSnapshot(snapshot);
    const opened = openPipeline();
    opened.onSnapshot(snapshot);
    // Before the first item there is no turn in either view, so both values can be undefined.
    const [shown, fresh] = [live, opened].map(({ events }) => viewOf(events).at(0));
    assert.equal(shown?.thinkingText, fresh?.thinkingText);
    // The answers are compared only while an attempt is in progress and the newly opened pipeline
    // shows text. At other points the followed page may still show something else, and only the
    // view at the end of the turn has to match.
    if (baseline.length > 0 && fresh?.answerText) assert.equal(shown?.answerText, fresh.answerText);
    replayTo(live, itemCount);
    assert.deepEqual(viewOf(live.events), expected, `reconnected after ${itemCount} items`);
    // The first snapshot was empty and the second repeats records that were already seen live, so
    // nothing may be delivered as replayed.
    assert.deepEqual(live.replayed, []);
  }
});

test('after a second attempt has begun, live text isn’t shown until the next step', () => {
  const { onSnapshot, onEvent, onAssistantStream, events, log } = openPipeline();
  const sendText = (attemptId: string | undefined, text: string) =>
    onAssistantStream({ type: 'chunk', attemptId, chunk: { type: 'text-delta', text } });
  onSnapshot(createSnapshot([durable(1, 'turn/start')], [{ type: 'text-chunks', texts: ['甲'] }]));
  sendText('a', '乙');
  // Packed text is accepted from a baseline, as with 甲 above, but a live frame is shown only if
  // its type is `chunk`.
  onAssistantStream({ type: 'text-chunks', attemptId: 'a', texts: ['packed runs count in a baseline only'] });
  // The id `b` starts the suppression. After that, neither the old id nor a missing id lifts it,
  // and the switch is logged just once.
  for (const attemptId of ['b', 'a', undefined]) sendText(attemptId, 'held back');
  // A tool result ends the step and clears the known attempt, so the next frame from `b` counts as
  // a first attempt and is shown.
  onEvent(durable(2, 'tool/result'));
  sendText('b', '丙');
  assert.equal(viewOf(events)[0].answerText, '甲乙丙');
  assert.deepEqual(log, [
    'projection live attempt switched; live delta suppressed until turn terminal',
    'projection live attempt context released at tool/result (agent loop step boundary)',
  ]);
});

test('after a reconnect, new text replaces the answer of an attempt that has failed', () => {
  const { onSnapshot, onAssistantStream, events } = openPipeline();
  const start = [durable(1, 'turn/start')];
  const chunk = (type: string, text: string) => ({ type: 'chunk', chunk: { type, text } });
  onSnapshot(createSnapshot(start, [chunk('text-delta', '旧')]));
  // The second baseline has thinking but no answer, so the old answer belongs to an attempt that
  // is over. The next text must give 新, not 旧新.
  onSnapshot(createSnapshot(start, [chunk('reasoning-delta', '想')]));
  onAssistantStream(chunk('text-delta', '新'));
  assert.partialDeepStrictEqual(viewOf(events), [{ answerText: '新', thinkingText: '想' }]);
});

test('turns keep their numbers even if only the newest records of the session are read', () => {
  // The engine numbers these turns 11 to 13, while their positions are 1 to 3, so the results show
  // which numbering was used.
  const turns = [1, 2, 3].flatMap((turn) => [
    durable(turn * 2, 'turn/start', { turn: turn + 10 }),
    durable(turn * 2 + 1, 'turn/end'),
  ]);
  // Returns the numbers of all started turns. `kept` goes both to the pipeline and to
  // `firstTurnNumber`, because the number must belong to the first turn that is really read.
  // Without `numbered`, counting starts at 1.
  const startedTurnNumbers = (snapshot: object, kept: number, numbered = true) => {
    const { onSnapshot, onEvent, events } = openPipeline({ maxSnapshotRecords: kept });
    const parsed = parseWireSnapshot(snapshot);
    assert.ok(parsed);
    onSnapshot(snapshot, numbered ? firstTurnNumber(parsed, kept) : undefined);
    onEvent(durable(90, 'turn/start'));
    // Reads the snapshot again with a number that doesn't fit. Known turns must not be renumbered,
    // and the next start must continue the count.
    onSnapshot(snapshot, 1);
    onEvent(durable(91, 'turn/start'));
    return viewOf(events).map((turn) => Number(turn.turnId.split(':').at(-1)));
  };
  assert.deepEqual(startedTurnNumbers(createSnapshot(turns), 1000), [1, 2, 3, 4, 5]);
  assert.deepEqual(startedTurnNumbers(createSnapshot(turns), 2), [3, 4, 5]);
  assert.deepEqual(startedTurnNumbers(createSnapshot(turns), 2, false), [1, 2, 3]);
  // With `hasMore`, earlier turns are absent from the snapshot and positions can't be counted, so
  // the engine's own number 13 is used.
  assert.deepEqual(startedTurnNumbers(createSnapshot(turns, [], { hasMore: true }), 2), [13, 14, 15]);
  // The turn's start is cut off, so its number comes from the `turn` field of a later record; the
  // step number 40 must not be mistaken for it.
  const endOfTurn = [durable(1, 'step/end', { turn: 7, step: 40 }), durable(2, 'turn/end')];
  assert.deepEqual(startedTurnNumbers(createSnapshot(endOfTurn, [], { hasMore: true }), 1000), [7, 8, 9]);
});

test('a turn with more records than the limit is still read from its start and keeps its number', () => {
  const records = [
    durable(1, 'turn/start', { turn: 11 }),
    durable(2, 'turn/end'),
    durable(3, 'turn/start', { turn: 12 }),
    durable(4, 'assistant/message', { content: [{ type: 'text', text: '先查' }] }),
    ...[5, 6].map((seq) => durable(seq, 'step/end')),
  ];
  const describeFollowedTurns = (snapshot: object) => {
    const { onSnapshot, onEvent, events } = openPipeline({ maxSnapshotRecords: 2 });
    const parsed = parseWireSnapshot(snapshot);
    assert.ok(parsed);
    onSnapshot(snapshot, firstTurnNumber(parsed, 2));
    // This message goes to the turn that is running after the snapshot. It replaces 先查 if turn 2
    // is still open, changes nothing if no turn is open, and otherwise belongs to turn 3.
    onEvent(durable(8, 'assistant/message', { content: [{ type: 'text', text: '答' }] }));
    return viewOf(events).map(({ turnId, answerText }) => `${turnId.split(':').at(-1)} ${answerText}`);
  };
  assert.deepEqual(describeFollowedTurns(createSnapshot(records)), ['2 答']);
  assert.deepEqual(describeFollowedTurns(createSnapshot(records, [], { hasMore: true })), ['12 答']);
  const ended = [...records, durable(7, 'turn/end')];
  assert.deepEqual(describeFollowedTurns(createSnapshot(ended)), ['2 先查']);
  // The two newest records are the end of turn 2 and the start of turn 3, yet turn 2 keeps its
  // answer because reading goes back to its start.
  assert.deepEqual(describeFollowedTurns(createSnapshot([...ended, durable(9, 'turn/start')])), [
    '2 先查',
    '3 答',
  ]);
});

test('a turn is started exactly once if its start is missing from the snapshot', () => {
  // Each argument is one snapshot, so a second argument stands for a reconnect. The live end and
  // start that follow show whether exactly one turn was open.
  const describeTurns = (...snapshots: (readonly object[])[]) => {
    const { onSnapshot, onEvent, events } = openPipeline();
    for (const records of snapshots) {
      const snapshot = createSnapshot(records, [], { hasMore: true });
      const parsed = parseWireSnapshot(snapshot);
      assert.ok(parsed);
      onSnapshot(snapshot, firstTurnNumber(parsed));
    }
    onEvent(durable(98, 'turn/end'));
    onEvent(durable(99, 'turn/start', { turn: 8 }));
    return viewOf(events).map(({ turnId, status, startedAtMs }) =>
      [turnId.split(':').at(-1), status, startedAtMs].join(' '),
    );
  };
  // The real start is missing, so the added start takes the time of the first record that was
  // read, 50000.
  const within = [durable(50, 'tool/result'), durable(51, 'step/end', { turn: 7, step: 40 })];
  const later = [durable(60, 'step/start', { turn: 7, step: 41 })];
  const next = '8 streaming 99000';
  assert.deepEqual(describeTurns(within), ['7 completed 50000', next]);
  assert.deepEqual(describeTurns(within, later), ['7 completed 50000', next]);
  assert.deepEqual(describeTurns([durable(40, 'turn/start', { turn: 7 })], later), [
    '7 completed 40000',
    next,
  ]);
  const ended = [...within, durable(52, 'turn/end', { turn: 7 })];
  assert.deepEqual(describeTurns(ended), ['7 completed 50000', next]);
  // The end at 50 belongs to a turn without any number, so that turn isn't shown. The first
  // visible turn starts at 51000 from its own record.
  const behind = [durable(50, 'turn/end'), durable(51, 'turn/start', { turn: 7 })];
  assert.deepEqual(
    describeTurns(behind),
    ['7 completed 51000', next],
    'no start is added if only the next turn has a number',
  );
});

test('the running turns fail if the model doesn’t answer after the last retry', () => {
  const exhausted = { mode: 'normal', retry: 3, maxRetries: 3, delayMs: 2000 };
  const chunk = (attemptId: string, type: string) => ({
    type: 'chunk',
    attemptId,
    chunk: { type, text: 'x' },
  });
  const openArmedPipeline = () => {
    const subscription = openPipeline();
    subscription.onSnapshot(createSnapshot([durable(1, 'turn/start'), durable(2, 'assistant/message')]));
    // Makes `a` the known attempt, so a later frame from `b` is held back and still has to count
    // as a sign of life.
    subscription.onAssistantStream(chunk('a', 'text-delta'));
    subscription.onEvent(durable(3, 'llm/retry', exhausted));
    subscription.onEvent(durable(4, 'llm/retry', exhausted));
    // The delay is the engine's own wait of 2000 plus the default grace of 90000. The second retry
    // replaces the first timer, so only one is left.
    assert.deepEqual(
      [...subscription.timers].map(({ delayMs }) => delayMs),
      [92_000],
    );
    return subscription;
  };
  // Each of these inputs must stop the timer, even when it shows nothing on the page: the
  // held-back text, the repeated record and the tool call without data are examples.
  const signs: [name: string, give: (subscription: ReturnType<typeof openPipeline>) => void][] = [
    ['held-back answer', ({ onAssistantStream }) => onAssistantStream(chunk('b', 'text-delta'))],
    ['reasoning', ({ onAssistantStream }) => onAssistantStream(chunk('a', 'reasoning-delta'))],
    ['a tool call in writing', ({ onAssistantStream }) => onAssistantStream(chunk('a', 'tool-call-delta'))],
    ['known record', ({ onEvent }) => onEvent(durable(2, 'assistant/message'))],
    ['unreadable tool call', ({ onEvent }) => onEvent(durable(5, 'tool/call', null))],
    ['tool result', ({ onEvent }) => onEvent(durable(5, 'tool/result'))],
    ['baseline', ({ onSnapshot }) => onSnapshot(createSnapshot([], [{ type: 'text-chunks', texts: ['x'] }]))],
    ['end', ({ onEvent }) => onEvent(durable(5, 'turn/end'))],
    ['dispose', ({ pipeline }) => pipeline.dispose()],
  ];
  for (const [name, sendSign] of signs) {
    // Each sign needs its own armed pipeline, since the sign before it has already stopped the
    // timer.
    const subscription = openArmedPipeline();
    sendSign(subscription);
    assert.equal(subscription.timers.size, 0, name);
  }

  const { onEvent, onAssistantStream, pipeline, timers, events } = openArmedPipeline();
  // None of the next five inputs proves that the model answers turn 1: another turn starts and
  // ends, an attempt is empty, a stream finishes with an error, and the host adds text of its own.
  // The timer must survive them all.
  onEvent(durable(5, 'turn/start'));
  onEvent(durable(6, 'turn/end'));
  onEvent(durable(7, 'assistant/attempt', { stream: [] }));
  onAssistantStream({ type: 'chunk', chunk: { type: 'finish', reason: { kind: 'error' } } });
  pipeline.applyCloudDelegateDelta({ taskId: 't', sequence: 1, text: 'x' });
  for (const timer of timers) timer.fire();
  assert.partialDeepStrictEqual(events.at(-1), {
    type: 'turn.failed',
    turnId: `${SESSION}:turn:1`,
    code: 'DSH_GATEWAY_UNAVAILABLE',
    message: '模型网关暂时不可达，本轮回答未完成',
  });
  assert.equal(pipeline.runningTurns, 0);
});

test('the current turn doesn’t fail when old retries are read again', () => {
  const { onSnapshot, onEvent, timers } = openPipeline();
  const failedTurn = [
    durable(1, 'turn/start'),
    durable(2, 'llm/retry', { mode: 'normal', retry: 3, maxRetries: 3 }),
    durable(3, 'turn/end', { reason: { kind: 'error' } }),
  ];
  onSnapshot(createSnapshot(failedTurn));
  onEvent(durable(4, 'turn/start'));
  // Reading the old retry again can arm the timer against turn 2, which is now running. The
  // repeated end of turn 1 must stop it.
  onSnapshot(createSnapshot([...failedTurn, durable(4, 'turn/start')]));
  assert.equal(timers.size, 0);
});

test('the failure timer doesn’t start if more retries follow or no turn is running', () => {
  const { onEvent, timers, log } = openPipeline();
  onEvent(durable(1, 'llm/retry', { mode: 'normal', retry: 3, maxRetries: 3 }));
  onEvent(durable(2, 'turn/start'));
  log.length = 0;
  // The sequence number is taken from the log length, which grows with each retry, so the records
  // don't count as repeats. Missing numbers are logged as -1, and a maximum of 0 doesn't count as
  // used up.
  for (const data of [{ retry: 2, maxRetries: 3 }, { retry: 3, maxRetries: 0 }, {}])
    onEvent(durable(3 + log.length, 'llm/retry', { mode: 'normal', ...data }));
  onEvent(durable(20, 'llm/retry', { mode: 'always', retry: 9, maxRetries: 3 }));
  assert.equal(timers.size, 0);
  assert.deepEqual(
    log.filter((line) => line.startsWith('model')),
    [
      'model gateway retry observed (2/3); still within budget',
      'model gateway retry observed (3/0); still within budget',
      'model gateway retry observed (-1/-1); still within budget',
      'model gateway retry observed (unbounded policy); watchdog not armed',
    ],
  );
});

test('the host can mark all running turns as failed, or only those that started before a given time', () => {
  const { onSnapshot, pipeline, events, replayed, runningCounts } = openPipeline();
  const starts = [durable(1, 'turn/start', {}, 100), durable(2, 'turn/start', {}, 200)];
  // The third turn has no known start time. It is treated as later than any limit, so a call with
  // `startedBefore` leaves it running.
  onSnapshot(createSnapshot([...starts, { ...durable(3, 'turn/start'), time: null }]));
  replayed.length = 0;
  const failure = { code: 'DSH_RUNTIME_UNAVAILABLE', message: '本轮回答中断，可点击重新生成重试' };
  // Only the turn from 100 fails. The limit is exclusive, so the turn that started at exactly 200
  // goes on.
  assert.equal(pipeline.synthesizeTurnFailures({ ...failure, startedBefore: 200 }), 1);
  assert.partialDeepStrictEqual(replayed, [{ type: 'turn.failed', turnId: `${SESSION}:turn:1`, ...failure }]);
  assert.equal(pipeline.synthesizeTurnFailures(failure), 2);
  assert.equal(pipeline.synthesizeTurnFailures(failure), 0);
  assert.deepEqual(runningCounts, [1, 2, 3, 2, 1, 0]);
  // Failures without `startedBefore` are delivered as live events, so the replayed list still
  // holds only the first one.
  assert.equal(replayed.length, 1);
  assert.equal(events.length, 6);
});

test('questions, requests for permission and cloud results reach the page only once', () => {
  const { onEvent, pipeline, events, log } = openPipeline();
  const delta = { taskId: 't', sequence: 1, text: '云端' };
  // Without a running turn the text is refused and not remembered, because the same delta is
  // accepted once a turn has started.
  assert.equal(pipeline.applyCloudDelegateDelta(delta), false);
  onEvent(durable(1, 'turn/start'));
  // The inputs are functions so that the same list can be applied twice. The two artifacts share
  // an id but have different addresses, and both must get through.
  const inputs: (() => boolean)[] = [
    () => pipeline.applyCloudDelegateDelta(delta),
    () => pipeline.applyApprovalRequest({ approvalId: 'a', risk: 'low', summary: '读取文件' }),
    () =>
      pipeline.applyUserQuestionRequest({ questionId: 'q', questions: [{ id: '1', question: '继续？' }] }),
    () => pipeline.applyCloudDelegateArtifact({ artifactId: '1', uri: 'cloud-artifact://t/1' }),
    () => pipeline.applyCloudDelegateArtifact({ artifactId: '1', uri: 'cloud-artifact://u/1' }),
    () => pipeline.applyCloudDelegateCitations({ taskId: 't', citations: [{ document_title: '民法典' }] }),
    () => pipeline.applyCloudDelegateProgress({ taskId: 't', stage: 's', title: '处理中' }),
  ];
  for (const expected of [true, false])
    assert.deepEqual(
      inputs.map((apply) => apply()),
      inputs.map(() => expected),
    );
  assert.equal(events.length, 1 + inputs.length);
  assert.equal(events[1].type, 'answer.delta', 'there is nothing to replace yet');

  log.length = 0;
  // The unknown risk level makes the event fail the conversion for the page. It is counted under
  // its type and reason instead of being delivered.
  pipeline.applyApprovalRequest({ approvalId: 'b', risk: 'extreme', summary: 's' });
  assert.deepEqual(pipeline.dtoRejections(), { 'approval.requested:field-shape': 1 });
  assert.deepEqual(log, [
    'projection.dto_rejected type=approval.requested code_shape=field-shape policy_revision=S6-01C-r1 count=1',
  ]);
});

test('presented files are reported once, with the turn that presents them', () => {
  const reported: unknown[] = [];
  const { onEvent, log } = openPipeline({ onPresented: (presented) => reported.push(presented) });
  const present = (seq: number) =>
    onEvent(durable(seq, 'deliverables/presented', { turn: 1, callId: 'c', files: [{ path: 'a.docx' }] }));
  // No turn is running yet, so this list is only logged. The later pair with number 3 gives a
  // single report.
  present(1);
  onEvent(durable(2, 'turn/start'));
  present(3);
  present(3);
  assert.deepEqual(reported, [
    {
      sessionId: SESSION,
      turnId: `${SESSION}:turn:1`,
      turnNumber: 1,
      presentedEventSeq: 3,
      callId: 'c',
      files: [{ path: 'a.docx', description: null }],
    },
  ]);
  assert.deepEqual(log, ['projection presented event without running turn; candidates not registered']);
});

test('the ignored events of a snapshot are logged in one line', () => {
  const { onSnapshot, onEvent, log } = openPipeline();
  onSnapshot({ records: [] });
  // The turn starts at index 300, exactly where the newest 1200 of 1500 records begin. The cut
  // therefore needs no extension, and the other 1199 records are the ignored ones.
  const types = Array.from({ length: 1500 }, (_, seq) => (seq === 300 ? 'turn/start' : 'step/start'));
  onSnapshot(createSnapshot(types.map((type, seq) => durable(seq, type))));
  onEvent(durable(2000, 'step/end'));
  assert.deepEqual(log, [
    'subscription pipeline dropped malformed snapshot',
    'subscription pipeline truncated snapshot records to 1200',
    'projection known-event-unmapped: skipped 1199 known-but-unmapped events',
    'projection known-event-unmapped: skipped known-but-unmapped event step/end',
  ]);
});

test('a disposed pipeline delivers no more events, not even the rest of a long list', () => {
  const slices: number[] = [];
  const subscription = openPipeline({
    onEvents: (slice) => {
      // This callback replaces the default recorder, so the test looks at the sizes of the
      // deliveries.
      slices.push(slice.length);
      if (slices.length === 3) subscription.pipeline.dispose();
    },
  });
  const { onEvent, onSnapshot, pipeline, runningCounts } = subscription;
  onEvent(durable(1, 'turn/start'));
  // The two million characters become 100 events, which arrive as one delivery of 64 and one of
  // 36.
  onEvent(durable(2, 'assistant/message', { content: [{ type: 'text', text: 'x'.repeat(20_000 * 100) }] }));
  assert.deepEqual(slices, [1, 64, 36]);
  onSnapshot(createSnapshot([durable(3, 'turn/start')]));
  // A second call must not report zero running turns again, so the counts stay at 1 and 0.
  pipeline.dispose();
  assert.equal(pipeline.applyApprovalRequest({ approvalId: 'a', risk: 'low', summary: 's' }), false);
  assert.deepEqual(slices, [1, 64, 36]);
  assert.deepEqual(runningCounts, [1, 0]);
});
