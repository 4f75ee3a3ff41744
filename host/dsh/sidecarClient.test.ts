import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { test } from 'node:test';
import type { MinimalWebSocket } from './minimalWebSocket.ts';
import { defaultSidecarHttp, SidecarClient, type SidecarHttp } from './sidecarClient.ts';
import { parseReadinessLine, parseSetCookieHeader } from './sidecarProtocol.ts';

interface Sent {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: { rpcId: string; payload: { args: { request: Record<string, unknown> } } };
}

type Answer = (sent: Sent) => { status?: number; cookie?: string; body?: unknown };

/** A client whose engine answers from a list; an answer may also throw, as a lost connection does. */
function clientOf(...answers: Answer[]) {
  const sent: Sent[] = [];
  const log: string[] = [];
  const http: SidecarHttp = async (url, init) => {
    const request = { url, headers: init.headers, body: JSON.parse(init.body ?? 'null') };
    sent.push(request);
    const { status = 200, cookie = null, body } = (answers.shift() as Answer)(request);
    return {
      status,
      getHeader: () => cookie,
      text: async () => (typeof body === 'string' ? body : JSON.stringify(body)),
    };
  };
  const sockets: FakeSocket[] = [];
  const client = new SidecarClient({
    http,
    wsFactory: async (url, headers) => {
      const socket = fakeSocket(url, headers);
      sockets.push(socket);
      return socket;
    },
    baseUrl: 'http://127.0.0.1:7000/',
    logger: { info: (line) => log.push(String(line)), warn: (line) => log.push(String(line)) },
  });
  return { client, sent, log, sockets };
}

const succeed =
  (value: unknown): Answer =>
  ({ body }) => ({ body: { type: 'server-response', rpcId: body.rpcId, result: { ok: true, value } } });
const loseConnection: Answer = () => {
  throw new TypeError('fetch failed');
};
const exchange: Answer = () => ({ status: 303, cookie: 'sid=a=b; Max-Age=60; HttpOnly; SameSite=Strict' });

interface FakeSocket extends MinimalWebSocket {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly opened: { streamId: string; endpoint: string; payload: unknown }[];
  receive(frame: Record<string, unknown>): void;
  end(): void;
}

function fakeSocket(url: string, headers: Readonly<Record<string, string>>): FakeSocket {
  let onText = (_text: string) => {};
  let onClose = (_hadError: boolean) => {};
  let open = true;
  const end = () => {
    if (open) onClose(false);
    open = false;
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
    receive: (frame) => onText(JSON.stringify({ streamId: opened[0].streamId, ...frame })),
  };
}

test('readiness lines', () => {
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

test('session cookies', () => {
  assert.deepEqual(parseSetCookieHeader('sid=a=b; Path=/; MAX-AGE=1x; httponly; SameSite=Lax'), {
    cookie: 'sid=a=b',
    cookieName: 'sid',
    httpOnly: true,
    sameSite: 'Lax',
  });
  for (const header of ['', '=a', 'sid; HttpOnly']) assert.equal(parseSetCookieHeader(header), null);
});

test('the launch token is exchanged for the cookie that every later call carries', async () => {
  const { client, sent, log } = clientOf(exchange, succeed({ accepted: true }), succeed(null));
  await client.exchangeToken('a b');
  assert.deepEqual([sent[0].url, sent[0].headers], ['http://127.0.0.1:7000/?token=a%20b', {}]);
  assert.doesNotMatch(log.join('\n'), /a=b|a b/);
  await client.sessionCancel('dshs_1');
  assert.equal(sent[1].url, 'http://127.0.0.1:7000/api/session/cancel');
  assert.equal(sent[1].headers.cookie, 'sid=a=b');
  client.discardCredentials();
  await client.postEventResult({ clientId: 'c', eventId: 'e', value: 'rejected' });
  assert.equal(sent[2].headers.cookie, undefined);
  await assert.rejects(client.followSession('dshs_1', {}), /has no cookie/);

  for (const [answer, message] of [
    [() => ({ status: 302 }), /expected 303, got 302/],
    [() => ({ status: 303 }), /no set-cookie/],
    [() => ({ status: 303, cookie: '=x' }), /unparsable/],
  ] as [Answer, RegExp][])
    await assert.rejects(clientOf(answer).client.exchangeToken('t'), { name: 'SidecarAuthError', message });
});

test('a call without a usable answer fails with its own code', async () => {
  const result =
    (value: unknown): Answer =>
    ({ body }) => ({
      body: { type: 'server-response', rpcId: body.rpcId, result: value },
    });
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
    [result(undefined), { code: 'bad-envelope' }],
    [result({ ok: false }), { code: 'bad-envelope' }],
    [
      result({ ok: false, error: { code: 'gone', message: 'no session' } }),
      { code: 'gone', message: 'rpc session/cancel failed: no session' },
    ],
  ] as [Answer, object][])
    await assert.rejects(clientOf(answer).client.sessionCancel('dshs_1'), expected);
});

test('no command is lost on a connection that the engine has given up', async (t) => {
  const known = new Set<Socket>();
  const engine = createServer(({ socket }, response) => {
    if (known.has(socket)) socket.destroy();
    else response.end('done');
    known.add(socket);
  }).listen(0, '127.0.0.1');
  t.after(() => {
    engine.closeAllConnections();
    engine.close();
  });
  await once(engine, 'listening');
  const url = `http://127.0.0.1:${(engine.address() as AddressInfo).port}/`;
  const call = async () =>
    (await defaultSidecarHttp(url, { method: 'POST', headers: {}, body: '{}' })).text();
  assert.deepEqual([await call(), await call(), await call()], ['done', 'done', 'done']);
});

