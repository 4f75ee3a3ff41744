/*
 * Checks how the engine's requests for permission and its questions become cards on the page, and
 * how the user's answers get back to the engine. Each test starts a bridge with a fake client,
 * sends requests through the handlers in `streams`, answers them as a page would, and compares
 * what was posted to the engine. Timers move only through `clock.advance`. The decision source and
 * the tool services are shared, so they are reset between tests.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { type DshProjectedEventDto, eventsOfType } from '#shared/protocol/eventFields.ts';
import { isDshQuestionItemDtoList } from '#shared/protocol/projectedEvents.ts';
import {
  getSharedPreExecuteDecisionSource,
  resetSharedPreExecuteDecisionSource,
} from '../../permissionBroker/index.ts';
import type { SidecarEventsHandlers, SidecarFollowHandlers } from '../../sidecarClient/sidecarStreams.ts';
import {
  getSharedCloudAgentToolService,
  getSharedSpawnAgentToolService,
  resetSharedToolServices,
} from '../../tools/toolServices.ts';
import type { DshIpcBridgeDeps } from '../deps.ts';
import { createTestBridge, SESSION } from '../testBridge.ts';
import { registerTestSubAgents } from './testServices.ts';
import { createUserDecisions } from './userDecisions.ts';

afterEach(() => {
  resetSharedPreExecuteDecisionSource();
  resetSharedToolServices();
});

/** An id of the maximum length that contains white space. */
const ITEM_ID = '管辖\u3000 '.repeat(64);
/**
 * The id has 4 × 64 = 256 characters and ends in a space. It must come back unchanged in the
 * answer, so trimming it would fail the first test.
 */
const QUESTIONS = [{ id: ITEM_ID, question: '哪个法院？' }];

/** Starts an engine that asks for permission when the test calls `askFor`. */
async function startEngineThatAsks(deps: Partial<DshIpcBridgeDeps> = {}) {
  // Gets an entry for each connection that succeeds, so its length counts them and the last entry
  // is the current one.
  const streams: Required<SidecarEventsHandlers>[] = [];
  const answers: string[] = [];
  const commands: string[] = [];
  const notices: string[] = [];
  // Each entry makes one attempt to connect fail, before anything is added to `streams`.
  const refusals: Error[] = [];
  /** The handlers through which the test sends events of the sub-agent's session. */
  const subAgent: { handlers?: SidecarFollowHandlers } = {};
  const post = async ({ eventId, value }: { eventId: string; value: unknown }) =>
    void answers.push(`${eventId} ${JSON.stringify(value)}`);
  const bridge = createTestBridge({
    deps: { onPendingUserAction: (kind) => void notices.push(kind), ...deps },
    parts: (createdBridge) => ({ decisions: createUserDecisions(createdBridge) }),
    client: {
      async openEventsStream(handlers) {
        const refusal = refusals.shift();
        if (refusal) throw refusal;
        streams.push(handlers as Required<SidecarEventsHandlers>);
        handlers.onReady?.('engine1');
        return { close() {} };
      },
      sessionCreate: async () => ({ sessionId: 'sub' }),
      async followSession(sessionId, handlers) {
        if (sessionId === SESSION) return bridge.session.follow(handlers);
        subAgent.handlers = handlers;
        return { close() {} };
      },
      postEventResult: post,
      postUserQuestionAnswer: post,
      async commandsExecute(sessionId, line) {
        commands.push(`${sessionId} ${line}`);
        return { result: { kind: 'success' } };
      },
    },
  });
  const { clock, engine, sent, request } = bridge;
  engine('starting');
  engine('ready');
  // Lets the bridge open its stream, so that the tests can use `streams[0]` at once.
  await clock.advance(0);
  // Without a subscription id, a card counts once for each page it was sent to. Settled cards are
  // still counted.
  const cards = (subscriptionId?: string) =>
    sent
      .filter((envelope) => subscriptionId === undefined || envelope.subscriptionId === subscriptionId)
      .flatMap(({ event }) =>
        event.kind === 'events' ? eventsOfType(event.events, 'approval.requested', 'question.requested') : [],
      );
  return {
    ...bridge,
    streams,
    refusals,
    answers,
    commands,
    notices,
    subAgent,
    cards,
    askFor(toolName: string, eventId = 'e1', agentId = SESSION) {
      streams.at(-1)?.onApprovalWaterfall({ eventId, agentId, request: { toolName } });
    },
    // Answers the card that was sent last, so there must be one. It may already be settled: that
    // is how the tests get `approval-settled`.
    async decide(decision = 'allow-once', more = {}) {
      const { approvalId } = cards().at(-1) as DshProjectedEventDto<'approval.requested'>;
      const answer = await request('dsh.decideApproval', { approvalId, decision, ...more });
      return answer.ok ? 'ok' : answer.error.code;
    },
  };
}

