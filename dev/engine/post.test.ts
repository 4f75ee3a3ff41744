/*
 * Starts a local server as the proxy and sends two requests to a host that doesn't exist: an
 * answer can only come from the proxy, which returns the URL it was asked for, and two sockets
 * mean two connections.
 */
import assert from 'node:assert/strict';
import http from 'node:http';
import { test } from 'node:test';
import { postJson } from './post.ts';
import { startHttpServer } from './testEngine.ts';

test('requests go through the proxy that the environment names, each over a new connection', async (t) => {
  const connections = new Set<unknown>();
  const proxy = await startHttpServer(t, (request, response) => {
    connections.add(request.socket);
    response.end(request.url);
  });
  t.after(http.setGlobalProxyFromEnv({ http_proxy: proxy }));
  const model = 'http://model.invalid/v1';
  for (const _ of [1, 2]) {
    const answer = await postJson(new URL(model), {}, {}, t.signal);
    assert.equal(await answer.text(), model);
  }
  assert.equal(connections.size, 2);
});
