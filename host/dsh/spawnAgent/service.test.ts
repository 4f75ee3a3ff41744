/*
 * Tests the service behind the sub-agent tool against a fake engine, in which no sub-agent really
 * runs. `call` sends a request as JSON and returns the status with the error code or the
 * conclusion. The engine stores the handlers with which the service follows a session, and
 * `sendEvents` plays the sub-agent's messages through them. Its index counts the streams opened so
 * far in this engine, including reopened ones. A call stays open until something settles it, so
 * tests start it without `await`, send events or move the clock, and only then wait for the
 * answer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestClock } from '../../common/testClock.ts';
import type { SidecarClient } from '../sidecarClient.ts';
import { runtimeForSession } from '../tools/runtimeSessionRegistry.ts';
import {
  createSpawnAgentToolService,
  type SpawnAgentServiceDeps,
  type SpawnNormalizedCitations,
} from './service.ts';

type SidecarFollowHandlers = Parameters<SidecarClient['followSession']>[1];

/** Starts the service with a fake engine. The test itself sends the events of the sub-agents. */
function startService(more: Partial<SpawnAgentServiceDeps> = {}) {
  const clock = createTestClock();
  const engine = {
    created: 0,
    prompts: [] as { sessionId: string; text: string }[],
    followers: [] as SidecarFollowHandlers[],
    cancelled: [] as string[],
    /** If this is set, each new follower gets it at once as its snapshot. */
    snapshot: null as object | null,
    accepts: true,
  };
  const citationNotices: SpawnNormalizedCitations[] = [];
  const settled: string[] = [];
  const service = createSpawnAgentToolService({
    sidecarClientProvider: () => ({
      async sessionCreate() {
        // Makes the ids predictable: the second sub-agent of an engine is `dshs_sub2`. Some tests
        // rely on this.
        engine.created += 1;
        return { sessionId: `dshs_sub${engine.created}` };
      },
      async sessionPrompt({ sessionId, content }) {
        engine.prompts.push({ sessionId, text: content[0].text });
        return { accepted: engine.accepts };
      },
      async followSession(_sessionId, handlers) {
        engine.followers.push(handlers);
        // The snapshot arrives before `followSession` returns, so the service has to handle it
        // while it doesn't have the stream's `close` yet.
        if (engine.snapshot) handlers.onSnapshot?.(engine.snapshot as never);
        return { close: () => {} } as never;
      },
      async sessionCancel(sessionId) {
        engine.cancelled.push(sessionId);
        return { accepted: true };
      },
    }),
    onNormalizedCitations: (notice) => citationNotices.push(notice),
    onSubSessionSettled: (sessionId) => settled.push(sessionId),
    clock,
    ...more,
  });
  let calls = 0;
  return {
    service,
    clock,
    engine,
    citationNotices,
    settled,
    call(given: object = {}, isAbandoned?: () => boolean) {
      calls += 1;
      // A call gets a new `requestId` unless the test gives one. Tests that repeat a `requestId`
      // do so on purpose, to join a running call or to ask for its answer again.
      const body = JSON.stringify({ sessionId: 'parent', requestId: `r${calls}`, task: '查法条', ...given });
      return service.handleSpawnAgent({ authOk: true, body, isAbandoned }).then(({ status, body: text }) => {
        const { error, conclusion } = JSON.parse(text);
        return [status, error?.code ?? conclusion];
      });
    },
    async sendEvents(followerIndex: number, ...events: object[]) {
      // Lets the service get as far as following the session; before that, `followers` has no
      // handlers at this index.
      await clock.advance(0);
      for (const event of events) engine.followers[followerIndex].onEvent?.(event as never);
      await clock.advance(0);
    },
  };
}

const says = (seq: number, text: string) => ({
  type: 'assistant/message',
  seq,
  time: seq,
  data: { content: [{ type: 'text', text }] },
});
const ends = (seq: number, kind = 'stop') => ({
  type: 'turn/end',
  seq,
  time: seq,
  data: { reason: { kind } },
});