test('a card is shown on every page that follows the session, and the first answer counts', async () => {
  const { askFor, subscribe, cards, decide, answers, notices, streams, request } =
    await startEngineThatAsks();
  askFor('bash');
  // No page follows the session yet, so no notice is given. The card is kept and sent to both
  // pages when they subscribe.
  assert.deepEqual(notices, []);
  const pages = [await subscribe(), await subscribe()];
  for (const page of pages)
    assert.partialDeepStrictEqual(cards(page), [{ operation: '执行命令', rememberable: true }]);
  askFor('write', 'e2');
  assert.deepEqual([cards(pages[0]).length, cards(pages[1]).length, notices], [2, 2, ['approval']]);
  assert.equal(await decide('reject'), 'ok');
  // Repeating the same decision is accepted but not posted again. Only a different one is refused.
  assert.equal(await decide('reject'), 'ok');
  assert.equal(await decide('allow-once'), 'approval-settled');

  streams[0].onUserQuestionWaterfall({
    eventId: 'e3',
    agentId: SESSION,
    request: { questions: QUESTIONS },
  });
  const { questionId, questions } = cards(pages[1]).at(-1) as DshProjectedEventDto<'question.requested'>;
  // The page ignores questions that fail this check.
  assert.ok(isDshQuestionItemDtoList(questions));
  const answer = async (custom: string) => {
    const result = await request('dsh.answerUserQuestion', {
      questionId,
      answers: [{ id: questions[0].id, selected: [], custom }],
    });
    return result.ok ? 'ok' : result.error.code;
  };
  // The calls run in this order. White space is refused and leaves the question open. Unlike a
  // permission, a question refuses even the same answer when it comes again.
  assert.deepEqual(
    [await answer(' '), await answer('北京'), await answer('北京')],
    ['invalid-request', 'ok', 'question-settled'],
  );
  assert.deepEqual(answers, [
    'e2 "rejected"',
    `e3 {"answers":[{"id":"${ITEM_ID}","selected":[],"custom":"北京"}]}`,
  ]);
});

test('a lost connection is opened again, and then the user can answer the card that the engine sends again', async () => {
  const { askFor, subscribe, cards, decide, answers, streams, refusals, clock, engine } =
    await startEngineThatAsks();
  await subscribe();
  askFor('bash');
  refusals.push(new Error('refused'), new Error('refused'));
  streams[0].onStreamError({ code: 'ws-error', message: 'reset' });
  await clock.advance(1_999);
  assert.equal(streams.length, 1);
  assert.equal(await decide(), 'approval-settled');
  await clock.advance(1);
  assert.equal(streams.length, 2);
  askFor('bash');
  // The old stream reports late, and about the same event id. If the bridge still listened to it,
  // the card would be cancelled.
  streams[0].onStreamEnd();
  streams[0].onEventCancel('e1');
  // The repeated request opens the old card again under the same approval id, so no second card is
  // sent.
  assert.equal(cards().length, 1);
  assert.equal(await decide(), 'ok');
  assert.deepEqual(answers, ['e1 "allowed-once"']);

  askFor('bash', 'e2');
  engine('crashed');
  assert.equal(await decide(), 'approval-settled');
  // This would be long enough to reconnect after a lost connection, but after a crash no attempt
  // is made.
  await clock.advance(5_000);
  assert.equal(streams.length, 2);
});