test('a prompt without an answer is sent once more under the same request id', async () => {
  const prompt = {
    requestId: 'r1',
    sessionId: 's',
    mode: 'queue',
    content: [{ type: 'text', text: '你好' }],
  } as const;
  const { client, sent } = clientOf(loseConnection, succeed({ accepted: true }));
  assert.deepEqual(await client.sessionPrompt(prompt), { accepted: true });
  assert.deepEqual(
    sent.map(({ body }) => body.payload.args.request.requestId),
    ['r1', 'r1'],
  );
  assert.notEqual(sent[0].body.rpcId, sent[1].body.rpcId);

  const lost = clientOf(loseConnection, loseConnection);
  await assert.rejects(lost.client.sessionPrompt(prompt), { code: 'transport-unreachable' });
  const answered = clientOf(() => ({ status: 500, body: '' }));
  await assert.rejects(answered.client.sessionPrompt(prompt), { code: 'http-error' });
  assert.equal(answered.sent.length, 1);
});

test('a followed session tells its frames, its end and its cursor', async () => {
  const records = { records: [{ event: { seq: 45 } }, { event: { seq: 44 } }] };
  const { client, sockets, sent, log } = clientOf(exchange, succeed(records), succeed({}));
  await client.exchangeToken('t');
  const heard: unknown[] = [];
  const opening = client.followSession('dshs_1', {
    onSnapshot: (snapshot) => heard.push(snapshot),
    onEvent: (event) => heard.push(event),
    onAssistantStream: (frame) => heard.push(frame),
    onStreamError: (error) => heard.push(error),
    onStreamEnd: () => heard.push('end'),
  });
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
  socket.receive({ type: 'item', value: { type: 'event', event: { seq: '41', type: 'turn/start' } } });
  socket.receive({ type: 'item', value: { type: 'event', event: { seq: 41, type: 'turn/start' } } });
  socket.receive({ type: 'item', value: { type: 'assistant-stream', frame: 'anything' } });
  socket.receive({ type: 'error' });
  handle.close();
  handle.close();
  assert.deepEqual(heard, [
    { type: 'snapshot', cursor: 40 },
    { seq: 41, type: 'turn/start' },
    'anything',
    { code: 'unknown', message: '' },
    'end',
  ]);
  await client.sessionPage('dshs_1', { throughSeq: 50 });
  await client.sessionPage('dshs_1', { throughSeq: 50 });
  assert.deepEqual(
    sent.slice(1).map(({ body }) => body.payload.args.request.throughSeq),
    [40, 45],
  );
  assert.match(log.at(-1) as string, /clamped to known cursor 45 \(requested 50\)/);
});

test('the events stream opens with the client id, hands on requests, and closes what the engine refuses', async () => {
  const { client, sockets } = clientOf(exchange);
  await client.exchangeToken('t');
  const heard: unknown[] = [];
  const handlers = {
    onReady: (clientId: string) => heard.push(clientId),
    onApprovalWaterfall: (frame: unknown) => heard.push(frame),
    onUserQuestionWaterfall: (frame: unknown) => heard.push(frame),
    onOtherWaterfall: (event: string) => heard.push(event),
    onEventCancel: (eventId: string) => heard.push(`cancel ${eventId}`),
    onStreamEnd: () => heard.push('end'),
  };
  const opening = client.openEventsStream(handlers);
  await Promise.resolve();
  await Promise.resolve();
  const waterfall = (event: string, request: unknown, eventId = 'e1') =>
    sockets[0].receive({ type: 'item', value: { type: 'waterfall', event, eventId, agentId: 's', request } });
  waterfall('approval/request', { toolName: 'write', reason: 5 });
  sockets[0].receive({ type: 'item', value: { type: 'ready', clientId: 'c1' } });
  await opening;
  sockets[0].receive({ type: 'item', value: { type: 'ready', clientId: 'c2' } });
  waterfall('user-questions/request', { questions: [] });
  waterfall('user-questions/request', { questions: [{ id: 'q' }] });
  waterfall('approval/request', {});
  waterfall('approval/request', { toolName: 'write' }, '');
  waterfall('sandbox/request', { toolName: 'write' });
  sockets[0].receive({ type: 'item', value: { type: 'cancel', eventId: 'e1' } });
  assert.deepEqual(heard, [
    { eventId: 'e1', agentId: 's', request: { toolName: 'write' } },
    'c1',
    { eventId: 'e1', agentId: 's', request: { questions: [] } },
    { eventId: 'e1', agentId: 's', request: { questions: [{ id: 'q' }] } },
    'sandbox/request',
    'cancel e1',
  ]);

  heard.length = 0;
  const refused = client.openEventsStream(handlers);
  await Promise.resolve();
  await Promise.resolve();
  sockets[1].receive({ type: 'error', error: { code: 'busy', message: 'no room' } });
  await assert.rejects(refused, { name: 'SidecarRpcError', code: 'busy', message: 'no room' });
  assert.deepEqual(heard, ['end']);
});