test('a sub-agent works in its own session, and its conclusion answers the call', async () => {
  const { call, sendEvents, service, engine, citationNotices, settled } = startService();
  const given = { requestId: 'r1', task: ' 查第585条 ', context: '摘录' };
  const answered = call(given);
  const joined = call(given);
  await sendEvents(0);
  const [{ sessionId, text }] = engine.prompts as [{ sessionId: string; text: string }];
  assert.match(text, /\n任务： 查第585条 \n\n补充上下文（原样引用，可能是对话摘录）：\n摘录\n\n要求：/);
  assert.deepEqual([runtimeForSession(sessionId), service.parentOf(sessionId)], ['dsh_agent', 'parent']);
  // The caller is now the sub-agent's own session, and a sub-agent may not start another.
  assert.deepEqual(await call({ sessionId }), [403, 'SPAWN_AGENT_RECURSION_DENIED']);
  service.recordSubCitations(sessionId, 'c', [{ document_title: '民法典第五百八十五条', category: '网页' }]);
  // Only the last message becomes the conclusion: 草稿 doesn't appear in the answer.
  await sendEvents(
    0,
    says(1, '草稿'),
    says(2, '可以减少[1]。\n【引用清单】\n[1] 《民法典》第585条'),
    ends(3),
  );
  assert.deepEqual(await answered, [200, '可以减少[1]。']);
  assert.deepEqual(await joined, await answered);
  // The sub-agent has finished, but its answer is kept. The repeated call gets it, and
  // `engine.created` stays 1.
  assert.deepEqual(await call(given), await answered);
  assert.deepEqual([engine.created, engine.cancelled, settled], [1, [], [sessionId]]);
  assert.deepEqual([citationNotices[0].callId, runtimeForSession(sessionId)], ['r1', null]);
  assert.equal(citationNotices[0].citations[0].category, '网页');
  assert.deepEqual(service.runsOf('parent'), [{ callId: 'r1', subSessionId: sessionId, state: 'completed' }]);
});

test('invalid calls are refused, and so is a fourth sub-agent while three are running', async () => {
  const { call, service, clock, engine } = startService();
  // The leading blank counts, too: with it, the task of the third case has 32,001 characters.
  const cases: [object, number, string][] = [
    [{ requestId: '' }, 400, 'SPAWN_AGENT_BAD_REQUEST'],
    [{ task: ' ' }, 400, 'SPAWN_AGENT_BAD_TASK'],
    [{ task: ` ${'x'.repeat(32_000)}` }, 400, 'SPAWN_AGENT_BAD_TASK'],
    [{ context: 'x'.repeat(32_001) }, 400, 'SPAWN_AGENT_BAD_TASK'],
  ];
  for (const [given, ...expected] of cases) assert.deepEqual(await call(given), expected);
  // These calls have different parents, so the limit holds for the service as a whole and not for
  // each session.
  const running = [1, 2, 3].map((parent) => call({ sessionId: `p${parent}` }));
  assert.deepEqual(await call(), [429, 'SPAWN_AGENT_CAPACITY']);
  await clock.advance(0);
  assert.equal(service.activeCount(), 3);
  for (const parent of [1, 2, 3]) assert.equal(await service.clearSession(`p${parent}`), 1);
  assert.deepEqual(await Promise.all(running), Array(3).fill([500, 'SPAWN_AGENT_CANCELLED']));
  assert.equal(engine.cancelled.length, 3);
});

test('a call ends like the sub-agent’s turn, even if the turn ends before the host follows it', async () => {
  // The last two kinds look alike, but `interrupted` counts as a cancellation, while `interrupt`
  // is an ordinary end. The placeholder text appears because the sub-agent has sent no message.
  const cases: [string, number, string][] = [
    ['error', 500, 'SPAWN_AGENT_FAILED'],
    ['interrupted', 500, 'SPAWN_AGENT_CANCELLED'],
    ['interrupt', 200, '（子任务已结束但未返回正文。）'],
  ];
  for (const [kind, ...expected] of cases) {
    const { call, clock, engine } = startService();
    engine.snapshot = { cursor: 1, records: [{ event: ends(1, kind) }] };
    const answered = call();
    await clock.advance(0);
    assert.deepEqual(await answered, expected);
    // A turn that has ended by itself needs no cancelling in the engine.
    assert.deepEqual(engine.cancelled, []);
  }
  const { call, sendEvents } = startService();
  const long = call();
  await sendEvents(0, says(1, '字'.repeat(70_000)), ends(2));
  const [, conclusion] = await long;
  assert.equal(conclusion, `${'字'.repeat(65_536)}\n\n（结果超过长度上限，已截断）`);
});

test('a lost event stream is opened again once, even if it reports its end twice', async () => {
  const { call, clock, engine, sendEvents } = startService();
  const answered = call();
  await sendEvents(0, says(1, '甲'));
  engine.followers[0].onStreamError?.({ code: 'x' } as never);
  engine.followers[0].onStreamEnd?.();
  await clock.advance(0);
  assert.equal(engine.followers.length, 2);
  // The first stream has been replaced, so its late error must not end the call.
  await sendEvents(0, ends(9, 'error'));
  // The new stream sends event 1 again. That number was already handled, so the answer stays 甲 and
  // doesn't become 重复.
  await sendEvents(1, says(1, '重复'), ends(2));
  assert.deepEqual(await answered, [200, '甲']);

  const lost = call();
  // Streams 0 and 1 belonged to the first call. Stream 2 is lost and replaced by 3; when that is
  // lost as well, the call fails.
  for (const place of [2, 3]) {
    await clock.advance(0);
    engine.followers[place].onStreamEnd?.();
  }
  assert.deepEqual(await lost, [500, 'SPAWN_AGENT_FAILED']);
  await clock.advance(0);
  // The second sub-agent may still be working when its streams are lost, so it is cancelled. The
  // first one ended by itself.
  assert.deepEqual(engine.cancelled, ['dshs_sub2']);
});

