/*
 * Runs the approval channel with a real decision desk, broker and grant store, while the clock and
 * the engine's side are simulated. Each test starts its own channel with `startChannel`, which
 * collects cards, answers and log lines in arrays. Requests enter through `ask` as the engine's or
 * through `askLocal` as the host's own, and `decide` plays the user. Time moves when a test
 * advances the clock, so expiry can be checked to the millisecond. Several checks read `answers`
 * directly after `ask`, which works because the desk calls `sendResult` before it first waits.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestClock } from '../../common/testClock.ts';
import {
  type ApprovalCard,
  type ApprovalChannelDeps,
  buildApprovalId,
  createApprovalChannel,
} from './approvalChannel.ts';
import { createApprovalGrants } from './approvalGrants.ts';
import { deskClockOf } from './decisionDesk.ts';
import { createPermissionBroker } from './permissionBroker.ts';

/**
 * The tests expect a card to expire 30 minutes after its request was made.
 */
const MINUTE = 60_000;

/**
 * `deps` is spread last and so replaces the defaults. A test that passes its own `sendResult` must
 * record the answers itself, because `answers` then stays empty.
 */
function startChannel(deps: Partial<ApprovalChannelDeps> = {}) {
  const clock = createTestClock();
  const cards: ApprovalCard[] = [];
  const answers: string[] = [];
  const log: string[] = [];
  /** Results of sending the next answers to the engine. If the list is empty, sending succeeds. */
  const deliveries: Promise<void>[] = [];
  const write = (message: unknown) => void log.push(String(message));
  const channel = createApprovalChannel({
    broker: createPermissionBroker({ grants: createApprovalGrants({}) }),
    sendResult({ eventId, value }) {
      // Recorded before the delivery settles, so `answers` lists attempts, including those that
      // fail.
      answers.push(`${eventId} ${value}`);
      return deliveries.shift() ?? Promise.resolve();
    },
    onApprovalRequested: (card) => void cards.push(card),
    clock: deskClockOf(clock),
    logger: { info: write, warn: write },
    ...deps,
  });
  // Without a known engine, `assignId` returns null and `ask` would produce no card.
  channel.noteReady('engine1');
  return {
    channel,
    clock,
    cards,
    answers,
    log,
    deliveries,
    /** Simulates an engine that wants to use a tool. Returns the id of the latest card. */
    ask(eventId: string, toolName = 'bash', agentId = 's1'): string {
      channel.noteWaterfall({ eventId, agentId, request: { toolName, reason: '为了整理卷宗' } });
      // If the request was answered automatically, dropped or already shown, no card is added, and
      // this is the id of an earlier card.
      return cards.at(-1)?.approvalId ?? '';
    },
    async decide(approvalId: string, decision: 'allow-once' | 'reject', grant?: 'session' | 'workspace') {
      return (await channel.decide({ approvalId, decision, ...(grant && { grant }) })).status;
    },
  };
}

test('the engine gets each decision once, and a permission for the session avoids further cards', async () => {
  const { ask, decide, answers, cards, log } = startChannel();
  const id = ask('e1');
  // The repeated event gets the same id, and the desk still holds that request, so no second card
  // appears.
  ask('e1');
  assert.equal(cards.length, 1);
  // The id is a hash of `engine1` and `e1`, so it is the same in each run. A change to how ids are
  // built shows up here.
  assert.equal(id, 'apr_6edf973cf5d731c843d3f696660b58d4');
  assert.equal(await decide(id, 'allow-once', 'session'), 'answered');
  assert.equal(await decide(id, 'allow-once'), 'duplicate');
  assert.equal(await decide(id, 'reject'), 'settled');
  assert.equal(await decide(`apr_${'0'.repeat(32)}`, 'reject'), 'not-found');
  // The grant is stored under session and tool: `e2` from `s1` is allowed without a card, while
  // `e3` from `s2` still needs one.
  ask('e2');
  ask('e3', 'bash', 's2');
  assert.deepEqual(answers, ['e1 allowed-once', 'e2 allowed-once']);
  assert.equal(cards.length, 2);
  await decide(cards[1].approvalId, 'reject', 'session');
  ask('e4', 'bash', 's2');
  assert.equal(cards.length, 3, 'a refusal must not be stored as a permission for the session');
  // The log shows 12 characters of the id: the prefix `apr_` and 8 hex digits.
  const shortId = `id=${id.slice(0, 12)}…`;
  assert.ok(
    log.includes(
      `approval decided: ${shortId} decision=allow-once grant=session kind=waterfall tool=bash age=0s result=answered`,
    ),
  );
});

