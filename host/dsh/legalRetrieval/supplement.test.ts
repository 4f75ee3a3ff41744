/*
 * Checks the host's own searches for cited statutes, which have a limit of four queries per turn,
 * separate from that of the agent's searches. The tests call the service directly and read the ids
 * of the sent requests, because these show how the queries were numbered. A failed query still
 * uses up a part of the limit, while a refused request sends nothing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { registerRuntimeSession } from '../tools/runtimeSessionRegistry.ts';
import { createTestCloud, SESSION } from '../tools/testRetrieval.ts';
import { createLegalRetrievalService, type LegalRetrievalDeps } from './service.ts';

const TURN = `${SESSION}:turn:3`;

function start(changes: Partial<LegalRetrievalDeps> = {}) {
  const cloud = createTestCloud();
  const service = createLegalRetrievalService({ ...cloud.deps, ...changes });
  const repair = (queries: readonly unknown[], turnRequestId = TURN, sessionId = SESSION) =>
    service.supplementLegalRetrieval({ sessionId, turnRequestId, queries });
  // Request ids in the order of sending. They end in the query's number within the turn.
  const sent = () => cloud.requests.map(({ body }) => (body as { request_id: string }).request_id);
  return { ...cloud, service, repair, sent };
}

test('all requests for a turn together may use at most four queries', async () => {
  const { state, repair, sent, notices, service, clock } = start();
  state.reply = { body: { citations: [{ document_title: '民法典第五百八十四条' }] } };
  // The empty and the overlong query are never sent, but they are included in `truncated`: 3 given
  // - 1 executed = 2.
  const first = await repair(['', '一', '长'.repeat(501)]);
  assert.deepEqual([first.ok, first.executed, first.truncated, first.citations.length], [true, 1, 2, 1]);
  // The second request starts before the first is answered. It must see 1 + 2 = 3 queries as used,
  // and may send just one.
  const both = await Promise.all([repair(['二', '三']), repair(['四', '五'])]);
  assert.deepEqual(
    both.map(({ executed, truncated }) => [executed, truncated]),
    [
      [2, 0],
      [1, 1],
    ],
  );
  // A used-up limit isn't an error, so `ok` stays true.
  assert.deepEqual(await repair(['六', '七']), {
    ok: true,
    code: null,
    citations: [],
    executed: 0,
    truncated: 2,
  });
  // Sorted, because the two simultaneous requests may send their queries in mixed order.
  assert.deepEqual(
    sent().sort(),
    [1, 2, 3, 4].map((number) => `${TURN}-cr-${number}`),
  );
  assert.deepEqual(notices.map(({ callId }) => callId).sort(), sent().sort());
  assert.equal(service.turnCallCount(SESSION), 0);

  const endedAt = clock.now();
  await clock.advance(1);
  service.clearTurnTerminal(SESSION, endedAt);
  // This turn id has no character that can be used in a request id, so the id begins with `turn`
  // instead. It was counted after `endedAt`, and therefore survives the second clearing below.
  assert.equal((await repair(['八'], '￥')).executed, 1);
  assert.equal(sent().at(-1), 'turn-cr-1');
  service.clearTurnTerminal(SESSION, endedAt);
  assert.deepEqual([service.repairQueryCount(TURN), service.repairQueryCount('￥')], [0, 1]);
});

test('a failed query returns no citations, but counts towards the limit', async () => {
  const { state, repair, log, clock } = start();
  const failures: [typeof state.reply, string | undefined][] = [
    [{ status: 502, body: '' }, '(purpose=citation_repair status=502)'],
    [{ body: '<html>' }, '(purpose=citation_repair): not JSON'],
    [new Promise(() => {}), '(purpose=citation_repair): timeout'],
    [{ body: [] }, undefined],
  ];
  for (const [reply, line] of failures) {
    state.reply = reply;
    log.length = 0;
    const repairing = repair(['一']);
    // Only the reply that never comes needs this time to pass. The 55 seconds are the limit of the
    // agent's searches, too.
    await clock.advance(55_000);
    const { ok, executed, citations } = await repairing;
    assert.deepEqual([ok, executed, citations.length], [true, 1, 0]);
    // The summary is logged last in any case, so a failure was logged only if there are at least
    // two lines. A JSON array logs none.
    assert.equal(
      log.length > 1 ? log[0] : undefined,
      line && `legal retrieval supplement query failed ${line}`,
    );
  }
  // The four failed queries have used up the limit.
  assert.equal((await repair(['一'])).executed, 0);
});

test('an invalid or forbidden request is refused before anything is sent', async () => {
  const { repair, state, requests } = start();
  registerRuntimeSession('other', 'qwen_plus');
  const codes = async () => [
    (await repair([' '])).code,
    (await repair(['一'], 'k'.repeat(129))).code,
    (await repair(['一'], TURN, '')).code,
    (await repair(['一'], TURN, 'other')).code,
    (await start({ toolFaceEnabled: () => false }).repair(['一'])).code,
    (await start({ backendBaseUrl: '' }).repair(['一'])).code,
  ];
  const [bad, denied, unavailable] = ['BAD_REQUEST', 'DENIED', 'BACKEND_UNAVAILABLE'].map(
    (error) => `LEGAL_RETRIEVAL_${error}`,
  );
  assert.deepEqual(await codes(), [bad, bad, bad, denied, denied, unavailable]);
  state.token = null;
  // The token is needed last, so this request has passed the other checks.
  assert.equal((await repair(['一'])).code, unavailable);
  assert.equal(requests.length, 0);
});
