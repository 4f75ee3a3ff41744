/*
 * Runs the proxy over real local connections between a client that plays the engine and a test
 * gateway that records what reaches it. Model calls are checked at both ends: what the gateway
 * received and what the client got back. Tool calls end at services that a test registers in
 * shared slots, which are reset after the test. Several tests also read the proxy's log, because
 * its last line shows how a request ended. Where timing matters, promises or polling hold a
 * request at a known point, so no test relies on fixed delays.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import {
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type RequestOptions,
  request,
  type ServerResponse,
} from 'node:http';
import { type TestContext, test } from 'node:test';
import { createLoopbackServer, readBody } from '../../../common/loopbackServer.ts';
import { registerSharedTurnNews } from '../../../common/turnNews.ts';
import { createBoundedLogger } from '../../boundedLog.ts';
import { createCaseSearchService } from '../../caseSearch/service.ts';
import { createApprovalChannel } from '../../permissionBroker/approvalChannel.ts';
import { createApprovalGrants } from '../../permissionBroker/approvalGrants.ts';
import { createPermissionBroker } from '../../permissionBroker/permissionBroker.ts';
import { MARKER_TOKENS } from '../../tools/markerTokenStore.ts';
import { TOOL_ROUTES } from '../../tools/toolRoutes.ts';
import {
  registerSharedCaseSearchService,
  registerSharedDocumentReadingService,
  registerSharedKbSearchService,
  registerSharedWorkspaceToolService,
  resetSharedToolServices,
  type ToolEndpointRequest,
} from '../../tools/toolServices.ts';
import { createResourceContextStore } from '../contextStore.ts';
import { createDshLoopbackProxy, createDshLoopbackProxyForGatewayRoute } from './loopbackProxy.ts';
import { createTestFile, createTestPrompt } from './testPrompt.ts';

const SECRET = 'f'.repeat(48);
const BEARER = { authorization: `Bearer ${SECRET}` };

type GatewayAnswer = (response: ServerResponse) => void;

interface GatewayCall {
  readonly method?: string;
  readonly url?: string;
  readonly headers: readonly string[];
  readonly body: string;
  readonly size: number;
}

/** Starts a test gateway and a proxy in front of it. The gateway records each request and responds with `answer`. */
async function startProxy(t: TestContext, answer: GatewayAnswer = (response) => response.end('ok')) {
  const calls: GatewayCall[] = [];
  const gateway = createLoopbackServer({
    listener: async (incoming, response) => {
      // This limit of 1 GiB is far above the proxy's own, so a body that is too large can be
      // refused by the proxy alone. `readBody` returns null above its limit, which the cast rules
      // out here.
      const body = (await readBody(incoming, 2 ** 30)) as Buffer;
      const { method, url, rawHeaders: headers } = incoming;
      // The raw headers keep the case and order in which they were sent. The text is cut after
      // 10,000 bytes, while `size` is that of the whole body.
      calls.push({ method, url, headers, body: body.toString('utf8', 0, 10_000), size: body.length });
      answer(response);
    },
    onStarted: () => {},
    onStopped: () => {},
  });
  const logger = createBoundedLogger();
  const contextStore = createResourceContextStore();
  // The slashes at the end of the base URL must be removed by the proxy: `/gateway//` and
  // `/chat/completions` become `/gateway/chat/completions`.
  const proxy = createDshLoopbackProxy({
    targetBaseUrl: `${await gateway.start()}/gateway//`,
    workspaceToolSecret: SECRET,
    logger,
    contextStore,
  });
  const url = await proxy.start();
  // The tool services are registered for the whole process, so without the reset a service of one
  // test would still answer in the next.
  t.after(async () => {
    await proxy.stop();
    await gateway.stop();
    resetSharedToolServices();
  });
  const log = () => logger.snapshot().map(({ level, message }) => `${level} ${message}`);
  return { proxy, url, calls, contextStore, log };
}

interface Answer {
  readonly status?: number;
  readonly headers: IncomingMessage['headers'];
  readonly body: string;
}

/**
 * Sends a POST request unless `options` has another method, and reads the whole response. Rejects
 * if the connection fails before the response or breaks off during it.
 */
async function sendRequest(
  url: string,
  options: RequestOptions = {},
  body: string | Buffer = '',
): Promise<Answer> {
  const call = request(url, { method: 'POST', ...options }).end(body);
  const [answer] = (await once(call, 'response')) as [IncomingMessage];
  let text = '';
  for await (const chunk of answer.setEncoding('utf8')) text += chunk;
  return { status: answer.statusCode, headers: answer.headers, body: text };
}

