// Tests the stand-in engine: runs it as a separate process and sends requests to it as the host does.
import assert from 'node:assert/strict';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { startTestModel } from '../testModel.ts';
import {
  createStreamListener,
  type EngineEvent,
  engineHome,
  sendPrompt,
  startEngine,
  startModel,
} from './testEngine.ts';

/**
 * Starts the model before the engine, because the engine's home needs the model's URL. The token
 * exchange gives the client its cookie, so the requests that follow are accepted. It also uses up
 * the token: the `token` that is returned can't be exchanged again.
 */
async function startReadyEngine(t: Parameters<typeof startEngine>[0], patch?: string) {
  const model = await startModel(t);
  const home = engineHome(t, model.baseURL, patch);
  const engine = await startEngine(t, home);
  await engine.client.exchangeToken(engine.token);
  return { ...engine, model, home };
}

test('the launch token can be exchanged only once, and requests without its cookie are refused', async (t) => {
  const { client, token } = await startReadyEngine(t);
  assert.deepEqual(await client.healthCheck(), { ok: true, status: 200 });
  // The helper has already exchanged this token, so the second attempt gets 401 instead of the
  // redirect with 303.
  await assert.rejects(client.exchangeToken(token), /expected 303, got 401/);
  client.discardCredentials();
  // Without a cookie, the health check still resolves and reports the status, while calls such as
  // `sessionCreate` reject.
  assert.equal((await client.healthCheck()).status, 401);
  await assert.rejects(client.sessionCreate(), { name: 'SidecarAuthError' });
});

test('after a lost connection, a client gets the answer so far and then the rest', async (t) => {
  const { client, model, fault } = await startReadyEngine(t);
  // Must come before the prompt. The model then sends only part of its answer, so the turn is
  // still running when the connection drops.
  model.hold();
  const { sessionId } = await client.sessionCreate();
  assert.match(sessionId, /^dshs_[0-9a-f]{32}$/);
  const firstListener = createStreamListener();
  await client.followSession(sessionId, firstListener.handlers);
  await sendPrompt(client, sessionId, '合同违约怎么办？');
  await firstListener.until(() => firstListener.items.filter(({ kind }) => kind === 'frame').length > 5);
  // Unlike most faults, this one isn't kept for later: `trigger` terminates all open streams at
  // once.
  await fault('drop-streams');
  await firstListener.until(() => firstListener.items.at(-1)?.kind === 'end');

  const secondListener = createStreamListener();
  await client.followSession(sessionId, secondListener.handlers);
  // The model may continue only after the second listener is connected. Otherwise the rest of the
  // answer could already be in the snapshot instead of arriving as events.
  model.letGo();
  const snapshot = secondListener.items[0].value as {
    records: unknown[];
    assistantStream: { activeAttempt: { stream: unknown[] } };
  };
  // The snapshot carries the pieces that were streamed before the drop, so the client can show the
  // unfinished answer without waiting for the model.
  assert.ok(snapshot.assistantStream.activeAttempt.stream.length > 5);
  await secondListener.until(secondListener.hasEndedTurns());
  const order = secondListener.events().map(({ type }) => type);
  // The start of the turn and the user's message are missing here, because they happened before
  // this listener connected.
  assert.deepEqual(order, ['assistant/attempt', 'assistant/message', 'step/end', 'turn/end']);
  assert.deepEqual(secondListener.events().at(-1)?.data.reason, { kind: 'completed' });
  assert.equal(model.received[0].authorization, 'Bearer key-1');
});

test('a session id that leads out of the sessions folder is refused', async (t) => {
  const { client, home } = await startReadyEngine(t);
  // A valid prefix isn't enough: in the third id, `dshs_1/..` cancels itself out, which leaves
  // `../../outside`, the same path as in the first id.
  for (const sessionId of ['../../outside', '..', 'dshs_1/../../../outside'])
    await assert.rejects(client.sessionCreate({ sessionId }), { name: 'SidecarRpcError' });
  // The refusal alone wouldn't show that nothing had been written before it.
  assert.equal(existsSync(path.join(home, 'outside')), false);
});

test('opening a stream fails if the engine closes it before the first message', async (t) => {
  const { client, fault } = await startReadyEngine(t);
  const { sessionId } = await client.sessionCreate();
  await fault('close-at-once');
  await assert.rejects(client.followSession(sessionId, {}), /closed before first frame/);
  // Has to be set again, because `takePending` removes a fault when it takes effect. The first one
  // was used up by `followSession`.
  await fault('close-at-once');
  await assert.rejects(client.openEventsStream({}), /closed before ready frame/);
});

