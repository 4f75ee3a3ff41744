/*
 * Runs the bridge against a simulated engine and a test clock, and checks what a page learns about
 * its turns when streams break, snapshots come late, the engine restarts or a turn falls silent.
 * Most tests subscribe, send a prompt and let `session` play the engine's part. They then compare
 * `ends()`, which condenses the page's events to texts such as `1 completed` or `2 failed
 * DSH_STREAM_ERROR`, where the number is the turn's. Time passes only through `clock`, so limits
 * of minutes are checked to the millisecond. Tests that use the shared tool services reset them
 * afterwards, because these outlive a single bridge.
 */
import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { temporaryFolder } from '../../../common/testFolder.ts';
import { createTestToken } from '../../../common/testToken.ts';
import { waitUntilHostKnowsTurns } from '../../../common/turnNews.ts';
import { handleWorkspaceToolRequest, type ToolRouteHandler } from '../../tools/toolRoutes.ts';
import {
  getSharedCloudAgentToolService,
  registerSharedWorkspaceToolService,
  resetSharedToolServices,
  type ToolEndpointOutcome,
} from '../../tools/toolServices.ts';
import type { DshIpcBridgeDeps } from '../deps.ts';
import { makeCloudAgentService } from '../services/cloudAgent.ts';
import { registerTestSubAgents } from '../services/testServices.ts';
import { createBridgeHooks } from '../services/toolHooks.ts';
import { createTestBridge, noDecisions, SESSION } from '../testBridge.ts';

/**
 * The answer to a prompt that the host refuses because it believes a turn is still running. Some
 * tests use it the other way round: an answer that differs from it shows that the host knows the
 * turn is over.
 */
const BUSY = {
  ok: false,
  error: { code: 'runtime-unavailable', message: '当前回答尚未结束，请稍后发送', retryable: true },
};

test('a stream that breaks during a turn is opened again once, and events of the old stream are ignored', async () => {
  const { session, prompt, subscribe, ends, sent, clock } = createTestBridge();
  await subscribe();
  await prompt('r1');
  session.start();
  session.dropStreams();
  // No time passes, but the waiting promises and timers that are due can run, so the new stream is
  // open before the next step.
  await clock.advance(0);
  // `streams[0]` is the stream that broke. If its handlers still counted, this event would end
  // turn 1 before the answer arrives.
  session.streams[0].handlers.onEvent({ type: 'turn/end', seq: 99 });
  assert.deepEqual(ends(), []);
  session.answer('答');
  session.end();
  assert.deepEqual(ends(), ['1 completed']);

  await prompt('r2');
  session.start();
  // This is the second break on the same subscription. Now the turn fails for the page and the
  // subscription ends with `stream-error`.
  session.dropStreams();
  await clock.advance(0);
  assert.deepEqual(ends(), ['1 completed', '2 failed DSH_STREAM_ERROR', 'stream-error']);
  // The engine goes on with the turn. The host learns from the records how it ended, once a page subscribes again.
  session.end();
  // The engine has finished turn 2, but no stream was open to report it, so the host still refuses
  // the prompt.
  assert.deepEqual(await prompt('r3', { modelAlias: 'hollarvine-default' }), BUSY);
  // `ends()` reads from `sent`. Once that is emptied, the list below holds only what the new
  // subscription brings: turn 2 is now `completed`, although the page was told earlier that it
  // failed.
  sent.length = 0;
  await subscribe();
  assert.deepEqual(ends(), ['1 completed', '2 completed']);
  assert.notDeepEqual(await prompt('r4', { modelAlias: 'hollarvine-default' }), BUSY);
});

test('if the stream can’t be opened, the page gets its subscription id first and then the error', async () => {
  const { subscribe, sent, bridge } = createTestBridge({
    client: { followSession: () => Promise.reject(new Error('no cookie')) },
  });
  const subscriptionId = await subscribe();
  // The subscription id is already known here, and the error hasn't been sent. In the other order,
  // the page would get an event for an id that it doesn't know.
  assert.deepEqual(sent, []);
  // `setImmediate` runs after the promise callbacks that are already waiting, so the failed
  // opening has been handled by then.
  await new Promise((resolve) => setImmediate(resolve));
  const message = 'follow stream could not be established';
  assert.deepEqual(sent, [
    { subscriptionId, event: { kind: 'stream-error', code: 'runtime-unavailable', message } },
  ]);
  // The failed subscription doesn't stay behind in the registry.
  assert.equal(bridge.registry.size, 0);
});