/**
 * Checks the condition again after each round of the event loop, so that connections can make
 * progress in between. There is no time limit: a condition that never becomes true hangs the test.
 */
async function waitUntil(condition: () => boolean): Promise<void> {
  while (!condition()) await new Promise(setImmediate);
}

const codeOf = (answer: Answer) => `${answer.status} ${JSON.parse(answer.body).error.code}`;

/** Returns a prompt with an attached file, and the body of the engine's model call for this prompt. */
function promptWithFile(content: string) {
  const prompt = createTestPrompt('r1', createTestFile(1, { content }));
  // The engine's message contains just the marker line. The proxy puts the file's text in its
  // place, provided that the prompt is registered in the context store.
  const messages = [{ role: 'user', content: `请看附件\n${prompt.markerLines[0]}` }];
  return { prompt, call: JSON.stringify({ messages }) };
}

test('every model call contains the same masked text of the attached file', async (t) => {
  const { url, calls, contextStore, log } = await startProxy(t);
  const { prompt, call } = promptWithFile('张三，电话13800138000');
  // A prompt that waits in the queue keeps its file when the turn before it ends.
  contextStore.register({ ...prompt, isWaiting: true });
  contextStore.clearTurnTerminal('s1');
  contextStore.markStarted('s1', 'r1');

  // The engine sends the whole conversation with each model call, so the same marker arrives twice
  // and must be replaced both times.
  for (let round = 0; round < 2; round += 1) await sendRequest(`${url}/chat/completions`, {}, call);
  const [first, second] = calls.map(({ body }) => body);
  const [message] = JSON.parse(first as string).messages;
  assert.match(
    message.content,
    /^请看附件\n\n【用户提供的文件资料开始】\n.*\n<<<morvelin-local-file .*>>>\n张三，电话\[已脱敏:手机号\]\n<</,
  );
  assert.equal(first, second);
  // The 2 bytes are the gateway's response `ok`, not the size of the call.
  assert.equal(log().at(-1), 'info proxy POST /chat/completions -> 200 bytes=2 injected=yes');
});

test('if masking fails, nothing is sent to the gateway', async (t) => {
  const { url, calls, contextStore, log } = await startProxy(t);
  const { prompt, call } = promptWithFile('引发故障的正文');
  contextStore.register(prompt);
  const replace = String.prototype.replace as (this: string, ...rest: unknown[]) => string;
  // Fails only for strings that contain the file's text. Other code in this process, such as the
  // proxy's and the test's own, still needs a working `replace` while the request runs.
  const replaceMock = t.mock.method(String.prototype, 'replace', function (this: string, ...rest: unknown[]) {
    if (this.includes('引发故障')) throw new Error('fault');
    return replace.apply(this, rest);
  });
  const answer = await sendRequest(`${url}/chat/completions`, {}, call);
  replaceMock.mock.restore();
  assert.equal(answer.status, 502);
  assert.deepEqual(JSON.parse(answer.body), {
    error: { code: 'MORVELIN_REDACTION_FAILED', message: 'in-flight redaction failed (fail-closed)' },
  });
  // The text is masked before the gateway is contacted, so the failure leaves no recorded call,
  // not even one without the file.
  assert.equal(calls.length, 0);
  assert.equal(log().at(-1), 'warn proxy POST /chat/completions failed (fail-closed 502 redaction)');
});

test('a model call and its response are forwarded without the headers of the connection', async (t) => {
  const { url, calls } = await startProxy(t, (response) => {
    response.writeHead(201, { 'Content-Length': 2, 'X-Id': '7', 'Keep-Alive': 'timeout=9' }).end('ok');
  });
  const headers: OutgoingHttpHeaders = {
    Authorization: 'Bearer gateway',
    'X-Twice': ['1', '2'],
    TE: 'trailers',
  };
  const answer = await sendRequest(`${url}/chat/completions?beta=1`, { headers }, '{"a": 1}');
  assert.equal(answer.status, 201);
  assert.equal(answer.body, 'ok');
  assert.equal(answer.headers['x-id'], '7');
  // The proxy passes on the gateway's content length only with status 204. Here the status is 201,
  // so the header is dropped and the body arrives in chunks.
  assert.equal(answer.headers['content-length'], undefined);
  // The header may still be there, because the proxy's own server can set one for its connection
  // to the engine. Only the gateway's value must not get through.
  assert.notEqual(answer.headers['keep-alive'], 'timeout=9');

  const [call] = calls;
  assert.equal(
    `${call?.method} ${call?.url} ${call?.body}`,
    'POST /gateway/chat/completions?beta=1 {"a": 1}',
  );
  // Names and values alternate in the raw headers, so each takes a line of its own. The repeated
  // header is joined into `1, 2`, and the names keep their case. The proxy computes the length
  // itself, which is why that name is in lower case: `{"a": 1}` has 8 bytes.
  const sent = call?.headers.join('\n') ?? '';
  assert.match(sent, /^Authorization\nBearer gateway\nX-Twice\n1, 2\ncontent-length\n8$/m);
  assert.doesNotMatch(sent, /trailers/);
});

