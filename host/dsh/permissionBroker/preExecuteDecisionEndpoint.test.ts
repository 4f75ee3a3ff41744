/*
 * Starts the decision endpoint on a real URL, sends it requests with fetch, and compares the
 * status together with the error code or JSON body. A test either passes its own decision source
 * or leaves it out, in which case the endpoint uses the shared registered one. The last test calls
 * the admission function directly, without the endpoint, and compares the host's list of its own
 * tools with the table of tool packages.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { registerSharedTurnNews } from '../../common/turnNews.ts';
import { createBoundedLogger } from '../boundedLog.ts';
import { TOOL_FACES } from '../tools/toolFaces.ts';
import { createPreExecuteDecisionEndpoint } from './preExecuteDecisionEndpoint.ts';
import {
  admitMainOwnedToolDecision,
  getSharedPreExecuteDecisionSource,
  MAIN_OWNED_TOOL_IDS,
  type PreExecuteDecisionSource,
  registerSharedPreExecuteDecisionSource,
} from './preExecuteDecisionSource.ts';
import type { BrokerDecision, ClientToolRequest } from './toolDecision.ts';

/**
 * Written out here and not imported, so a change to the path in the contract makes these tests
 * fail.
 */
const PATH = '/morvelin/tools/pre-execute.decide';
const ASK: BrokerDecision = { kind: 'ask', capabilityKey: 'tool:bash' };

async function startEndpoint(t: TestContext, source?: PreExecuteDecisionSource | null) {
  const endpoint = createPreExecuteDecisionEndpoint({
    secret: 'secret',
    source,
    logger: createBoundedLogger(),
  });
  const url = await endpoint.start();
  t.after(() => endpoint.stop());
  return async (body: string, { path = PATH, method = 'POST', authorization = 'Bearer secret' } = {}) => {
    // fetch throws if a GET request has a body, so the body is added just for POST.
    const init = { method, headers: { authorization }, ...(method === 'POST' && { body }) };
    const answer = await fetch(url + path, init);
    const json = (await answer.json()) as { error?: { code: string } };
    // Errors are reduced to their code, so their message texts can change without breaking a test.
    // Other answers are compared as complete JSON, which would reveal an extra field such as via
    // or capabilityKey.
    return `${answer.status} ${json.error?.code ?? JSON.stringify(json)}`;
  };
}

test("the response doesn't say which rule allowed the call", async (t) => {
  const decisions: [BrokerDecision, answer: string][] = [
    [{ kind: 'allow', via: 'session-grant', capabilityKey: 'tool:read' }, '200 {"decision":"allow"}'],
    [ASK, '200 {"decision":"ask"}'],
    [
      { kind: 'deny', reason: 'runtime-owner-unsupported' },
      '200 {"decision":"deny","reason":"tool request rejected: runtime owner not supported"}',
    ],
    [
      { kind: 'deny', reason: 'invalid-capability' },
      '200 {"decision":"deny","reason":"tool request rejected: capability contract cannot be established"}',
    ],
  ];
  const queue = decisions.map(([decision]) => decision);
  // Each request takes the next decision from the queue, so the loop has to wait for one answer
  // before it sends the next request.
  const ask = await startEndpoint(t, { decide: () => queue.shift() as BrokerDecision });
  for (const [, answer] of decisions) assert.equal(await ask('{"toolName":"bash"}'), answer);
});

test('a valid request about a tool call gets a decision, and an invalid one gets the error code for its fault', async (t) => {
  const ask = await startEndpoint(t, { decide: () => ASK });
  // The JSON around the x text takes 26 characters, so 4096 gives 4070 times x and a body of
  // exactly 4096 bytes. The unknown field x doesn't make the request invalid.
  const createPaddedBody = (size: number) =>
    JSON.stringify({ toolName: 'bash', x: 'x'.repeat(size - 26) }).padEnd(size);
  const createBody = (changes: object) => JSON.stringify({ toolName: 'bash', ...changes });
  const decided = '200 {"decision":"ask"}';
  // The first three rows break several rules at once and so fix the order of the checks: path,
  // method, token, then body size. A trailing slash is another path, but a query string is
  // ignored. The word Bearer must have its capital letter. An optional field may be missing, but
  // null isn't accepted in its place.
  const cases: [body: string, answer: string, options?: Parameters<typeof ask>[1]][] = [
    ['{}', '404 PRE_EXECUTE_NOT_FOUND', { path: `${PATH}/`, method: 'GET', authorization: '' }],
    ['{}', '405 PRE_EXECUTE_METHOD_NOT_ALLOWED', { method: 'GET', authorization: '' }],
    [createPaddedBody(9000), '401 PRE_EXECUTE_UNAUTHENTICATED', { authorization: 'bearer secret' }],
    [createPaddedBody(4097), '413 PRE_EXECUTE_BODY_TOO_LARGE'],
    [createPaddedBody(4096), decided],
    ['', '400 PRE_EXECUTE_BAD_REQUEST'],
    ['null', '400 PRE_EXECUTE_BAD_REQUEST'],
    ['["bash"]', '400 PRE_EXECUTE_BAD_REQUEST'],
    [createBody({ toolName: '' }), '400 PRE_EXECUTE_BAD_REQUEST'],
    [createBody({ toolName: 'x'.repeat(257) }), '400 PRE_EXECUTE_BAD_REQUEST'],
    [createBody({ toolName: 'x'.repeat(256) }), decided, { path: `${PATH}?x=1` }],
    [createBody({ agentId: null }), '400 PRE_EXECUTE_BAD_REQUEST'],
  ];
  for (const [body, answer, options] of cases) assert.equal(await ask(body, options), answer, body);
});

