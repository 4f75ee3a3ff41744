/*
 * Runs one web search service against a test cloud and checks its refusals, the text stored for
 * the model, the notice and the log. The steps depend on each other: the gate remembers a refusal
 * until the turn is cleared, so moving a call changes what the next one meets. `answerMode` and
 * `legalAttempts` are read again at each search, so assigning to them is enough to change the
 * situation.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getSharedWebSearchTokenStore } from '../outsideNames.ts';
import { callerOf, createTestCloud, refusalOf, SESSION } from '../tools/testRetrieval.ts';
import { createWebSearchService } from './service.ts';

test('web pages are marked as unverified, and in rigorous mode the agent must search for statutes first', async () => {
  const { deps, state, clock, requests, notices, log } = createTestCloud();
  let answerMode: 'rigorous' | 'flexible' = 'rigorous';
  let legalAttempts = 0;
  const service = createWebSearchService({
    ...deps,
    answerModeFor: () => answerMode,
    legalRetrievalAttemptsFor: () => legalAttempts,
  });
  const search = callerOf('web_search', service.handleWebSearch);
  const ask = async (more: object = {}) => refusalOf(await search({ query: '新规', ...more }));

  const legalFirst = '428 WEB_SEARCH_LEGAL_FIRST';
  // This session is in rigorous mode without statute searches too, yet it gets 403 and not 428:
  // the permission refusal comes before the gate.
  assert.equal(await ask({ sessionId: 'never-prompted' }), '403 WEB_SEARCH_DENIED');
  // The elements run from left to right: the first search is refused and isn't counted as a call,
  // and the second passes because of that refusal.
  assert.deepEqual([await ask(), service.turnCallCount(SESSION), await ask()], [legalFirst, 0, '200 ok']);
  service.clearTurnTerminal(SESSION, clock.now());
  assert.equal(await ask(), legalFirst);
  // Forgets the last refusal. Otherwise the next search would pass because of it, and not because
  // of `legalAttempts`.
  service.clearTurnTerminal(SESSION);
  legalAttempts = 1;
  assert.equal(await ask(), '200 ok');
  legalAttempts = 0;
  // No refusal is remembered here and the attempts are 0 again, so only the flexible mode opens
  // the gate.
  answerMode = 'flexible';
  const page = { document_title: '民法典第七百二十二条之一' };
  const citations = [page, { ...page, category: '新闻' }];
  state.reply = { body: { context_text: '七月起施行', citations, top_k: 9 } };
  assert.equal(await ask({ requestId: 'r' }), '200 ok');
  assert.match(
    getSharedWebSearchTokenStore().find(SESSION, 'r')?.injection ?? '',
    /未经平台核验的外部参考。\n<<<morvelin-web-search sources=2 grade="unverified-external">>>\n七月起施行\n<<<\/morvelin-web-search>>\n/,
  );
  assert.match(requests[0].url, /\/web-search$/);
  assert.deepEqual(
    notices[0].citations.map(({ citation_id: id, category }) => [id, category]),
    [
      ['wc-1', '网页，未经核验'],
      ['wc-2', '新闻'],
    ],
  );
  assert.equal(log.at(-1), 'web search ok: sources=2 via=session-grant runtime=dsh_agent');

  state.reply = { status: 503, body: { error: { code: 'dsh_web_disabled' } } };
  assert.equal(await ask(), '503 WEB_SEARCH_DISABLED');
  // This code isn't in `backendErrors`, which only knows `dsh_web_rate_limited`, so the general
  // error is expected.
  state.reply = { status: 429, body: { error: { code: 'dsh_rate_limited' } } };
  assert.equal(await ask(), '502 WEB_SEARCH_BACKEND_UNAVAILABLE');
});