test('a body of 32 MiB is accepted, a larger one is refused, and the next request still works', async (t) => {
  const { url, calls } = await startProxy(t);
  // This is 32 * 1024 * 1024, and the limit itself is still allowed: one byte more leads to 413.
  const limit = 33_554_432;
  assert.equal((await sendRequest(`${url}/chat/completions`, {}, Buffer.alloc(limit))).status, 200);
  assert.equal(calls[0]?.size, limit);
  // The tool call has no secret but still gets 413 instead of 401, because the body is read before
  // the tool's route runs.
  for (const path of ['/chat/completions', '/morvelin/tools/kb.search']) {
    const answer = await sendRequest(`${url}${path}`, {}, Buffer.alloc(limit + 1));
    assert.equal(codeOf(answer), '413 MORVELIN_PROXY_BODY_TOO_LARGE');
  }
  assert.equal((await sendRequest(`${url}/chat/completions`)).status, 200);
});

test('a response is forwarded while it arrives, and the engine notices if it is incomplete', async (t) => {
  let gateway: ServerResponse | undefined;
  const { url } = await startProxy(t, (response) => {
    // Kept so that the test can break off the response later. The gateway never ends it.
    gateway = response;
    response.write('data: 1\n\n');
  });
  const call = request(`${url}/chat/completions`, { method: 'POST' }).end();
  const [answer] = (await once(call, 'response')) as [IncomingMessage];
  // Arrives although the gateway's response is still open, so the proxy can't have waited for the
  // end of it.
  const [chunk] = await once(answer, 'data');
  assert.equal(String(chunk), 'data: 1\n\n');
  gateway?.destroy();
  // By now the status was sent, so the proxy can't respond with 502. It closes the connection
  // without the closing chunk, which Node reports to the client as a reset. `resume` discards what
  // still arrives, as the stream would otherwise not get to its end.
  const [error] = await once(answer.resume(), 'error');
  assert.equal(error.code, 'ECONNRESET');
  assert.equal(answer.complete, false);
});

test('if the engine closes the connection, the proxy still reads the rest of the response', async (t) => {
  // So large that the proxy is still forwarding the response when the client closes the
  // connection.
  const { url, log } = await startProxy(t, (response) => response.end(Buffer.alloc(20_000_000)));
  const call = request(`${url}/chat/completions`, { method: 'POST' }).end();
  // Destroying the request may emit an error, which would end the process if nobody listened.
  call.on('error', () => {});
  const [answer] = (await once(call, 'response')) as [IncomingMessage];
  await once(answer, 'readable');
  call.destroy();
  // The line about the start of the proxy begins with `info loopback proxy`, so this waits for the
  // line that is written after the whole response was read. Its byte count includes chunks that
  // could no longer be delivered.
  await waitUntil(() => log().at(-1)?.startsWith('info proxy') === true);
  assert.equal(log().at(-1), 'info proxy POST /chat/completions -> 200 bytes=20000000 injected=no');
});

test('if the gateway cannot be reached, the proxy responds with 502', async (t) => {
  const logger = createBoundedLogger();
  // Nothing is expected to listen on port 1, so the connection is refused at once.
  const proxy = createDshLoopbackProxyForGatewayRoute({ baseURL: 'http://127.0.0.1:1' }, { logger });
  t.after(() => proxy.stop());
  const answer = await sendRequest(`${await proxy.start()}/chat/completions`);
  assert.equal(codeOf(answer), '502 MORVELIN_PROXY_UPSTREAM_UNAVAILABLE');
  // Without a tool secret there are no tool routes.
  const tool = await sendRequest(`${proxy.baseUrl()}/morvelin/tools/kb.search`, { headers: BEARER });
  assert.equal(codeOf(tool), '404 MORVELIN_PROXY_PATH_NOT_ALLOWED');
});

/**
 * On Linux this is `false`, and the test runs. Elsewhere the text is shown as the reason for
 * skipping it.
 */
const reasonToSkip = process.platform !== 'linux' && 'this system has one loopback address only';