test("while an answer is being sent, the card doesn't expire, and a different answer is refused", async () => {
  const { ask, decide, answers, deliveries, clock } = startChannel();
  const id = ask('e1');
  const lost = Promise.withResolvers<void>();
  deliveries.push(lost.promise);
  const first = decide(id, 'allow-once');
  // The same answer during sending shares the outcome of the first attempt. Nothing is sent twice,
  // so both report the failure below.
  const second = decide(id, 'allow-once');
  assert.equal(await decide(id, 'reject'), 'settled');
  await clock.advance(29 * MINUTE);
  lost.reject(new Error('reset'));
  assert.deepEqual([await first, await second], ['send-failed', 'send-failed']);
  // Sending stopped the timer, and the failure at minute 29 starts it again for the time left
  // until the original expiry: 30 - 29 = 1 minute. One millisecond before that, nothing has been
  // rejected yet.
  await clock.advance(MINUTE - 1);
  assert.deepEqual(answers, ['e1 allowed-once']);
  await clock.advance(1);
  assert.deepEqual(answers, ['e1 allowed-once', 'e1 rejected']);
  assert.equal(await decide(id, 'allow-once'), 'settled');

  const other = ask('e2');
  const late = Promise.withResolvers<void>();
  deliveries.push(late.promise);
  const decision = decide(other, 'allow-once');
  // The answer is under way beyond the 30 minutes. As the timer is stopped, no rejection follows,
  // and the late arrival still counts.
  await clock.advance(31 * MINUTE);
  late.resolve();
  assert.equal(await decision, 'answered');
  assert.deepEqual(answers.slice(2), ['e2 allowed-once']);
});

test('a request that was cancelled by a lost connection continues if the engine repeats it', async () => {
  const { channel, ask, decide, answers, cards, clock } = startChannel();
  const id = ask('e1');
  const service = channel.askLocal({ sessionId: 's1', toolId: 'document_reading' });
  await clock.advance(MINUTE);
  channel.failClosed('stream-down');
  // A tool of the host can't repeat its request like the engine, so it gets its result at once
  // when the connection is lost.
  assert.equal(await service, 'rejected');
  // The status is `settled` because the request has ended, but the desk keeps the answer in case
  // the engine repeats the request.
  assert.equal(await decide(id, 'allow-once'), 'settled');

  channel.noteReady('engine1');
  assert.equal(ask('e1'), id);
  // The resumed request keeps its first card. `expiresAt` is thus unchanged, although a minute has
  // passed. `cards[1]` belongs to the host's tool.
  assert.deepEqual(cards[2], cards[0]);
  // The user answered while the connection was lost. His answer is sent now.
  assert.deepEqual(answers, ['e1 allowed-once']);
  assert.equal(await decide(id, 'allow-once'), 'answered');
  assert.equal(ask('e1'), id);
  assert.equal(cards.length, 3);

  ask('e2');
  channel.noteCancel('e2');
  // A cancelled request has ended for good, unlike one that a lost connection ended, so repeating
  // it shows no card.
  ask('e2');
  assert.equal(channel.pendingCount(), 0);

  ask('e3');
  channel.failClosed('stream-down');
  await clock.advance(30 * MINUTE);
  ask('e3');
  // `e3` was asked at minute 1 and is repeated at minute 31, so no time is left. Its timer starts
  // with a delay of 0 and fires on this step.
  await clock.advance(0);
  assert.deepEqual(answers, ['e1 allowed-once', 'e3 rejected']);
});

