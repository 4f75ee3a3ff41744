/*
 * Checks the path of a tool call: the body is parsed into a call, a repeated call is answered from
 * the store, overlapping calls are joined into one run, and the user's permission is obtained
 * where it is needed. The store, the broker and the approval channel are created inside the tests
 * that use them. The map of running calls belongs to the module and outlives each test, so a run
 * left open under the ids shared here would be joined by a later test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createApprovalChannel } from '../permissionBroker/approvalChannel.ts';
import { createApprovalGrants } from '../permissionBroker/approvalGrants.ts';
import { createPermissionBroker } from '../permissionBroker/permissionBroker.ts';
import { authorizeToolCall, type CallToAuthorize } from './authorizeToolCall.ts';
import { MARKER_TOKENS } from './markerTokenStore.ts';
import { readToolCall, refuseCall, registerAnswer, runOrJoinCall, storedAnswer } from './toolCall.ts';

const ids = { toolId: 'load_skill', sessionId: 's1', requestId: 'r1' };
const ANSWER = { status: 200, body: '{}' };

test('a body is refused if it isn’t a valid call of the tool', () => {
  const read = (changes: object, toolId?: string) =>
    readToolCall(JSON.stringify({ ...ids, ...changes }), { toolId, maxRequestIdLength: 128 });
  const input = { ...ids, callId: 5, query: '违约金' };
  // The number in `callId` becomes an empty text and doesn't invalidate the call, while `input`
  // keeps the raw 5.
  assert.deepEqual(read(input, 'load_skill'), { ...ids, callId: '', input });
  assert.equal(read({ requestId: 'r'.repeat(128), toolId: null })?.toolId, '');
  // Session and request id are required, unlike `callId`. A request id of 128 characters passes
  // above, one of 129 is refused.
  for (const changes of [{ sessionId: '' }, { requestId: 5 }, { requestId: 'r'.repeat(129) }])
    assert.equal(read(changes), null);
  assert.equal(read({}, 'web_search'), null);
  for (const body of ['', 'null', '[]', '"load_skill"'])
    assert.equal(readToolCall(body, { maxRequestIdLength: 128 }), null);
});

test('a repeated call gets its first answer, and a text that can’t be stored gets no marker', () => {
  const { createStore, createToken, formatMarker } = MARKER_TOKENS.skillLoad;
  const store = createStore();
  const marker = formatMarker(createToken());
  const kept = { injection: '', executionHint: 'local', grantedVia: 'approval', registeredAt: Date.now() };
  assert.equal(storedAnswer(store, ids), null);
  const answer = registerAnswer(store, { ...ids, ...kept, marker });
  assert.deepEqual(answer, { status: 200, body: JSON.stringify({ status: 'ok', marker }) });
  assert.deepEqual(storedAnswer(store, ids), answer);
  const hinted = storedAnswer(store, ids, ({ executionHint }) => ({ executionHint }));
  assert.equal(hinted?.body, '{"executionHint":"local"}');
  // The ids are the same and only the marker is new. The store refuses the entry, so the caller
  // gets null instead of a marker that leads to no text.
  assert.equal(registerAnswer(store, { ...ids, ...kept, marker: formatMarker(createToken()) }), null);
});

test('overlapping calls share one run, which stops only if no caller waits any more', async () => {
  const gone = new Set<string>();
  const runs: { readonly isAbandonedByAll: () => boolean; readonly end: () => void }[] = [];
  const call = (caller: string, changes: object = {}) =>
    runOrJoinCall(
      { ...ids, ...changes },
      () => gone.has(caller),
      (isAbandonedByAll) => {
        const { promise, resolve } = Promise.withResolvers<typeof ANSWER>();
        // Each run stays open until the test calls `end`, so the test decides which calls overlap.
        // The length of `runs` counts the runs that were really started.
        runs.push({
          isAbandonedByAll,
          end: () => resolve(isAbandonedByAll() ? refuseCall(499, 'GONE') : ANSWER),
        });
        return promise;
      },
    );
  const first = call('first');
  gone.add('first');
  // The first caller has hung up, but the run hasn't asked yet, so its audience isn't marked as
  // gone and the second call may still join. At `end` one caller of two still waits, so both get
  // the answer.
  const second = call('second');
  assert.equal(runs.length, 1);
  runs[0].end();
  assert.deepEqual([await first, await second], [ANSWER, ANSWER]);

  const lost = call('first');
  void call('elsewhere', { sessionId: 's2' });
  void call('other tool', { toolId: 'web_search' });
  assert.equal(runs.length, 4);
  // Asking has an effect: it marks the audience of run 1 as gone for good. The next call with the
  // same ids therefore starts run 4 instead of joining.
  assert.equal(runs[1].isAbandonedByAll(), true);
  const again = call('again');
  runs[1].end();
  assert.equal((await lost).status, 499);
  // Run 1 ended after run 4 had taken its place in the map. Its cleanup must leave the newer entry
  // alone, otherwise this call would start a sixth run.
  assert.equal(call('too'), again);
  runs[4].end();
  assert.deepEqual(await again, ANSWER);
});

test('if a tool call has failed, the same call runs again instead of returning the old error', async () => {
  const run = async () => {
    throw new Error('lost');
  };
  await assert.rejects(runOrJoinCall(ids, undefined, run), /lost/);
  assert.deepEqual(await runOrJoinCall(ids, undefined, async () => ANSWER), ANSWER);
});

test('the user is asked if the broker or the tool requires his permission', async () => {
  const broker = createPermissionBroker({ grants: createApprovalGrants() });
  const cards: string[] = [];
  let decision: 'allow-once' | 'reject' = 'reject';
  const channel = createApprovalChannel({
    broker,
    sendResult: async () => {},
    onApprovalRequested({ approvalId, summary, operation, target }) {
      cards.push(`${summary}：${operation} ${target}`);
      const grant = decision === 'allow-once' ? ({ grant: 'session' } as const) : {};
      // The microtask delivers the decision after this callback has returned. A rejection carries
      // no grant.
      queueMicrotask(() => void channel.decide({ approvalId, decision, ...grant }));
    },
  });
  const ask = (changes: Partial<CallToAuthorize>, mustAsk = false) =>
    authorizeToolCall(
      { broker, channel },
      { ...ids, callId: '', arguments: {}, capabilityVersion: 'v1', ...changes },
      { reason: '助手请求', target: '甲.docx' },
      { mustAsk: () => mustAsk },
    );
  const reading: Partial<CallToAuthorize> = {
    toolId: 'document_capability',
    arguments: { action: 'read' },
    dataEgress: { destination: 'morvelin-cloud', contentClass: 'full-content' },
  };

  assert.deepEqual(await ask({}), { ok: true, via: 'basic-capability' });
  assert.deepEqual(await ask({ toolId: 'a b' }), {
    ok: false,
    refusal: 'denied',
    reason: 'invalid-capability',
  });
  assert.equal(cards.length, 0);
  assert.deepEqual(await ask({}, true), { ok: false, refusal: 'rejected' });
  assert.deepEqual(await ask(reading), { ok: false, refusal: 'rejected' });
  // Card 0 came from `mustAsk`, so card 1 is the first one for the reading. It must tell the user
  // that the full text leaves the computer.
  assert.match(cards[1], /^助手请求，正文会发给云端的模型：.+ 甲\.docx$/);
  decision = 'allow-once';
  assert.deepEqual(await ask(reading), { ok: true, via: 'approval' });
  // The approval above was granted for the session, so the same reading passes without a fourth
  // card. The earlier rejection wasn't remembered: the user was asked again.
  assert.deepEqual(await ask(reading), { ok: true, via: 'session-grant' });
  assert.equal(cards.length, 3);
});