test('a request from another loopback address is refused', { skip: reasonToSkip }, async (t) => {
  const { url } = await startProxy(t);
  // The secret is correct, so the refusal can come only from the address, which is checked before
  // anything else.
  const options = { headers: BEARER, localAddress: '127.0.0.2' };
  const answer = await sendRequest(`${url}/morvelin/tools/kb.search`, options);
  assert.equal(codeOf(answer), '403 MORVELIN_PROXY_LOOPBACK_ONLY');
});

test('requests to unknown paths are refused', async (t) => {
  const { url, log } = await startProxy(t);
  // Paths must match exactly: a slash at the end or a prefix is enough for a 404. For the tool
  // path, this comes before the check of the secret.
  for (const path of ['/chat/completions/', '/v1/chat/completions', '/morvelin/tools/kb.search/']) {
    assert.equal(codeOf(await sendRequest(`${url}${path}`)), '404 MORVELIN_PROXY_PATH_NOT_ALLOWED');
  }
  assert.equal(log().at(-1), 'warn proxy rejected non-gateway path: POST /morvelin/tools/kb.search/');
});

test('each tool route checks the method, then the secret, then whether its service is available', async (t) => {
  const { url } = await startProxy(t);
  // With an empty map, the loop below would check nothing and the test would still pass.
  assert.notEqual(TOOL_ROUTES.size, 0);
  for (const path of TOOL_ROUTES.keys()) {
    // The calls are, in this order: a wrong method with the right secret, a secret whose scheme is
    // in lower case, and a correct call. The query of the last one must not affect which route is
    // found.
    const codes = [
      codeOf(await sendRequest(`${url}${path}`, { method: 'GET', headers: BEARER })),
      codeOf(await sendRequest(`${url}${path}`, { headers: { authorization: `bearer ${SECRET}` } })),
      codeOf(await sendRequest(`${url}${path}?x=1`, { headers: BEARER })),
    ];
    // Without its service, this route gives the same answer to all three calls, whatever their
    // method or secret.
    if (path.endsWith('/case.search')) {
      assert.deepEqual(codes, Array(3).fill('503 CASE_SEARCH_UNAVAILABLE'));
    } else {
      // `\1` requires that all three codes begin with the same prefix, so that a route can't
      // answer with the code of another tool.
      assert.match(
        codes.join(),
        /^405 (\w+)_BAD_REQUEST,401 \1_UNAUTHENTICATED,503 \1_(BACKEND_)?UNAVAILABLE$/,
      );
    }
  }
});

test('a tool call reaches its service, and the response is returned unchanged', async (t) => {
  const { url, log } = await startProxy(t);
  // Returns what the service received. `JSON.stringify` leaves out functions and undefined values,
  // so `told` appears only if the route passes `isAbandoned`. The unusual status 418 shows that
  // the proxy doesn't replace it.
  const echo = async (call: ToolEndpointRequest) => ({
    status: 418,
    body: JSON.stringify({ ...call, told: call.isAbandoned?.() }),
  });
  registerSharedWorkspaceToolService({ handleWorkspaceRead: echo });
  registerSharedDocumentReadingService({ handleDocumentReading: echo });
  registerSharedCaseSearchService({ handleCaseSearch: echo });
  registerSharedKbSearchService({
    handleKbSearch: () => Promise.reject(new Error('fault')),
    clearTurnTerminal() {},
  });
  const callTool = (route: string, options: RequestOptions = { headers: BEARER }) =>
    sendRequest(`${url}/morvelin/tools/${route}`, options, '{"问":1}');

  const body = '{"问":1}';
  const read = await callTool('workspace.read');
  assert.equal(read.status, 418);
  assert.deepEqual(JSON.parse(read.body), { authOk: true, body });
  assert.equal(log().at(-1), 'info workspace tool endpoint -> 418');
  assert.deepEqual(JSON.parse((await callTool('case.prediction')).body), { authOk: true, body, told: false });
  // Without the secret and with another method, the call still reaches this service, which learns
  // from `authOk` that the secret was missing.
  assert.deepEqual(JSON.parse((await callTool('case.search', { method: 'PUT' })).body), {
    authOk: false,
    body,
  });
  // The service's rejection passes through the route to the proxy's general error handling, which
  // responds with 502.
  assert.equal(codeOf(await callTool('kb.search')), '502 MORVELIN_PROXY_UPSTREAM_UNAVAILABLE');
});