test('`scheduleTimer` sets the deadline if it is given instead of a clock', async () => {
  const timers = new Map<number, () => void>();
  const { call, sendEvents } = startService({
    clock: undefined,
    scheduleTimer(delayMs, run) {
      // The delay can serve as the key because the two timers have different delays.
      timers.set(delayMs, run);
      return () => timers.delete(delayMs);
    },
  });
  const late = call();
  await sendEvents(0);
  assert.deepEqual([...timers.keys()], [600_000, 2000]);
  timers.get(600_000)?.();
  assert.deepEqual(await late, [504, 'SPAWN_AGENT_TIMEOUT']);
  assert.equal(timers.has(2000), false);
});

test('a sub-agent is stopped after the deadline, or when no caller waits any more', async () => {
  const { call, clock, engine, service } = startService();
  const late = call();
  await clock.advance(10 * 60_000);
  assert.deepEqual(await late, [504, 'SPAWN_AGENT_TIMEOUT']);

  let isGone = false;
  // This call and the next share one sub-agent. Once `isGone` is set, the first caller is gone,
  // but the second still waits.
  const abandoned = call({ requestId: 'again' }, () => isGone);
  call({ requestId: 'again' }, () => false);
  isGone = true;
  await clock.advance(10_000);
  assert.equal(service.activeCount(), 1, 'the sub-agent must continue while another caller waits');
  const other = call({ requestId: 'gone' }, () => true);
  await clock.advance(2_000);
  assert.deepEqual(await other, [500, 'SPAWN_AGENT_CANCELLED']);
  assert.equal(await service.cancelByParentSession('parent'), 1);
  assert.deepEqual(await abandoned, [500, 'SPAWN_AGENT_CANCELLED']);
  // One was stopped by the deadline, one for lack of callers, and one by the parent's
  // cancellation.
  assert.equal(engine.cancelled.length, 3);
});

test('if a sub-agent is cancelled before its prompt was sent, the prompt isn’t sent any more', async () => {
  const ready = Promise.withResolvers<void>();
  // The start of the sub-agent hangs on this promise, so the cancellation comes before the prompt.
  const { call, clock, engine, service } = startService({ ensureSessionTier: () => ready.promise });
  const answered = call();
  await clock.advance(0);
  assert.equal(await service.cancelByParentSession('parent'), 1);
  ready.resolve();
  assert.deepEqual(await answered, [500, 'SPAWN_AGENT_CANCELLED']);
  await clock.advance(0);
  assert.deepEqual([engine.prompts, engine.cancelled], [[], []]);
});

test('a repeated call gets the conclusion that the first caller didn’t wait for', async () => {
  const { call, sendEvents, engine } = startService();
  // The caller is gone from the start, but the sub-agent ends before the service acts on this,
  // because the clock doesn't move on.
  const missed = call({ requestId: 'r' }, () => true);
  await sendEvents(0, says(1, '结论'), ends(2));
  assert.deepEqual(await missed, [200, '结论']);
  assert.deepEqual(await call({ requestId: 'r' }), await missed);
  assert.equal(engine.created, 1);
});

test('a new turn doesn’t get the conclusions or the sources of the last turn', async () => {
  const { call, sendEvents, clock, service, citationNotices } = startService();
  const first = call({ requestId: 'r' });
  await sendEvents(0, says(1, '甲'), ends(2));
  assert.deepEqual(await first, [200, '甲']);
  const endedAt = clock.now();
  // Puts the second call after `endedAt`, so that clearing the turn up to that time spares its
  // answer.
  await clock.advance(1);
  const other = { requestId: 'r', task: '另一件事' };
  const second = call(other);
  await sendEvents(1, says(1, '乙'), ends(2));
  assert.deepEqual(await second, [200, '乙'], 'a new task gets its own conclusion');
  service.clearTurnTerminal('parent', endedAt);
  // If the answer had been cleared, this call would start another sub-agent and wait for events
  // that don't come.
  assert.deepEqual(await call(other), await second);

  const late = call({ requestId: 'late' });
  await clock.advance(0);
  // The turn ends while `late` is still running. Its caller gets 丙 all the same, but the source
  // recorded for its session `dshs_sub3` leads to no notice, and the new call with the same
  // `requestId` gets a sub-agent of its own.
  service.clearTurnTerminal('parent', clock.now());
  await clock.advance(1);
  const newest = call({ requestId: 'late', task: '又一件事' });
  service.recordSubCitations('dshs_sub3', 'c', [{ document_title: '民法典第五百八十五条' }]);
  await sendEvents(2, says(1, '丙'), ends(2));
  await sendEvents(3, says(1, '丁'), ends(2));
  assert.deepEqual([await late, await newest, citationNotices], [[200, '丙'], [200, '丁'], []]);
});