test('a prompt that is sent again because the response was lost starts only one turn', async (t) => {
  const { client, fault } = await startReadyEngine(t);
  const { sessionId } = await client.sessionCreate({ sessionId: 'dshs_mine' });
  assert.equal(sessionId, 'dshs_mine');
  const listener = createStreamListener();
  await client.followSession(sessionId, listener.handlers);
  // The engine accepts the next prompt but its response is lost, so the client sends the same
  // prompt again.
  await fault('drop-answer');
  assert.deepEqual(await sendPrompt(client, sessionId, '第一问'), { accepted: true });
  await sendPrompt(client, sessionId, '第二问');
  await listener.until(listener.hasEndedTurns(2));
  // Three requests arrive, two for the first question and one for the second, but they make only
  // two turns.
  assert.equal(listener.events().filter(({ type }) => type === 'turn/start').length, 2);
});

test('after a crash, sessions continue, and cookies stay valid until the secret is deleted', async (t) => {
  const { client, home, stop, model } = await startReadyEngine(t);
  // Kept so that the same cookie can be tried on the later engines, whose clients get cookies of
  // their own.
  const cookie = client.requireCookie();
  const { sessionId } = await client.sessionCreate();
  const { sessionId: unusedSessionId } = await client.sessionCreate();
  const listener = createStreamListener();
  await client.followSession(sessionId, listener.handlers);
  await sendPrompt(client, sessionId, '记住这一点');
  await listener.until(listener.hasEndedTurns());
  model.hold();
  await sendPrompt(client, sessionId, '说到一半');
  // Waits until the second question is recorded. If the engine stopped earlier, the question could
  // be lost and there would be no second turn to continue from.
  await listener.until(() => listener.events().filter(({ type }) => type === 'user/message').length === 2);
  await stop();
  // Only after the stop, so that the old engine can't complete the answer. The next engine needs a
  // model that answers fully.
  model.letGo();

  const nextEngine = await startEngine(t, home);
  await nextEngine.client.exchangeToken(nextEngine.token);
  const nextListener = createStreamListener();
  await nextEngine.client.followSession(sessionId, nextListener.handlers);
  const { records } = nextListener.items[0].value as { records: { event: EngineEvent }[] };
  // Turn 1 was completed and turn 2 was open at the crash. The next engine closes turn 2 before
  // any new prompt, so its end is already the last record in the snapshot.
  assert.deepEqual(records.at(-1)?.event.data, { turn: 2, reason: { kind: 'interrupted' } });
  await sendPrompt(nextEngine.client, sessionId, '继续');
  await nextListener.until(nextListener.hasEndedTurns());
  // `conversationOf` builds the messages from the stored events, so the question whose answer was
  // interrupted is sent to the model again too.
  const questions = model.received.at(-1)?.body.messages.filter(({ role }) => role === 'user');
  assert.deepEqual(
    questions?.map(({ content }) => content),
    ['记住这一点', '说到一半', '继续'],
  );
  await sendPrompt(nextEngine.client, unusedSessionId, '第一问');

  const statusAt = async (address: string) => (await fetch(address, { headers: { cookie } })).status;
  assert.equal(await statusAt(nextEngine.client.origin), 200);
  // The engine has to end first, because `occupyHome` refuses a second engine in the same home.
  await nextEngine.stop();
  rmSync(path.join(home, '.credentials.yaml'));
  const lastEngine = await startEngine(t, home);
  assert.equal(await statusAt(lastEngine.client.origin), 401);
});

