// Tests the agent bridge, which connects the page with the engine. Uses the stand-in engine.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type DshProjectedEventDto, eventsOfType } from '#shared/protocol/eventFields.ts';
import { openBridge } from './testAgentBridge.ts';

/**
 * Joins the pieces in the order of their arrival, so that answers can be compared however they
 * were cut.
 */
const answerTextOf = (events: readonly DshProjectedEventDto[]) =>
  eventsOfType(events, 'answer.delta')
    .map(({ text }) => text)
    .join('');

test('an answer arrives in pieces, and a later subscription gets the same answer', async (t) => {
  const { start, ask, subscribe, page, hasEndedTurns, turnEndsOf } = await openBridge(t);
  await start();
  const sessionId = (await ask('dsh.createSession'))?.sessionId;
  const firstSubscription = await subscribe(sessionId);
  assert.equal(await ask('dsh.prompt', { sessionId, text: '违约金过高怎么办？' }), null);
  await page.until(hasEndedTurns(1));
  const answer = answerTextOf(page.events(firstSubscription));
  assert.match(answer, /^关于“违约金过高怎么办？”/);
  // More than ten pieces show that the answer was streamed and didn't come as one block.
  assert.ok(page.events(firstSubscription).filter(({ type }) => type === 'answer.delta').length > 10);

  const secondSubscription = await subscribe(sessionId);
  // The second subscription is made after the turn has ended, so it gets a replay. There the
  // single turn yields two end entries: 'turn.completed', then one with the thinking text.
  await page.until(hasEndedTurns(2, secondSubscription));
  assert.equal(answerTextOf(page.events(secondSubscription)), answer);
  const [end, thinking] = turnEndsOf(secondSubscription);
  assert.equal(end.type, 'turn.completed');
  assert.match(String(thinking.thinkingText), /^先看用户问的是什么/);
});

test('after a turn is stopped, the next prompt in the queue runs', async (t) => {
  const { model, start, ask, subscribe, page, hasEndedTurns, turnEndsOf } = await openBridge(t);
  await start();
  const sessionId = (await ask('dsh.createSession'))?.sessionId;
  await subscribe(sessionId);
  // Holding the model keeps the first answer open, so that the second prompt has to wait in the
  // queue and the cancellation meets a running turn.
  model.hold();
  await ask('dsh.prompt', { sessionId, text: '第一问' });
  await ask('dsh.prompt', { sessionId, text: '第二问' });
  // Waits until the answer has begun; otherwise the cancellation could arrive before there is an
  // answer to interrupt.
  await page.until(() => page.events().some(({ type }) => type === 'answer.delta'));
  assert.deepEqual(await ask('dsh.cancel', { sessionId }), { accepted: true });
  // The second prompt needs the model to go on, or its turn would never complete.
  model.letGo();
  await page.until(hasEndedTurns(2));
  assert.deepEqual(
    turnEndsOf().map(({ type }) => type),
    ['turn.cancelled', 'turn.completed'],
  );
  assert.match(answerTextOf(page.events()), /关于“第二问”/);
});

test('an engine killed in the middle of an answer ends the turn, and the next question works', async (t) => {
  const { model, start, become, ask, subscribe, page, hasEndedTurns, turnEndsOf } = await openBridge(t);
  const engine = await start();
  const sessionId = (await ask('dsh.createSession'))?.sessionId;
  await subscribe(sessionId);
  model.hold();
  await ask('dsh.prompt', { sessionId, text: '讲一讲' });
  await page.until(() => page.events().some(({ type }) => type === 'answer.delta'));
  // Not awaited yet: the checks below look at what the page gets while the engine is still
  // stopping.
  const untilStopped = engine.stop();
  become('starting');
  const interrupted = {
    type: 'turn.failed',
    code: 'DSH_RUNTIME_UNAVAILABLE',
    message: '本轮回答中断，可点击重新生成重试',
  };
  // There is no waiting before this check, so the failure must already be there once `become`
  // returns. Only the three listed fields are compared.
  assert.partialDeepStrictEqual(turnEndsOf(), [interrupted]);
  assert.deepEqual(page.lastEvent(), {
    kind: 'stream-error',
    code: 'runtime-unavailable',
    message: 'sidecar runtime left ready state',
  });

  await untilStopped;
  model.letGo();
  await start();
  // The earlier subscription ended with a stream error, so the restarted engine needs a new one.
  const newSubscription = await subscribe(sessionId);
  await ask('dsh.prompt', { sessionId, text: '再问一次' });
  await page.until(() => turnEndsOf(newSubscription).some(({ type }) => type === 'turn.completed'));
  // The replay begins with the interrupted turn, which therefore comes before the completed one.
  assert.partialDeepStrictEqual(turnEndsOf(newSubscription)[0], interrupted);
  assert.ok(hasEndedTurns(2, newSubscription)());
});

test('64 subscriptions succeed and the 65th is refused', async (t) => {
  const { start, ask, subscribe } = await openBridge(t);
  await start();
  const sessionId = (await ask('dsh.createSession'))?.sessionId;
  // All 64 are for one session, so the limit counts subscriptions and not sessions.
  const ids = await Promise.all(Array.from({ length: 64 }, () => subscribe(sessionId)));
  assert.equal(new Set(ids).size, 64);
  await assert.rejects(subscribe(sessionId), /field-limit-exceeded.*subscription count exceeds limit/);
  // Giving one up makes room again, which the last call proves by succeeding.
  await ask('dsh.subscribe', { op: 'unsubscribe', subscriptionId: ids[0] });
  await subscribe(sessionId);
});