test('a call of the engine waits until the host knows which turn is running, but at most 3 seconds', async (t) => {
  t.after(resetSharedToolServices);
  let unsentSnapshots: (() => void)[] = [];
  const { session, prompt, subscribe, clock } = createTestBridge({
    client: {
      // Returns a working handle at once but keeps the handlers back. The stream is therefore open
      // while the host doesn't know the session's turns.
      async followSession(_sessionId, handlers) {
        unsentSnapshots.push(() => void session.follow(handlers));
        return { close() {} };
      },
    },
  });
  const sendSnapshots = () => {
    for (const one of unsentSnapshots) one();
    unsentSnapshots = [];
  };
  // `sub` works for the tested session and so has to wait for that session's turns. `other` has no
  // parent and no stream.
  registerTestSubAgents({ parentOf: (sessionId) => (sessionId === 'sub' ? SESSION : null) });
  // Starts all waits at the same moment and notes for each how much test time had passed when it
  // ended. The 4,000 ms go beyond the limit of 3,000 ms, so each wait has ended before the results
  // are collected.
  const measureWaits = async (...sessionIds: string[]) => {
    const calledAt = clock.now();
    const waits = sessionIds.map(async (sessionId) => {
      await waitUntilHostKnowsTurns(() => [sessionId]);
      return clock.now() - calledAt;
    });
    await clock.advance(4_000);
    return Promise.all(waits);
  };

  await prompt('r1');
  assert.deepEqual(await measureWaits(SESSION), [0], 'without a stream, the call doesn’t wait');
  // No page follows the session, so the host opens a stream of its own for the queued prompt. Its
  // snapshot is held back, and the waits for the session and its sub-agent run to the limit.
  await prompt('r2');
  assert.deepEqual(await measureWaits(SESSION, 'sub', 'other'), [3_000, 3_000, 0]);
  clock.setTimeout(sendSnapshots, 1_000);
  assert.deepEqual(await measureWaits(SESSION), [1_000]);
  session.dropStreams();
  sendSnapshots();
  session.dropStreams();
  // What the host learned before the breaks no longer counts. The snapshot arrives after 1,500 ms,
  // which is within the limit, so the call goes on at that moment.
  clock.setTimeout(sendSnapshots, 1_500);
  assert.deepEqual(
    await measureWaits(SESSION),
    [1_500],
    'the call waits until the host has opened the stream again',
  );
  // The snapshot for this page's stream is held back too, but the host's own stream has already
  // delivered the turns.
  await subscribe();
  assert.deepEqual(await measureWaits(SESSION), [0], 'the host knows the turn, even if the page doesn’t yet');
});

/** Creates a bridge with a cloud agent, and an engine that sends its snapshot only when the test calls `tellTurns`. */
function createLateBridge(t: TestContext, baseUrl: string, deps: Partial<DshIpcBridgeDeps> = {}) {
  t.after(resetSharedToolServices);
  const voktTokenProvider = () => createTestToken({ userId: 'lin' });
  // Each opened stream replaces this function, so the snapshot goes to the latest stream. Before
  // the first one, a call does nothing.
  let tellTurns = () => {};
  const lateBridge = createTestBridge({
    deps: { cloudAgentConfig: { baseUrl, datacenterBaseUrl: '', voktTokenProvider }, ...deps },
    client: {
      async followSession(_sessionId, handlers) {
        tellTurns = () => void lateBridge.session.follow(handlers);
        return { close() {} };
      },
    },
  });
  // Registers the shared service that is read just below. The `!` there relies on this order.
  makeCloudAgentService(createBridgeHooks(lateBridge.bridge));
  return {
    ...lateBridge,
    service: getSharedCloudAgentToolService()!,
    /** Sends the engine's snapshot, and returns all events that the page has received. */
    async tellTurns() {
      // Calls the variable of the outer function, not this method, so there is no recursion.
      tellTurns();
      await new Promise((resolve) => setImmediate(resolve));
      return lateBridge.sent.flatMap(({ event }) => (event.kind === 'events' ? event.events : []));
    },
  };
}