test('an answer during a lost connection is sent later, but only for exactly the same request', async () => {
  const sent: string[] = [];
  const { channel, ask, decide, cards } = startChannel({
    sendResult: async ({ clientId, eventId, value }) => void sent.push(`${clientId} ${eventId} ${value}`),
  });
  const ids = ['e1', 'e2', 'e3', 'e4', 'e5'].map((eventId) => ask(eventId));
  channel.failClosed('stream-down');
  for (const id of ids) assert.equal(await decide(id, 'allow-once'), 'settled');
  // The client id changes after a lost connection, which doesn't count as a new engine. Requests
  // are recognised by a hash of their content, so `e1` keeps its id, and its answer goes out under
  // the new client id.
  channel.noteReady('client2');
  assert.equal(ask('e1'), ids[0]);
  assert.deepEqual(sent, ['client2 e1 allowed-once']);

  const request = { toolName: 'bash', reason: '为了整理卷宗' };
  // Each entry differs from the first request of its event in one respect: tool, call id, reason
  // or session. Each must get a new card.
  const others = [
    { eventId: 'e2', agentId: 's1', request: { ...request, toolName: 'write' } },
    { eventId: 'e3', agentId: 's1', request: { ...request, callId: 'call-2' } },
    { eventId: 'e4', agentId: 's1', request: { ...request, reason: '为了发送卷宗' } },
    { eventId: 'e5', agentId: 's2', request },
  ];
  for (const other of others) channel.noteWaterfall(other);
  // Five first requests and four changed ones make 9 ids. The repeated `e1` adds a card, but no
  // new id.
  assert.equal(new Set(cards.map(({ approvalId }) => approvalId)).size, 9);
  assert.equal(sent.length, 1, 'an earlier answer was sent for a different request');
});

test("if the engine asks for something else under the same event id, the earlier card can't be answered", async () => {
  const { channel, ask, decide, cards, answers } = startChannel();
  const harmlessId = ask('e1', 'read');
  // The usual id of `e1` is taken by the first request, so this one gets an id made from its
  // content, and the first is withdrawn.
  const id = ask('e1', 'bash');
  assert.equal(await decide(harmlessId, 'allow-once'), 'settled');
  assert.deepEqual(answers, []);
  assert.equal(await decide(id, 'reject'), 'answered');
  ask('e2');
  channel.noteCancel('e2');
  assert.equal(channel.pendingCount(), 0);
  assert.equal(cards.length, 3);
});

test("requests of an earlier engine can't be answered any more", async () => {
  const { channel, ask, decide, cards, log } = startChannel();
  const id = ask('e1');
  // The same client id again means the same engine, so the request stays open.
  channel.noteReady('engine1');
  assert.equal(channel.pendingCount(), 1);
  channel.noteReady('engine2');
  assert.equal(await decide(id, 'reject'), 'settled');
  assert.equal(ask('e1'), buildApprovalId('engine2', 'e1'));
  channel.noteReady('engine1');
  // The usual id for `engine1` and `e1` is still remembered as settled. The new request must get
  // another one, or it would count as already ended.
  assert.notEqual(ask('e1'), id);
  channel.failClosed('generation-reset');
  ask('e2');
  assert.equal(cards.length, 3);
  assert.equal(log.at(-1), 'approval waterfall dropped: no active client generation');
});

test('the end of a turn cancels its requests and those of its sub-agents, but not later requests', async () => {
  const { channel, ask, cards, answers, clock } = startChannel({
    askingSessionOf: (sessionId) => (sessionId === 'sub' ? 's1' : sessionId),
  });
  ask('e1');
  ask('e2', 'bash', 'sub');
  const localAnswer = channel.askLocal({ sessionId: 'sub', toolId: 'document_reading' });
  ask('e3', 'bash', 's2');
  assert.deepEqual(
    cards.map(({ sessionId }) => sessionId),
    ['s1', 's1', 's1', 's2'],
  );
  await clock.advance(10);
  const endedAt = clock.now();
  await clock.advance(10);
  ask('e4');
  // Ending the sub-agent's turn cancels what it asked itself, `e2` and the local request, though
  // both are shown in `s1`. `e1`, `e3` and `e4` remain.
  channel.endTurn('sub', endedAt);
  assert.equal(await localAnswer, 'rejected');
  assert.equal(channel.pendingCount(), 3);
  channel.endTurn('s1', endedAt);
  // `e4` was asked 10 ms after `endedAt` and survives, as does `e3` of the other session.
  assert.equal(channel.pendingCount(), 2);
  assert.ok(channel.hasPending('s1'));
  assert.deepEqual(answers, []);
});

test('at most sixteen requests of the engine wait at the same time', async () => {
  const { channel, ask, answers, cards } = startChannel();
  for (let index = 0; index < 16; index += 1) ask(`e${index}`);
  ask('e16');
  assert.deepEqual(answers, ['e16 rejected']);
  // The host's tools are refused once 16 requests of either kind are waiting.
  assert.equal(await channel.askLocal({ sessionId: 's1', toolId: 'kb_search' }), 'rejected');
  assert.equal(cards.length, 16);

  const other = startChannel();
  for (let index = 0; index < 16; index += 1)
    void other.channel.askLocal({ sessionId: 's1', toolId: 'kb_search' });
  // The engine's limit counts its own requests alone, so 16 waiting local ones don't block it.
  other.ask('e1');
  assert.equal(other.cards.length, 17);
  assert.deepEqual(other.answers, []);
  const shown: string[] = [];
  assert.equal(
    other.channel.reprojectPending('s1', ({ approvalId }) => void shown.push(approvalId)),
    17,
  );
  // The engine's request came last, but is shown first when a page opens.
  assert.equal(shown[0], other.cards[16].approvalId);
  assert.equal(
    other.channel.reprojectPending('s2', () => assert.fail()),
    0,
  );
});