test("the decision is based on the engine's data, with the reason cut to 256 characters", async (t) => {
  const seenRequests: ClientToolRequest[] = [];
  const ask = await startEndpoint(t, {
    decide(request) {
      seenRequests.push(request);
      // A source that throws must lead to status 503 and never to permission. The request is
      // stored before that, so the test can still inspect it.
      throw new Error('undecided');
    },
  });
  // The limit counts characters and not bytes: 300 of these take 900 bytes in UTF-8, and 256
  // characters remain.
  const wireRequest = { toolName: 'write', agentId: 's1', callId: 'c1', reason: '因'.repeat(300) };
  assert.equal(await ask(JSON.stringify(wireRequest)), '503 PRE_EXECUTE_UNAVAILABLE');
  assert.deepEqual(seenRequests, [
    {
      requestId: 'pre_execute',
      sessionId: 's1',
      turnId: '',
      callId: 'c1',
      runtimeOwner: 'dsh_pc',
      toolId: 'write',
      resourceRefs: [],
      arguments: {},
      capabilityVersion: 'dsh-pre-execute/v0',
      reason: '因'.repeat(256),
    },
  ]);
});

test('a call is decided only after the host knows which turn of its session is running', async (t) => {
  // Two promises control the order. One tells the test that the endpoint has begun to wait, the
  // other lets the endpoint go on.
  const turnNews = Promise.withResolvers<void>();
  const askedSessions = Promise.withResolvers<readonly string[]>();
  t.after(
    registerSharedTurnNews({
      waitUntilArrived(sessionIds) {
        // The ids arrive as a function, which has to be called to learn which sessions the
        // endpoint waits for.
        askedSessions.resolve(sessionIds());
        return turnNews.promise;
      },
    }),
  );
  // Starts as allow and changes to ask while the endpoint is waiting. If the source were consulted
  // before the turn news arrived, the answer would be allow and the test would fail.
  let decision: BrokerDecision = { kind: 'allow', via: 'session-grant', capabilityKey: 'tool:bash' };
  const ask = await startEndpoint(t, { decide: () => decision });
  const answer = ask('{"toolName":"bash","agentId":"s1"}');
  assert.deepEqual(await askedSessions.promise, ['s1']);
  decision = ASK;
  turnNews.resolve();
  assert.equal(await answer, '200 {"decision":"ask"}');
});

test('if a second decision source for tool calls is registered, the first one still decides', async (t) => {
  const ask = await startEndpoint(t);
  // No source is registered yet, so the endpoint can't decide. The same endpoint answers after the
  // registration below, which shows that it looks up the shared source for each request and not
  // once at its start.
  assert.equal(await ask('{"toolName":"bash"}'), '503 PRE_EXECUTE_UNAVAILABLE');
  const first = { decide: () => ASK };
  const unregisterFirst = registerSharedPreExecuteDecisionSource(first);
  // This source fails if it is ever consulted. Unregistering it must leave the first one in place.
  const unregisterSecond = registerSharedPreExecuteDecisionSource({ decide: () => assert.fail() });
  unregisterSecond();
  assert.equal(getSharedPreExecuteDecisionSource(), first);
  assert.equal(await ask('{"toolName":"bash"}'), '200 {"decision":"ask"}');
  unregisterFirst();
  assert.equal(getSharedPreExecuteDecisionSource(), null);
});

test("the host's own tools are allowed, and the broker decides about all others", () => {
  // The callback takes the broker's place. Getting the very object ASK back proves that the
  // decision was handed on to it.
  const decide = (toolId: string, runtimeOwner = 'dsh_pc') =>
    admitMainOwnedToolDecision({ toolId, runtimeOwner } as ClientToolRequest, () => ASK);
  assert.deepEqual(decide('workspace_read'), {
    kind: 'allow',
    via: 'main-owned-admission',
    capabilityKey: 'tool:workspace_read',
  });
  // Tool names are case-sensitive, and a tool of the host isn't admitted directly for another
  // runtime owner.
  assert.equal(decide('Workspace_Read'), ASK);
  assert.equal(decide('workspace_read', 'cloud'), ASK);
  const toolsOfPlugIns = TOOL_FACES.flatMap((face): readonly string[] => face.tools);
  // A tool that is added to a package's table entry but not to the host's list, or the reverse,
  // fails here. Sorting makes the order irrelevant, and the spread keeps the shared list from
  // being reordered.
  assert.deepEqual([...MAIN_OWNED_TOOL_IDS].sort(), toolsOfPlugIns.sort());
});