test('running cloud tasks are resumed and shown once the engine has sent the session’s turns', async (t) => {
  const filePath = path.join(temporaryFolder(t), 'tasks.json');
  const capabilityId = 'legal.document.write';
  // The stored task names its user by a hash of the same id that `createLateBridge` puts into the
  // token, so it belongs to the user who is signed in.
  const user = hash('sha256', 'lin');
  const task = { taskId: 'left', capabilityId, sessionId: SESSION, user, choiceId: 'auto-turn1' };
  writeFileSync(filePath, JSON.stringify({ version: 1, tasks: [task] }));
  const lateBridge = createLateBridge(t, 'http://127.0.0.1:1', { getOpenCloudTasksFilePath: () => filePath });
  const { session, subscribe, bridge, page, sent, service } = lateBridge;
  // Asks through `dispatch` with the main frame as sender, the way the page does. Gives false if
  // the request is refused.
  const status = async () => {
    const caller = { sender: page, senderFrame: page.mainFrame };
    const answer = await bridge.dispatch('dsh.status', caller, { protocolVersion: 0 });
    return answer.ok && answer.value;
  };
  // The turn is over before the page subscribes, so the page can learn of it only from the
  // snapshot.
  session.start();
  session.end();
  await subscribe();
  // This work isn't sent to the cloud, because a tool on this computer has already done it. The user is told so.
  service.noteTurnLocalToolIntent({ sessionId: SESSION, toolId: 'local_file_tools' });
  service.noteTurnDelegationIntent({ sessionId: SESSION, capabilityId, question: '起草' });
  service.autoDelegateOnTurnTerminal({ sessionId: SESSION, turnKey: 'turn2', terminal: 'completed' });
  await new Promise((resolve) => setImmediate(resolve));
  const runningStatus = { status: 'ready', protocolVersion: 0, workUnderWay: ['auto-turn1'] };
  assert.deepEqual(await status(), { ...runningStatus, promptedSessionIds: [SESSION] });
  // Before the snapshot, the task from the file is reported as work under way but isn't active
  // yet, and the page has received nothing.
  assert.deepEqual([service.activeTaskCount(SESSION), sent], [0, []]);
  const events = await lateBridge.tellTurns();
  // The order matters: the turn's own events come first, then the resumed task that belongs after
  // its answer, and last the notice about the work that wasn't sent.
  assert.deepEqual(
    events.map((event) => (event.type === 'cloud.progress' ? event.stage : event.type)),
    ['turn.started', 'turn.completed', 'host.after-answer.auto-turn1', 'host.undone'],
  );
  assert.deepEqual([await status(), service.activeTaskCount(SESSION)], [runningStatus, 1]);
});

test('text of a cloud task that arrives before the page knows the running turn doesn’t replace the answer', async (t) => {
  // Plays the cloud: a request for events gets a short draft and the end of the task, and each
  // other request gets a task id. The blank line after each event ends it, as the event stream
  // format requires.
  const cloud = createServer(({ url }, response) => {
    const isStream = url?.includes('/events');
    const events = 'event: answer.delta\ndata: {"delta":"草稿"}\n\nevent: completed\ndata: {}\n\n';
    response.end(isStream ? events : '{"data":{"task_id":"t"}}');
  }).listen(0, '127.0.0.1');
  t.after(() => cloud.close());
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(cloud, 'listening');
  const { port } = cloud.address() as AddressInfo;
  const { session, subscribe, service, tellTurns } = createLateBridge(t, `http://127.0.0.1:${port}`);
  await subscribe();
  session.start();
  const ids = { toolId: 'cloud_delegate', requestId: 'r', callId: 'c', sessionId: SESSION };
  const body = JSON.stringify({ ...ids, capabilityId: 'legal.contract.review', input: '审核' });
  const { status } = await service.handleCloudDelegate({ authOk: true, body });
  session.answer('有两处风险。');
  // Collects every text that the page received. The draft from the cloud mustn't be among them,
  // neither before nor in place of the engine's answer.
  const answer = (await tellTurns()).flatMap((event) => ('text' in event ? event.text : []));
  assert.deepEqual([status, answer], [200, ['有两处风险。']]);
});

