/*
 * Tests the engine client against scripted answers, and the parsers for the readiness line and the
 * cookie header directly. `createClient` passes the client a fake HTTP function and a fake socket
 * factory, and returns the requests, log lines and sockets that they collect. A test first lists
 * the answers in the order of the expected requests, then calls the client and compares what was
 * sent or reported. Streams need a cookie, so their tests exchange a token first. One test uses a
 * real local HTTP server instead, because it is about the reuse of connections.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { test } from 'node:test';
import type { MinimalWebSocket } from './minimalWebSocket.ts';
import { defaultSidecarHttp, SidecarClient, type SidecarHttp } from './sidecarClient.ts';
import { parseReadinessLine, parseSetCookieHeader } from './sidecarProtocol.ts';

/**
 * A request as the fake engine saw it, with its body already parsed. A request without a body,
 * such as the token exchange, has `null` here at run time.
 */
interface SentRequest {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: { rpcId: string; payload: { args: { request: Record<string, unknown> } } };
}

type Answer = (sent: SentRequest) => { status?: number; cookie?: string; body?: unknown };

/**
 * Creates a client with a fake engine that sends the given answers in this order. An answer that throws stands for a
 * lost connection.
 */
function createClient(...answers: Answer[]) {
  const sent: SentRequest[] = [];
  const log: string[] = [];
  const http: SidecarHttp = async (url, init) => {
    const request = { url, headers: init.headers, body: JSON.parse(init.body ?? 'null') };
    // The request is recorded before its answer runs, so attempts that end in a lost connection
    // are counted too.
    sent.push(request);
    // Answers are used up one by one. A request beyond the last answer fails, because there is no
    // function left to call.
    const { status = 200, cookie = null, body } = (answers.shift() as Answer)(request);
    return {
      status,
      // The cookie is returned for whatever header name is asked; the client reads no header
      // except set-cookie.
      getHeader: () => cookie,
      // A string is sent as it is, which lets a test send text that isn't JSON, such as 'oops'.
      text: async () => (typeof body === 'string' ? body : JSON.stringify(body)),
    };
  };
  const sockets: FakeSocket[] = [];
  const client = new SidecarClient({
    http,
    wsFactory: async (url, headers) => {
      const socket = createFakeSocket(url, headers);
      sockets.push(socket);
      return socket;
    },
    baseUrl: 'http://127.0.0.1:7000/',
    logger: { info: (line) => log.push(String(line)), warn: (line) => log.push(String(line)) },
  });
  return { client, sent, log, sockets };
}

/**
 * Copies the `rpcId` of the request into the answer, because the client refuses an answer that
 * carries another id.
 */
const succeedWith =
  (value: unknown): Answer =>
  ({ body }) => ({ body: { type: 'server-response', rpcId: body.rpcId, result: { ok: true, value } } });
/**
 * Fails in the way `fetch` does when it gets no response: with a TypeError, not with an HTTP
 * status.
 */
const loseConnection: Answer = () => {
  throw new TypeError('fetch failed');
};
const answerTokenExchange: Answer = () => ({
  status: 303,
  cookie: 'sid=a=b; Max-Age=60; HttpOnly; SameSite=Strict',
});

interface FakeSocket extends MinimalWebSocket {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly opened: { streamId: string; endpoint: string; payload: unknown }[];
  receive(frame: Record<string, unknown>): void;
  end(): void;
}

/**
 * Creates a socket that the test controls from the engine's side. The client registers its
 * listeners through `onText` and `onClose`; the test then calls `receive` and `end`. Closing by
 * the client and ending by the engine share one function, so the close listener runs once even if
 * `close` is called again later.
 */
function createFakeSocket(url: string, headers: Readonly<Record<string, string>>): FakeSocket {
  let onText = (_text: string) => {};
  let onClose = (_hadError: boolean) => {};
  let isOpen = true;
  const end = () => {
    if (isOpen) onClose(false);
    isOpen = false;
  };
  const opened: FakeSocket['opened'] = [];
  return {
    url,
    headers,
    opened,
    send: (text) => opened.push(JSON.parse(text)),
    close: end,
    end,
    onText: (listener) => {
      onText = listener;
    },
    onClose: (listener) => {
      onClose = listener;
    },
    onError: () => {},
    // The stream id comes from the first frame that the client sent, so `receive` works only after
    // the client has opened its stream. A frame can bring its own `streamId`, which replaces this
    // one because it is spread later.
    receive: (frame) => onText(JSON.stringify({ streamId: opened[0].streamId, ...frame })),
  };
}