test('a tool of the host gets the decision after the permission for the session was stored', async () => {
  const grants = createApprovalGrants({});
  const { channel, cards, decide, clock } = startChannel({ broker: createPermissionBroker({ grants }) });
  const read = {
    sessionId: 's1',
    toolId: 'document_reading',
    dataEgress: { contentClass: 'full-content' },
  } as const;
  const outcome = channel.askLocal({ ...read, target: ` ${'起'.repeat(120)} ` }).then((answer) => {
    // Runs as soon as the tool has its answer. If the grant were stored afterwards, a tool that
    // checks it at this point would miss it.
    assert.equal(grants.check(read).tier, 'session');
    return answer;
  });
  assert.equal(cards[0].target, '起'.repeat(100));
  assert.equal(await decide(cards[0].approvalId, 'allow-once', 'session'), 'answered');
  assert.equal(await outcome, 'allowed-once');

  // `askLocal` doesn't look up grants, so a card appears despite the grant just stored, and expiry
  // rejects the call.
  const forgotten = channel.askLocal(read);
  await clock.advance(30 * MINUTE);
  assert.equal(await forgotten, 'rejected');
});

test("a permission for the session answers only the clicked card, and isn't offered for every call", async () => {
  const { channel, cards } = startChannel();
  const read = {
    sessionId: 's1',
    toolId: 'contract_review',
    dataEgress: { contentClass: 'full-content' },
  } as const;
  const clicked = channel.askLocal(read);
  void channel.askLocal(read);
  void channel.askLocal({ ...read, isAskedEachTime: true });
  assert.deepEqual(
    cards.map(({ rememberable }) => rememberable),
    [true, true, false],
  );
  assert.deepEqual(
    await channel.decide({ approvalId: cards[0].approvalId, decision: 'allow-once', grant: 'session' }),
    { status: 'answered' },
  );
  assert.equal(await clicked, 'allowed-once');
  // The second card would match the new grant, but cards that are already open wait for their own
  // answer.
  assert.equal(channel.pendingCount(), 2);
});

test('a card shows the operation, its target and its risk', () => {
  const { channel, cards, ask } = startChannel();
  const askAndDescribeCard = (toolId: string, more = {}) => {
    void channel.askLocal({ sessionId: 's1', toolId, ...more });
    const { operation, target, risk, rememberable } = cards.at(-1)!;
    return [operation, target, risk, rememberable].join(' ');
  };
  assert.equal(askAndDescribeCard('document_capability'), '写入文件 本地工作空间文档 medium false');
  const reads = { reason: '助手请求', dataEgress: { contentClass: 'full-content' } };
  // The same tool counts as reading once content is sent away, so the user may allow later calls.
  assert.equal(askAndDescribeCard('document_capability', reads), '读取文档 本地工作空间文档 medium true');
  assert.equal(cards.at(-1)!.summary, '助手请求，正文会发给云端的模型');
  assert.equal(askAndDescribeCard('element_indictment'), '读取案件材料 本地案件材料 medium true');
  assert.equal(
    askAndDescribeCard('element_indictment', { action: 'render' }),
    '写入文件 本地案件材料 medium false',
  );
  // This name is also an inherited property of plain objects. It must get the general texts like
  // an unknown tool.
  assert.equal(askAndDescribeCard('constructor'), '执行操作 当前操作对象 medium true');
  assert.equal(askAndDescribeCard('batchWriteAll'), '执行操作 当前操作对象 high true');
  assert.equal(askAndDescribeCard('kb_search', { reason: ' \u3000 ' }), '检索知识库 挂载知识库 low true');
  assert.equal(cards.at(-1)!.summary, '助手请求授权执行一次操作');
  ask('e1', 'edit');
  assert.deepEqual([cards.at(-1)!.summary, cards.at(-1)!.rememberable], ['为了整理卷宗', false]);
});