test('when the engine restarts, its running turns fail and its prompts are dropped', async () => {
  const { session, engine, prompt, subscribe, ends, clock } = createTestBridge();
  const viewBefore = await subscribe();
  await prompt('r1');
  // This prompt waits behind the first one and is lost in the restart.
  await prompt('r2');
  session.start();
  await clock.advance(1);
  for (const state of ['starting', 'ready'] as const) engine(state);
  assert.deepEqual(ends(viewBefore), ['1 failed DSH_RUNTIME_UNAVAILABLE', 'stream-error']);
  const viewAfter = await subscribe();
  assert.deepEqual(ends(viewAfter), ['1 failed DSH_RUNTIME_UNAVAILABLE']);
  assert.notDeepEqual(await prompt('r3', { modelAlias: 'hollarvine-default' }), BUSY);
  session.start();
  session.end();
  // The dropped prompt never became a turn, so the turn of `r3` has number 2.
  assert.deepEqual(ends(viewAfter).at(-1), '2 completed');
});

test('a silent turn is cancelled, unless it waits for the user or another page still gets events', async () => {
  const limit = { turnHangWatchdogMs: 180_000 };
  const hungEnd = '1 failed DSH_TURN_HANG_TIMEOUT';
  // Returns the ends that the page saw, followed by the calls that reached the engine after the
  // turn began. An empty list means that the turn neither failed nor was cancelled.
  const runSilentTurn = async (work: (test: ReturnType<typeof createTestBridge>) => unknown, given = {}) => {
    const test = createTestBridge({ deps: limit, ...given });
    await test.subscribe();
    await test.prompt('r1');
    test.session.start();
    test.calls.length = 0;
    await work(test);
    return [...test.ends(), ...test.calls];
  };
  const cancelled = `cancel ${SESSION}`;
  const frame = { type: 'other' };
  const toolCall = { callId: 'c', toolId: 'web_search' };
  assert.deepEqual(await runSilentTurn(({ clock }) => clock.advance(180_000)), [hungEnd, cancelled]);
  // Any frame restarts the limit, even one of a type without meaning here: 358,000 ms pass in all,
  // but never 180,000 ms in a row.
  assert.deepEqual(
    await runSilentTurn(async ({ clock, session }) => {
      await clock.advance(179_000);
      session.streams[0].handlers.onAssistantStream(frame);
      await clock.advance(179_000);
    }),
    [],
  );
  // A tool call gets more time than the 180,000 ms: the turn survives 449,000 ms of silence and
  // fails at 450,000 ms.
  const callTool = async ({ clock, session }: ReturnType<typeof createTestBridge>, ms: number) => {
    session.record('tool/call', toolCall);
    await clock.advance(ms);
  };
  assert.deepEqual(await runSilentTurn((test) => callTool(test, 449_000)), []);
  assert.deepEqual(await runSilentTurn((test) => callTool(test, 450_000)), [hungEnd, cancelled]);
  assert.deepEqual(
    await runSilentTurn(({ clock }) => clock.advance(1_000_000), {
      parts: () => ({ decisions: { ...noDecisions, hasPending: () => true } }),
    }),
    [],
  );
  // A negative limit switches the check off instead of failing the turn at once.
  assert.deepEqual(
    await runSilentTurn(({ clock }) => clock.advance(1_000_000), { deps: { turnHangWatchdogMs: -5 } }),
    [],
  );
  // After 180,000 ms, the first page has had no event at all, while the second has been silent for
  // only 80,000 ms. The turn fails on the first page alone, and the missing `cancel` shows that
  // the engine may go on with it.
  assert.deepEqual(
    await runSilentTurn(async ({ clock, session, subscribe }) => {
      await subscribe();
      await clock.advance(100_000);
      session.streams[1].handlers.onAssistantStream(frame);
      await clock.advance(80_000);
    }),
    [hungEnd],
  );
});

