/*
 * Runs the backend client mostly against real HTTP servers on this computer, so that broken and
 * unfinished connections are real too. Request handlers emit `asked` on their own server, often
 * with the response, which tells a test that the request has arrived. Waiting for that response to
 * close then proves that the client has dropped the connection.
 */
import assert from 'node:assert/strict';
import dns from 'node:dns';
import { once } from 'node:events';
import { createServer, type RequestListener, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type TestContext, test } from 'node:test';
import {
  callBackend,
  fetchBackendBytes,
  openBackendStream,
  readEnvelope,
  tokenHeader,
} from './backendClient.ts';
import { createTestClock } from './testClock.ts';

async function startServer(t: TestContext, listener: RequestListener) {
  // Port 0 lets the system pick a free port, so tests don't collide.
  const server = createServer(listener).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => {
    // Some answers are never finished, and `close()` alone would leave their connections open.
    server.closeAllConnections();
    server.close();
  });
  return { server, base: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

test('a request ends on timeout or when it is cancelled, even if the backend never finishes its answer', async (t) => {
  const { server, base } = await startServer(t, (request, response) => {
    server.emit('asked', response);
    if (request.url === '/whole') response.end(`${request.method} ${request.headers['vokt-auth']}`);
    if (request.url === '/half') response.write('the beginning of');
  });

  // Node gives header names in lower case, so the handler finds `vokt-Auth` as `vokt-auth`. The
  // method is POST because there is a body.
  const answered = await callBackend({ url: `${base}/whole`, headers: tokenHeader.device('t'), json: {} });
  assert.deepEqual(answered, { status: 200, text: 'POST bearer t', failure: null });

  // The status shows how far the answer got: 0 without headers, 200 if only the body is
  // incomplete.
  for (const [path, status] of [
    ['/none', 0],
    ['/half', 200],
  ] as const) {
    const clock = createTestClock();
    let hasHeaders = false;
    const http = async (url: string, request: RequestInit) => {
      const response = await fetch(url, request);
      hasHeaders = true;
      return response;
    };
    const reply = callBackend({ url: base + path, timeoutMs: 5000, clock, http });
    const [response] = (await once(server, 'asked')) as [ServerResponse];
    // `asked` only proves that the server has the request. If the time ran out before `fetch`
    // returned the headers, the status for `/half` would be 0 instead of 200.
    while (status !== 0 && !hasHeaders) await clock.advance(0);
    await clock.advance(5000);
    assert.deepEqual(await reply, { status, text: null, failure: 'timeout' });
    // A response that is already destroyed may have emitted `close` before, and waiting for it
    // would then never end.
    if (!response.destroyed) await once(response, 'close');
  }

  const caller = new AbortController();
  const reply = callBackend({ url: `${base}/none`, signal: caller.signal });
  await once(server, 'asked');
  caller.abort();
  assert.deepEqual(await reply, { status: 0, text: null, failure: 'cancelled' });
});

test('the error is “unconnected” if no connection could be opened, and “unreachable” if it broke before the answer', async (t) => {
  const { server, base } = await startServer(t, ({ socket }) => socket.destroy());
  assert.equal((await callBackend({ url: base, json: {} })).failure, 'unreachable');
  // Nothing listens on the port from here on, so connecting to `base` is refused.
  server.close();
  const { lookup } = dns;
  // With two addresses for one host, Node tries both and reports an `AggregateError`, whose inner
  // errors the client has to look into. Other hosts get the real lookup.
  t.mock.method(dns, 'lookup', (host: string, options: object, callback: (...found: unknown[]) => void) => {
    if (host !== 'twice.invalid') return lookup(host, options, callback);
    callback(null, [
      { address: '127.0.0.1', family: 4 },
      { address: '::1', family: 6 },
    ]);
  });
  // In order: one refused address, two refused addresses, and a name that can't be resolved.
  for (const url of [base, base.replace('127.0.0.1', 'twice.invalid'), 'http://backend.invalid'])
    assert.equal((await callBackend({ url, json: {} })).failure, 'unconnected', url);
});

test('an answer that is too large is dropped, and its connection is closed', async (t) => {
  const { server, base } = await startServer(t, (_request, response) => {
    // Five bytes exceed the limit of 4, and the answer is never ended, so the client must give up
    // without waiting for the rest.
    response.writeHead(200, { 'x-name': 'contract' }).write('12345');
    server.emit('asked', response);
  });
  // Registered before the call, because the event has already passed by the time the reply is
  // there.
  const asked = once(server, 'asked');
  const reply = await fetchBackendBytes({ url: base, maxBytes: 4 });
  assert.deepEqual([reply.bytes, reply.failure, reply.header('x-name')], [null, 'too-large', 'contract']);
  const [response] = (await asked) as [ServerResponse];
  if (!response.destroyed) await once(response, 'close');

  // This client has no `body`, so the answer is read with `text()`. The limit counts bytes, not
  // characters: the two characters take 6 bytes in UTF-8, so 6 is enough and 5 is not.
  const http = async () => ({ status: 200, text: async () => '四字' });
  assert.equal((await callBackend({ url: base, maxBytes: 6, http })).text, '四字');
  assert.equal((await callBackend({ url: base, maxBytes: 5, http })).failure, 'too-large');
});

test('redirects are not followed, so no other server gets the token', async (t) => {
  const paths: unknown[] = [];
  const { base } = await startServer(t, ({ url }, response) => {
    paths.push(url);
    response.writeHead(307, { location: '/elsewhere' }).end('moved');
  });
  const reply = await callBackend({ url: `${base}/here`, headers: tokenHeader.bearer('t') });
  // The redirect comes back as an ordinary answer without a failure, and the server has seen no
  // second request.
  assert.deepEqual([reply, paths], [{ status: 307, text: 'moved', failure: null }, ['/here']]);
});

test('a stream can be read while it arrives, and its connection closes when the caller stops reading', async (t) => {
  // Each character takes 3 bytes, so the cut after 4 falls inside the second one. The decoder must
  // hold back that single byte until the rest arrives.
  const [first, second] = [Buffer.from('进展').subarray(0, 4), Buffer.from('进展').subarray(4)];
  const { server, base } = await startServer(t, (request, response) => {
    response.writeHead(request.url === '/refused' ? 403 : 200).write(first);
    server.emit('asked', response);
  });

  for (const path of ['/left', '/cancelled']) {
    const caller = new AbortController();
    const asked = once(server, 'asked');
    const { pieces } = await openBackendStream({
      url: base + path,
      signal: caller.signal,
      timeoutMs: 60_000,
    });
    const [response] = (await asked) as [ServerResponse];
    let text = '';
    const reading = (async () => {
      for await (const piece of pieces!) {
        text += piece;
        // The server sends the rest only once the first character has been read, so this would
        // hang if the client waited for the whole answer.
        if (text === '进') response.write(second);
        if (text === '进展' && path === '/left') break;
        if (text === '进展') caller.abort();
      }
    })();
    // Leaving the loop ends the reading normally, while a cancelled signal makes the next read
    // throw.
    if (path === '/left') await reading;
    else await assert.rejects(reading, { name: 'AbortError' });
    assert.equal(text, '进展');
    if (!response.destroyed) await once(response, 'close');
  }

  const asked = once(server, 'asked');
  const refused = await openBackendStream({ url: `${base}/refused` });
  // `failure` is null because the backend did answer. The status alone explains why there are no
  // pieces.
  assert.deepEqual([refused.status, refused.pieces, refused.failure], [403, null, null]);
  const [response] = (await asked) as [ServerResponse];
  if (!response.destroyed) await once(response, 'close');
});

test('an answer is refused if it is not a JSON object with data', () => {
  assert.deepEqual(readEnvelope('{"data":{"a":1},"msg":""}'), { data: { a: 1 }, problem: null });
  // The checks go from the outside in: `null` is valid JSON, so it fails only as a non-object, and
  // an object fails only if its `data` isn't one.
  for (const [text, problem] of [
    ['', 'not JSON'],
    ['null', 'not an object'],
    ['{"data":null}', 'missing ApiResponse.data'],
  ])
    assert.deepEqual(readEnvelope(text), { data: null, problem });
});