test('the host decides approvals, answers questions and learns which files are handed over', async (t) => {
  const { client } = await startReadyEngine(t);
  const { sessionId } = await client.sessionCreate();
  const listener = createStreamListener();
  await client.followSession(sessionId, listener.handlers);
  // Filled in by `onReady`. The other handlers read it when a request arrives, because each answer
  // must name the client that gives it.
  let clientId = '';
  const requests: unknown[] = [];
  await client.openEventsStream({
    onReady: (id) => {
      clientId = id;
    },
    onApprovalWaterfall: ({ eventId, request }) => {
      requests.push(request.toolName);
      // The request was pushed just before, so the length is 1 for the first write, which is
      // allowed, and 2 for the second, which is rejected.
      const value = requests.length === 1 ? 'allowed-once' : 'rejected';
      void client.postEventResult({ clientId, eventId, value });
    },
    onUserQuestionWaterfall: ({ eventId, request }) => {
      requests.push(request.questions);
      const answers = [{ id: 'q1', selected: ['甲方'] }];
      void client.postUserQuestionAnswer({ clientId, eventId, value: { answers } });
    },
  });
  const questions = [{ id: 'q1', question: '代表哪一方？', options: [{ label: '甲方' }] }];
  // The test model turns each line into a tool call, in this order.
  await sendPrompt(
    client,
    sessionId,
    [
      '调用 write {"path":"意见.md","content":"# 意见"}',
      '调用 write {"path":"意见.md","content":"改掉"}',
      `调用 ask_user_question ${JSON.stringify({ questions })}`,
      '调用 read {"path":"意见.md"}',
      '调用 present {"files":[{"path":"意见.md","description":null}]}',
    ].join('\n'),
  );
  await listener.until(listener.hasEndedTurns());
  assert.deepEqual(requests, ['write', 'write', questions]);
  const results = listener.events().filter(({ type }) => type === 'tool/result');
  const texts = results.map(({ data }) => {
    const { content } = data.message as { content: { result: string }[] };
    return [data.isError, content[0].result];
  });
  // The read returns the text of the first write, which shows that the rejected second write left
  // the file unchanged.
  assert.deepEqual(texts, [
    [false, '已写入 意见.md'],
    [true, 'the user rejected this call'],
    [false, '{"answers":[{"id":"q1","selected":["甲方"]}]}'],
    [false, '# 意见'],
    [false, '文件已交付。'],
  ]);
  const presented = listener.events().find(({ type }) => type === 'deliverables/presented');
  // The `null` description is left out of the event, not passed on.
  assert.deepEqual(presented?.data.files, [{ path: '意见.md' }]);
});

test('a file is handed over after other tools have written it, even if a question to the user is still open', async (t) => {
  const files = [{ path: '函.md' }, { path: '附件.md' }];
  // Maps a prompt to the model's scripted answers. All three calls are in one answer, with
  // `present` before the write on which it depends.
  const model = await startTestModel({
    改函: [
      {
        calls: [
          ['present', { files }],
          ['ask_user_question', { questions: [] }],
          ['write', { path: '函.md', content: '第二稿' }],
        ],
      },
    ],
  });
  t.after(model.close);
  const home = engineHome(t, model.realModel.url.origin);
  const { client, token } = await startEngine(t, home);
  await client.exchangeToken(token);
  const { sessionId } = await client.sessionCreate();
  const listener = createStreamListener();
  await client.followSession(sessionId, listener.handlers);
  let clientId = '';
  await client.openEventsStream({
    onReady: (id) => {
      clientId = id;
    },
    // There is no handler for questions, so the question to the user stays open.
    onApprovalWaterfall: ({ eventId }) =>
      void client.postEventResult({ clientId, eventId, value: 'allowed-once' }),
  });
  await sendPrompt(client, sessionId, '改函');
  const results = () => listener.events().filter(({ type }) => type === 'tool/result');
  // Waits for two results, not for the end of the turn: the open question never gets a result, so
  // the turn can't end.
  await listener.until(() => results().length === 2);
  const order = listener.events().map(({ type }) => type);
  // The first result is that of the write. So `present` waited for it although it was called
  // first, but didn't wait for the question.
  assert.ok(order.indexOf('deliverables/presented') > order.indexOf('tool/result'));
  assert.equal(readFileSync(path.join(home, '函.md'), 'utf8'), '第二稿');
  // The second result belongs to `present`. It names the file that doesn't exist, yet the event
  // for the handover was still sent.
  assert.match(JSON.stringify(results()[1].data), /工作目录中没有 附件\.md，/);
});

test('a turn can be cancelled, survives two failed model calls, and fails after three', async (t) => {
  const { client, model } = await startReadyEngine(t);
  const { sessionId } = await client.sessionCreate();
  const listener = createStreamListener();
  await client.followSession(sessionId, listener.handlers);
  // Keeps the answer unfinished, so that there is a running turn to cancel.
  model.hold();
  await sendPrompt(client, sessionId, '慢慢说');
  await listener.until(() => listener.items.some(({ kind }) => kind === 'frame'));
  assert.deepEqual(await client.sessionCancel(sessionId), { accepted: true });
  await listener.until(listener.hasEndedTurns(1));
  model.letGo();
  // Each model call takes one entry. A broken stream and a 503 both count as retryable, so the
  // third call gets a normal answer and the turn completes.
  model.options.refusals.push('break-off', 503);
  await sendPrompt(client, sessionId, '再来');
  await listener.until(listener.hasEndedTurns(2));
  // The third refusal uses up the last attempt, so this turn ends with an error.
  model.options.refusals.push(503, 503, 503);
  await sendPrompt(client, sessionId, '又来');
  await listener.until(listener.hasEndedTurns(3));
  const ends = listener.events().filter(({ type }) => type === 'turn/end');
  assert.deepEqual(
    ends.map(({ data }) => (data.reason as { kind: string }).kind),
    ['cancelled', 'completed', 'error'],
  );
});