test('a readiness line needs a local address, a valid port and a token', () => {
  // Whichever local host name and scheme the line has, the result is an http address on 127.0.0.1.
  // The port is read as a number: '0081' becomes 81.
  const base = { port: 81, token: 't/1', baseUrl: 'http://127.0.0.1:81' };
  for (const [line, expected] of [
    ['  dsh web: https://localhost:0081/?token=t/1 \r', base],
    ['dsh web: http://[::1]:81/?token=t/1', base],
    ['dsh web: http://127.0.0.1:0/?token=t', null],
    ['dsh web: http://127.0.0.1:65536/?token=t', null],
    ['dsh web: http://10.0.0.1:80/?token=t', null],
    ['dsh web: http://127.0.0.1:80/?token=', null],
    ['dsh web: http://127.0.0.1:80/?token=t more', null],
  ] as const)
    assert.deepEqual(parseReadinessLine(line), expected, line);
});

test('a session cookie is read with its attributes, and an invalid cookie is refused', () => {
  // Only the first '=' separates name and value, so the value here is 'a=b'. The names of
  // attributes are matched in any case. '1x' is no valid age, so the result has no `maxAgeSeconds`
  // key at all; the strict comparison would notice one that is undefined.
  assert.deepEqual(parseSetCookieHeader('sid=a=b; Path=/; MAX-AGE=1x; httponly; SameSite=Lax'), {
    cookie: 'sid=a=b',
    cookieName: 'sid',
    httpOnly: true,
    sameSite: 'Lax',
  });
  for (const header of ['', '=a', 'sid; HttpOnly']) assert.equal(parseSetCookieHeader(header), null);
});

test('the launch token is exchanged for a cookie, which is sent with later requests', async () => {
  const { client, sent, log } = createClient(
    answerTokenExchange,
    succeedWith({ accepted: true }),
    succeedWith(null),
  );
  await client.exchangeToken('a b');
  assert.deepEqual([sent[0].url, sent[0].headers], ['http://127.0.0.1:7000/?token=a%20b', {}]);
  // Neither the cookie's value nor the launch token may get into the log; the cookie's name may.
  assert.doesNotMatch(log.join('\n'), /a=b|a b/);
  await client.sessionCancel('dshs_1');
  assert.equal(sent[1].url, 'http://127.0.0.1:7000/api/session/cancel');
  assert.equal(sent[1].headers.cookie, 'sid=a=b');
  // Without a cookie, commands are still sent, just without the header, but a stream is refused
  // before any socket is created.
  client.discardCredentials();
  await client.postEventResult({ clientId: 'c', eventId: 'e', value: 'rejected' });
  assert.equal(sent[2].headers.cookie, undefined);
  await assert.rejects(client.followSession('dshs_1', {}), /has no cookie/);

  // The cases follow the order of the checks in `exchangeToken`. The 302 answer has no cookie
  // either, yet the error names the status, because that is checked first.
  for (const [answer, message] of [
    [() => ({ status: 302 }), /expected 303, got 302/],
    [() => ({ status: 303 }), /no set-cookie/],
    [() => ({ status: 303, cookie: '=x' }), /unparsable/],
  ] as [Answer, RegExp][])
    await assert.rejects(createClient(answer).client.exchangeToken('t'), {
      name: 'SidecarAuthError',
      message,
    });
});

