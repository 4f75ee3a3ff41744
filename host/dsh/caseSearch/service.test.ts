/*
 * Runs the case search against a test cloud that records the requests and the questions for
 * permission, and that answers as `state` says. Each search is reduced to one text of status and
 * body, so that one comparison covers both. The first test compares what is sent with what was
 * asked for. The second goes through the causes of failure and changes `state` from step to step,
 * so its steps depend on their order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestCloud } from '../tools/testRetrieval.ts';
import { createCaseSearchService } from './service.ts';

function start() {
  const cloud = createTestCloud();
  const service = createCaseSearchService({ ...cloud.deps, datacenterBaseUrl: 'https://data.example/' });
  const search = async (input: unknown, authOk = true) => {
    const { status, body } = await service.handleCaseSearch({ authOk, body: JSON.stringify(input) });
    return `${status} ${body}`;
  };
  return { ...cloud, search };
}

test('invalid inputs of a search are corrected or left out, and the answer is returned unchanged', async () => {
  const { state, search, requests, asked } = start();
  state.reply = { body: '<cases/>' };
  assert.equal(
    await search({ query: ' 违约金 ', page: 2.7, page_size: 50, court: ' ', callId: 'c' }),
    '200 <cases/>',
  );
  // Page 2.7 is rounded down to 2, size 50 is cut to 20, and the blank court disappears. The slash
  // at the end of the base URL must not appear twice in the address.
  const [{ url, request, body }] = requests;
  assert.equal(url, 'https://data.example/data-center/api/v1/cases/search');
  const headers = { 'content-type': 'application/json', 'Vokt-auth': 'bearer user-token', 'User-Type': 'pc' };
  assert.deepEqual(request.headers, headers);
  assert.deepEqual(body, { page: 2, page_size: 20, keyword: '违约金' });
  assert.deepEqual([asked[0].callId, asked[0].arguments], ['c', { query: '违约金' }]);

  await search({ case_no: '案'.repeat(600), page: '3', page_size: 0, document_type: '判决书' });
  // The text '3' isn't a number and 0 is below 1, so both get their defaults. The limit of 500
  // characters holds for the query, not for the case number, which has 600 here.
  const expectedBody = { page: 1, page_size: 10, case_no: '案'.repeat(600), document_type: '判决书' };
  assert.deepEqual(requests[1].body, expectedBody);
});

test('a failed search returns the error code for its cause', async () => {
  const { state, search, clock } = start();
  // `JSON.stringify` leaves out an undefined message, so a refusal without one is compared as a
  // bare code.
  const refusal = (status: number, code: string, message?: string) =>
    `${status} ${JSON.stringify({ error: { code: `CASE_SEARCH_${code}`, message } })}`;
  const nothingAsked = refusal(400, 'BAD_QUERY', 'query 和 case_no 至少提供一个');
  assert.equal(await search(null, false), refusal(401, 'UNAUTHENTICATED'));
  assert.equal(await search(null), refusal(400, 'BAD_REQUEST'));
  // An array passes the check for an object and is refused only because it has no query.
  assert.equal(await search([]), nothingAsked);
  assert.equal(await search({ query: ' ', case_no: 5 }), nothingAsked);
  assert.equal(
    await search({ query: '长'.repeat(501) }),
    refusal(400, 'BAD_QUERY', 'query 超过 500 字符上限'),
  );

  const query = '违约金';
  state.token = null;
  assert.equal(await search({ query }), refusal(503, 'UNAVAILABLE', '认证 token 不可用'));
  state.decision = 'deny';
  // The token is still null here. That the answer is DENIED shows that permission is decided
  // before the token is read.
  assert.equal(await search({ query }), refusal(403, 'DENIED'));
  Object.assign(state, { decision: 'ask', answer: 'rejected' });
  assert.equal(await search({ query }), refusal(403, 'REJECTED'));

  Object.assign(state, { answer: 'allowed-once', token: 'user-token', reply: { status: 404, body: '' } });
  assert.equal(await search({ query }), refusal(502, 'UPSTREAM_FAILED', 'datacenter 返回 404'));
  const failed = refusal(502, 'UPSTREAM_FAILED', 'datacenter 检索请求失败');
  // The first reply fails before any answer, the second while the body is being read. Both must
  // look the same to the agent.
  for (const reply of [new Error('no connection'), { body: new Error('broken off') }]) {
    state.reply = reply;
    assert.equal(await search({ query }), failed);
  }
  // This reply never comes, so only the timeout of 60 seconds can end the search. The test clock
  // makes it pass at once.
  state.reply = new Promise(() => {});
  const waiting = search({ query });
  await clock.advance(60_000);
  assert.equal(await waiting, failed);
});