test('a turn doesn’t count as silent while the engine waits for one of the host’s tools', async (t) => {
  t.after(resetSharedToolServices);
  const { session, prompt, subscribe, ends, clock } = createTestBridge({
    deps: { turnHangWatchdogMs: 180_000 },
  });
  // Keeps the tool call open until the test resolves it.
  const toolOutcome = Promise.withResolvers<ToolEndpointOutcome>();
  registerSharedWorkspaceToolService({ handleWorkspaceRead: () => toolOutcome.promise });
  const callTool = (sessionId: string) => {
    const request = {
      method: 'POST',
      headers: { authorization: 'Bearer secret' },
      socket: { destroyed: false },
    };
    const response = { writeHead() {}, end() {} };
    const body = Buffer.from(JSON.stringify({ sessionId, requestId: 'r' }));
    const given = [request, response, body, 'secret', { info() {} }] as unknown;
    const answered = handleWorkspaceToolRequest(...(given as Parameters<ToolRouteHandler>));
    return { request, answered };
  };
  await subscribe();
  await prompt('r1');
  session.start();
  const { request } = callTool(SESSION);
  // This call of another session is never answered. The turn below fails all the same, so only
  // calls of its own session hold the limit back.
  callTool('dshs_another');
  await clock.advance(1_000_000);
  assert.deepEqual(ends(), []);
  // The engine has given up the request. The tool is still working, but its call no longer
  // protects the turn, and a full limit of silence follows.
  request.socket.destroyed = true;
  await clock.advance(180_000);
  assert.deepEqual(ends(), ['1 failed DSH_TURN_HANG_TIMEOUT']);

  session.end('cancelled');
  await prompt('r2');
  session.start();
  const { answered } = callTool(SESSION);
  await clock.advance(1_000_000);
  toolOutcome.resolve({ status: 200, body: '{}' });
  await answered;
  assert.equal(ends().length, 1);
  // The limit counts from the tool's answer: the 1,000,000 ms before it aren't held against the
  // turn.
  await clock.advance(180_000);
  assert.deepEqual(ends().at(-1), '2 failed DSH_TURN_HANG_TIMEOUT');
});

// Each row gives the end of the test's title, the method of the test clock and the hours by which
// it shifts the time.
for (const [change, clockMethod, hours] of [
  ['if the computer sleeps', 'jump', 8],
  ['if the computer sleeps and its timers go on', 'oversleep', 8],
  ['if the clock is set back', 'jump', -1],
] as const)
  test(`a silent turn fails neither earlier nor later ${change}`, async () => {
    const { session, prompt, subscribe, ends, clock } = createTestBridge({
      deps: { turnHangWatchdogMs: 180_000 },
    });
    const view = await subscribe();
    await subscribe();
    await prompt('r1');
    session.start();
    await clock.advance(60_000);
    clock[clockMethod](hours * 3_600_000);
    // An event on one page's stream makes the host check the time limits of all pages.
    session.streams[1].handlers.onAssistantStream({ type: 'other' });
    // 60,000 ms before the shift and 100,000 ms after it make 160,000 ms of silence, which is
    // below the limit. If the 8 hours counted, the turn would have failed already.
    await clock.advance(100_000);
    assert.deepEqual(ends(view), []);
    // Now 200,000 ms have passed, and the turn must have failed. With the clock set back an hour,
    // a plain comparison of times would let it run about an hour longer.
    await clock.advance(40_000);
    assert.deepEqual(ends(view), ['1 failed DSH_TURN_HANG_TIMEOUT']);
  });

test('if the model can’t be reached, the turn fails on every page but is cancelled only once', async () => {
  const { session, prompt, subscribe, ends, calls, clock } = createTestBridge();
  const views = [await subscribe(), await subscribe()];
  await prompt('r1');
  session.start();
  // The second of two retries is the last one, so no further attempt follows.
  session.record('llm/retry', { mode: 'normal', retry: 2, maxRetries: 2 });
  await clock.advance(90_000);
  for (const view of views) assert.deepEqual(ends(view), ['1 failed DSH_GATEWAY_UNAVAILABLE']);
  // Both pages notice the failure, but a second `cancel` could hit a turn that has started in the
  // meantime.
  assert.deepEqual(calls, ['prompt r1', `cancel ${SESSION}`]);
});