test('if 16 cards are open, further requests wait for room instead of being refused, unless the engine withdraws them', async () => {
  const { askFor, subscribe, cards, decide, answers, streams, clock } = await startEngineThatAsks();
  await subscribe();
  for (let index = 1; index <= 20; index += 1) askFor('write', `e${index}`);
  // Cards are open for e1 to e16, and e17 to e20 wait. Withdrawing e17 makes e18 the next in line.
  streams[0].onEventCancel('e17');
  await clock.advance(60_000);
  assert.deepEqual([cards().length, answers], [16, []]);
  askFor('web_search', 'e21');
  assert.deepEqual(answers.splice(0), ['e21 "allowed-once"'], 'a request without a card needs no room');
  // Each answer goes to the newest card and makes room for one waiting request: e16 lets in e18,
  // e18 lets in e19, and e19 lets in e20. After e20 none is waiting, so the count stays at 19.
  for (const cardCount of [17, 18, 19, 19]) {
    assert.equal(await decide(), 'ok');
    await clock.advance(1_000);
    assert.equal(cards().length, cardCount);
  }
  assert.deepEqual(
    answers,
    ['e16', 'e18', 'e19', 'e20'].map((eventId) => `${eventId} "allowed-once"`),
  );
});

test('after the bridge is disposed, it opens no new connection to the engine', async () => {
  const { streams, clock, bridge } = await startEngineThatAsks();
  for (let loss = 0; loss < 2; loss += 1) {
    streams.at(-1)?.onStreamEnd();
    await clock.advance(0);
  }
  bridge.dispose();
  await clock.advance(5_000);
  // The first connection and one opened after a loss make 2. A retry that outlived `dispose` would
  // make it 3.
  assert.equal(streams.length, 2);
});

test('a turn may wait long for the user, and its card is cancelled when the turn ends', async () => {
  const { askFor, subscribe, prompt, session, decide, clock, bridge } = await startEngineThatAsks({
    turnHangWatchdogMs: 60_000,
  });
  await subscribe();
  await prompt('r1');
  session.start();
  askFor('bash');
  // This is ten times the watchdog's limit, but the open card keeps the turn alive.
  await clock.advance(10 * 60_000);
  assert.equal(bridge.registry.size, 1);
  session.end();
  assert.equal(await decide(), 'approval-settled');
});

test('the engine may write without asking only while its own permissions match the access tier', async () => {
  const { prompt, subscribe, session, request, commands, engine, clock } = await startEngineThatAsks();
  const decide = (toolId: string, sessionId = SESSION) =>
    getSharedPreExecuteDecisionSource()?.decide({
      requestId: 'pre_execute',
      sessionId,
      turnId: '',
      callId: '',
      runtimeOwner: 'dsh_pc',
      toolId,
      resourceRefs: [],
      arguments: {},
      capabilityVersion: '',
      reason: '',
    }).kind;
  assert.deepEqual([decide('write'), decide('workspace_read'), decide('bash')], ['ask', 'allow', 'ask']);
  await subscribe();
  await prompt('r1');
  session.start();
  // The first command has brought the engine in line with the tier, so no question is needed.
  assert.equal(decide('write'), 'allow');
  await request('dsh.accessMode', { op: 'set', mode: 'workspace-write' });
  await clock.advance(0);
  // The new tier isn't passed to the engine while the turn runs. Until then the two differ, so the
  // user is asked.
  assert.equal(decide('write'), 'ask');
  session.end();
  await clock.advance(0);
  // The end of the turn sends the second command. It covers this session only, so `sub` still has
  // to ask.
  assert.deepEqual([decide('write'), decide('write', 'sub')], ['allow', 'ask']);
  engine('starting');
  // After a restart, the engine's permissions no longer count as set, so the next prompt sends the
  // same command once more.
  assert.equal(decide('write'), 'ask');
  engine('ready');
  await prompt('r2');
  assert.deepEqual(commands, [
    `${SESSION} /permission read-only`,
    `${SESSION} /permission workspace-write`,
    `${SESSION} /permission workspace-write`,
  ]);
});