test('a command without a valid answer fails with an error that says why', async () => {
  const answerWithResult =
    (value: unknown): Answer =>
    ({ body }) => ({
      body: { type: 'server-response', rpcId: body.rpcId, result: value },
    });
  // `assert.rejects` compares just the properties listed here, so most cases check only the code.
  // `{ ok: false }` without an error object gets the code 'bad-envelope', while the last case
  // keeps the engine's own code and message.
  for (const [answer, expected] of [
    [
      () => ({ status: 401, body: '' }),
      { name: 'SidecarAuthError', message: 'rpc session/cancel unauthorized (401)' },
    ],
    [() => ({ status: 500, body: '' }), { code: 'http-error' }],
    [() => ({ body: 'oops' }), { code: 'bad-envelope' }],
    [
      () => ({ body: { type: 'server-response', rpcId: 'other', result: { ok: true } } }),
      { code: 'bad-envelope' },
    ],
    [answerWithResult(undefined), { code: 'bad-envelope' }],
    [answerWithResult({ ok: false }), { code: 'bad-envelope' }],
    [
      answerWithResult({ ok: false, error: { code: 'gone', message: 'no session' } }),
      { code: 'gone', message: 'rpc session/cancel failed: no session' },
    ],
  ] as [Answer, object][])
    await assert.rejects(createClient(answer).client.sessionCancel('dshs_1'), expected);
});

test('no command is lost if the engine closes old connections', async (t) => {
  const knownSockets = new Set<Socket>();
  const engine = createServer(({ socket }, response) => {
    // A second request on the same connection is cut off without an answer. Three commands can
    // succeed only if each one opens its own connection.
    if (knownSockets.has(socket)) socket.destroy();
    else response.end('done');
    knownSockets.add(socket);
  }).listen(0, '127.0.0.1');
  t.after(() => {
    engine.closeAllConnections();
    engine.close();
  });
  await once(engine, 'listening');
  const url = `http://127.0.0.1:${(engine.address() as AddressInfo).port}/`;
  const sendCommand = async () =>
    (await defaultSidecarHttp(url, { method: 'POST', headers: {}, body: '{}' })).text();
  // The commands must run one after another: parallel ones would get separate connections anyway
  // and prove nothing.
  assert.deepEqual([await sendCommand(), await sendCommand(), await sendCommand()], ['done', 'done', 'done']);
});

test('a prompt without an answer is sent once more under the same request id', async () => {
  const prompt = {
    requestId: 'r1',
    sessionId: 's',
    mode: 'queue',
    content: [{ type: 'text', text: '你好' }],
  } as const;
  const { client, sent } = createClient(loseConnection, succeedWith({ accepted: true }));
  assert.deepEqual(await client.sessionPrompt(prompt), { accepted: true });
  assert.deepEqual(
    sent.map(({ body }) => body.payload.args.request.requestId),
    ['r1', 'r1'],
  );
  // The `requestId` identifies the prompt and stays the same, whereas the `rpcId` identifies one
  // attempt and is new each time.
  assert.notEqual(sent[0].body.rpcId, sent[1].body.rpcId);

  const clientWithoutEngine = createClient(loseConnection, loseConnection);
  await assert.rejects(clientWithoutEngine.client.sessionPrompt(prompt), { code: 'transport-unreachable' });
  const clientWithRefusal = createClient(() => ({ status: 500, body: '' }));
  await assert.rejects(clientWithRefusal.client.sessionPrompt(prompt), { code: 'http-error' });
  // A status of 500 is an answer, so the prompt isn't repeated: the engine may already have
  // handled it.
  assert.equal(clientWithRefusal.sent.length, 1);
});

