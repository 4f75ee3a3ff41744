import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { callBackend, readEnvelope, tokenHeader } from './backendClient.ts';
import { createTestClock } from './testClock.ts';

test('a call ends within its limit wherever the backend stops answering', async (t) => {
  const server = createServer((request, response) => {
    server.emit('asked', response);
    if (request.url === '/whole') response.end(`${request.method} ${request.headers['vokt-auth']}`);
    if (request.url === '/half') response.write('the beginning of');
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const answered = await callBackend({ url: `${base}/whole`, headers: tokenHeader.device('t'), json: {} });
  assert.deepEqual(answered, { status: 200, text: 'POST bearer t', failure: null });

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
    while (status !== 0 && !hasHeaders) await clock.advance(0);
    await clock.advance(5000);
    assert.deepEqual(await reply, { status, text: null, failure: 'timeout' });
    if (!response.destroyed) await once(response, 'close');
  }

  const caller = new AbortController();
  const reply = callBackend({ url: `${base}/none`, signal: caller.signal });
  await once(server, 'asked');
  caller.abort();
  assert.deepEqual(await reply, { status: 0, text: null, failure: 'cancelled' });
});

test('an answer is read only in its envelope', () => {
  assert.deepEqual(readEnvelope('{"data":{"a":1},"msg":""}'), { data: { a: 1 }, problem: null });
  for (const [text, problem] of [
    ['', 'not JSON'],
    ['null', 'not an object'],
    ['{"data":null}', 'missing ApiResponse.data'],
  ])
    assert.deepEqual(readEnvelope(text), { data: null, problem });
});