test('a permission applies to the workspace in which the question was asked, and also to sub-agents', async () => {
  const stored: string[] = [];
  let open: string | null = 'ws1';
  const { askFor, subscribe, prompt, session, decide, answers, cards } = await startEngineThatAsks({
    getApprovalGrantStore: async () => ({
      hasWorkspaceApprovalGrant: ({ workspaceId }) => stored.includes(workspaceId),
      upsertWorkspaceApprovalGrant({ workspaceId }) {
        stored.push(workspaceId);
        return {} as never;
      },
    }),
    getApprovalWorkspaceContext: async () => ({ ownerScope: () => 'user', activeWorkspaceId: () => open }),
  });
  registerTestSubAgents({ parentOf: (sessionId) => (sessionId === 'sub' ? SESSION : null) });
  await subscribe();
  await prompt('r1');
  session.start();
  open = 'ws2';
  askFor('bash', 'e1', 'sub');
  assert.equal(cards().length, 1);
  assert.equal(await decide('allow-once', { grant: 'workspace' }), 'ok');
  askFor('bash', 'e2');
  askFor('bash', 'e3', 'other');
  // The permission is stored for ws1, where r1 was asked, although ws2 is open by now. It then
  // answers e2 without the user. The session of e3 has no tie to that question, so e3 stays
  // unanswered.
  assert.deepEqual([stored, answers], [['ws1'], ['e1 "allowed-once"', 'e2 "allowed-once"']]);
});

test('a sub-agent keeps the access tier of its turn, and its card is cancelled when the sub-agent ends', async () => {
  const { subscribe, prompt, session, clock, request, commands, askFor, cards, decide, subAgent } =
    await startEngineThatAsks();
  await subscribe();
  await prompt('r1');
  session.start();
  const body = JSON.stringify({ sessionId: SESSION, requestId: 'c1', task: '查法条' });
  // Not awaited yet, because the work finishes only after the sub-agent's turn has ended below.
  const work = getSharedSpawnAgentToolService()?.handleSpawnAgent({ authOk: true, body });
  await clock.advance(0);
  await request('dsh.accessMode', { op: 'set', mode: 'full' });
  await clock.advance(0);
  // Both sessions got the tier of the running turn. The switch to full access reaches neither of
  // them while it runs.
  assert.deepEqual(commands, [`${SESSION} /permission read-only`, 'sub /permission read-only']);
  askFor('bash', 'e1', 'sub');
  assert.equal(cards().length, 1);
  subAgent.handlers?.onEvent?.({ type: 'turn/end', seq: 1, time: 1, data: { reason: { kind: 'stop' } } });
  await work;
  // The parent's turn is still running, so it was the end of the sub-agent that cancelled the
  // card.
  assert.equal(await decide(), 'approval-settled');
});

test('if the approval service can’t be created, nothing is approved, and the cloud agent still works', async () => {
  const { request, log, streams } = await startEngineThatAsks({
    getApprovalGrantStore: () => Promise.reject(new Error('no store')),
  });
  const input = { approvalId: `apr_${'0'.repeat(32)}`, decision: 'allow-once' };
  assert.partialDeepStrictEqual(await request('dsh.decideApproval', input), {
    error: { code: 'runtime-unavailable' },
  });
  // Without the approval service no stream is opened, so the engine's requests never arrive here.
  assert.equal(streams.length, 0);
  assert.match(
    log.find((line) => line.startsWith('error'))!,
    /approval service assembly failed: Error: no store/,
  );
  assert.equal(getSharedPreExecuteDecisionSource(), null);
  assert.notEqual(getSharedCloudAgentToolService(), null);
});