test('if too many permission cards are open, the tool learns that nobody was asked', async (t) => {
  const { url } = await startProxy(t);
  const broker = {
    ...createPermissionBroker({ grants: createApprovalGrants({}) }),
    // Makes each search need the user's permission. As the channel accepts no open requests, the
    // first one is already too many.
    decide: () => ({ kind: 'ask', capabilityKey: '' }) as const,
  };
  const channel = createApprovalChannel({
    broker,
    sendResult: () => Promise.resolve(),
    // Fails the test if a permission card is opened after all.
    onApprovalRequested: () => assert.fail(),
    maxPending: 0,
  });
  registerSharedCaseSearchService(
    createCaseSearchService({ broker, channel, datacenterBaseUrl: url, voktTokenProvider: () => 'token' }),
  );
  const body = JSON.stringify({ toolId: 'case_search', sessionId: 's1', requestId: 'r1', query: '违约金' });
  const answer = await sendRequest(`${url}/morvelin/tools/case.search`, { headers: BEARER }, body);
  assert.equal(codeOf(answer), '503 TOO_MANY_APPROVALS');
  assert.match(answer.body, /没有询问用户，用户也没有拒绝。.*重试/);
});

test('a service can see that the engine has closed the connection', async (t) => {
  const { url } = await startProxy(t);
  // `started` hands the service's `isAbandoned` to the test, and `finish` keeps the tool call open
  // until the test has closed the connection.
  const started = Promise.withResolvers<() => boolean>();
  const finish = Promise.withResolvers<void>();
  registerSharedDocumentReadingService({
    async handleDocumentReading({ isAbandoned }) {
      started.resolve(isAbandoned as () => boolean);
      await finish.promise;
      return { status: 499, body: '{}' };
    },
  });
  const call = request(`${url}/morvelin/tools/document.reading`, { method: 'POST', headers: BEARER }).end(
    '{}',
  );
  call.on('error', () => {});
  const isAbandoned = await started.promise;
  assert.equal(isAbandoned(), false);
  call.destroy();
  await waitUntil(isAbandoned);
  // Lets the service return. Otherwise its call would stay pending after the test.
  finish.resolve();
});

test('a request waits until the host knows its turn, and is dropped if it is cancelled while it waits', async (t) => {
  const { url, calls, contextStore } = await startProxy(t);
  const { prompt, call: callWithFile } = promptWithFile('合同');
  contextStore.register(prompt);
  const { formatMarker, createToken, getSharedStore } = MARKER_TOKENS.skillLoad;
  const marker = formatMarker(createToken());
  const entry = { sessionId: 's2', requestId: 'r1', marker, injection: '', registeredAt: Date.now() };
  // Links the marker to session `s2`, so that the proxy can tell from a tool message alone which
  // session the call belongs to.
  getSharedStore().register({ ...entry, executionHint: '', grantedVia: '' });
  registerSharedWorkspaceToolService({ handleWorkspaceRead: async () => ({ status: 200, body: '{}' }) });
  const concernedSessions: string[] = [];
  const newsArrival = Promise.withResolvers<void>();
  t.after(
    registerSharedTurnNews({
      // Stands in for the host's news about turns: notes the sessions of each waiting request, and
      // holds all requests back until the test resolves the promise.
      waitUntilArrived(sessionIds) {
        concernedSessions.push(sessionIds().join());
        return newsArrival.promise;
      },
    }),
  );

  const model = `${url}/chat/completions`;
  const callWithText = JSON.stringify({ messages: [{ role: 'tool', content: marker }] });
  const cancelledCall = request(model, { method: 'POST' }).end(callWithFile);
  cancelledCall.on('error', () => {});
  // The request must already be waiting when it is cancelled. If it were cancelled earlier, its
  // body might not have been read yet.
  await waitUntil(() => concernedSessions.length === 1);
  cancelledCall.destroy();
  const answers = Promise.all([
    sendRequest(model, {}, callWithFile),
    sendRequest(model, {}, callWithText),
    sendRequest(`${url}/morvelin/tools/workspace.read`, { headers: BEARER }, '{"sessionId":"s3"}'),
  ]);
  await waitUntil(() => concernedSessions.length === 4);
  // The sessions are sorted because the three later requests can arrive in any order. `s1` occurs
  // twice, once for the cancelled call, and nothing has reached the gateway yet.
  assert.deepEqual([concernedSessions.sort(), calls], [['s1', 's1', 's2', 's3'], []]);
  newsArrival.resolve();
  assert.deepEqual(
    (await answers).map(({ status }) => status),
    [200, 200, 200],
  );
  // Of the four requests, two reach the gateway: the tool call is answered by its service, and the
  // cancelled call is dropped after the wait because its connection is closed.
  assert.equal(calls.length, 2);
});