test('a followed session reports its events and end, and pages are read only up to a known position', async () => {
  const records = { records: [{ event: { seq: 45 } }, { event: { seq: 44 } }] };
  const { client, sockets, sent, log } = createClient(
    answerTokenExchange,
    succeedWith(records),
    succeedWith({}),
  );
  await client.exchangeToken('t');
  const received: unknown[] = [];
  const opening = client.followSession('dshs_1', {
    onSnapshot: (snapshot) => received.push(snapshot),
    onEvent: (event) => received.push(event),
    onAssistantStream: (frame) => received.push(frame),
    onStreamError: (error) => received.push(error),
    onStreamEnd: () => received.push('end'),
  });
  // The socket factory is asynchronous. These two turns of the microtask queue let the client get
  // its socket and send the opening frame, which `receive` needs for the stream id.
  await Promise.resolve();
  await Promise.resolve();
  const [socket] = sockets;
  assert.deepEqual(
    [socket.url, socket.headers],
    ['ws://127.0.0.1:7000/api/remote.mux', { cookie: 'sid=a=b' }],
  );
  socket.receive({ streamId: 'other', type: 'end' });
  socket.receive({ type: 'item', value: { type: 'snapshot', cursor: 40 } });
  const handle = await opening;
  // A `seq` that is a string makes the event invalid, so it is left out of `received`; the same
  // event with a number is delivered.
  socket.receive({ type: 'item', value: { type: 'event', event: { seq: '41', type: 'turn/start' } } });
  socket.receive({ type: 'item', value: { type: 'event', event: { seq: 41, type: 'turn/start' } } });
  socket.receive({ type: 'item', value: { type: 'assistant-stream', frame: 'anything' } });
  socket.receive({ type: 'error' });
  handle.close();
  handle.close();
  assert.deepEqual(received, [
    { type: 'snapshot', cursor: 40 },
    { seq: 41, type: 'turn/start' },
    'anything',
    { code: 'unknown', message: '' },
    'end',
  ]);
  await client.sessionPage('dshs_1', { throughSeq: 50 });
  await client.sessionPage('dshs_1', { throughSeq: 50 });
  // The snapshot set the known position to 40, so the first request for 50 is sent as min(50, 40)
  // = 40. Its page contains 45 and 44, which raises the position to 45 for the second request.
  // Event 41 didn't change it. `slice(1)` skips the token exchange.
  assert.deepEqual(
    sent.slice(1).map(({ body }) => body.payload.args.request.throughSeq),
    [40, 45],
  );
  assert.match(log.at(-1) as string, /clamped to known cursor 45 \(requested 50\)/);
});

test('the stream of the engine’s requests delivers them and the client id, and is closed if the engine refuses to open it', async () => {
  const { client, sockets } = createClient(answerTokenExchange);
  await client.exchangeToken('t');
  const received: unknown[] = [];
  const handlers = {
    onReady: (clientId: string) => received.push(clientId),
    onApprovalWaterfall: (frame: unknown) => received.push(frame),
    onUserQuestionWaterfall: (frame: unknown) => received.push(frame),
    onOtherWaterfall: (event: string) => received.push(event),
    onEventCancel: (eventId: string) => received.push(`cancel ${eventId}`),
    onStreamEnd: () => received.push('end'),
  };
  const opening = client.openEventsStream(handlers);
  await Promise.resolve();
  await Promise.resolve();
  const sendWaterfall = (event: string, request: unknown, eventId = 'e1') =>
    sockets[0].receive({ type: 'item', value: { type: 'waterfall', event, eventId, agentId: 's', request } });
  // A request that arrives before the ready frame is delivered at once. Its `reason` isn't a
  // string and is dropped, but the request itself is kept.
  sendWaterfall('approval/request', { toolName: 'write', reason: 5 });
  sockets[0].receive({ type: 'item', value: { type: 'ready', clientId: 'c1' } });
  await opening;
  sockets[0].receive({ type: 'item', value: { type: 'ready', clientId: 'c2' } });
  sendWaterfall('user-questions/request', { questions: [] });
  sendWaterfall('user-questions/request', { questions: [{ id: 'q' }] });
  // This request without a tool name and the next one with an empty event id aren't delivered.
  sendWaterfall('approval/request', {});
  sendWaterfall('approval/request', { toolName: 'write' }, '');
  sendWaterfall('sandbox/request', { toolName: 'write' });
  sockets[0].receive({ type: 'item', value: { type: 'cancel', eventId: 'e1' } });
  assert.deepEqual(received, [
    { eventId: 'e1', agentId: 's', request: { toolName: 'write' } },
    'c1',
    { eventId: 'e1', agentId: 's', request: { questions: [] } },
    { eventId: 'e1', agentId: 's', request: { questions: [{ id: 'q' }] } },
    'sandbox/request',
    'cancel e1',
  ]);

  // Empties the array in place, because the handlers keep adding to this same array.
  received.length = 0;
  const refusedStream = client.openEventsStream(handlers);
  await Promise.resolve();
  await Promise.resolve();
  sockets[1].receive({ type: 'error', error: { code: 'busy', message: 'no room' } });
  await assert.rejects(refusedStream, { name: 'SidecarRpcError', code: 'busy', message: 'no room' });
  // The stream never became ready, yet its handlers are told about the end, besides the rejected
  // promise.
  assert.deepEqual(received, ['end']);
});
