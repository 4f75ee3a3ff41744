import assert from 'node:assert/strict';
import { once } from 'node:events';
import { Agent, type IncomingMessage, request } from 'node:http';
import { connect } from 'node:net';
import { test } from 'node:test';
import { bearerMatches, createLoopbackServer, readBody, sendJson } from './loopbackServer.ts';

function createRecordedServer() {
  const events: string[] = [];
  const server = createLoopbackServer({
    listener: async (request, response) => {
      const body = await readBody(request, 1000);
      sendJson(response, body ? 200 : 413, String(body?.length));
    },
    onStarted: () => events.push('started'),
    onStopped: () => events.push('stopped'),
  });
  return { server, events };
}

/** Whether a server accepts connections at this URL. */
function isOpen(url: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(Number(new URL(url).port), '127.0.0.1', () => {
      socket.destroy();
      resolve(true);
    });
    socket.on('error', () => resolve(false));
  });
}

test('two starts at the same time open one port, and a stopped server can start again', async (t) => {
  const { server, events } = createRecordedServer();
  t.after(() => server.stop());
  await server.stop();
  assert.deepEqual(events, []);

  const [first, second] = await Promise.all([server.start(), server.start()]);
  assert.equal(first, second);
  assert.equal(server.baseUrl(), first);
  await server.stop();
  assert.equal(server.baseUrl(), null);
  assert.equal(await isOpen(first), false);

  const third = await server.start();
  assert.equal(await isOpen(third), true);
  await server.stop();
  assert.deepEqual(events, ['started', 'stopped', 'started', 'stopped']);
});

test('a server stopped while it starts closes its port, and the next start opens another', async (t) => {
  const { server } = createRecordedServer();
  t.after(() => server.stop());
  const firstStart = server.start();
  const stopped = server.stop();
  const secondStart = server.start();
  await stopped;
  assert.equal(await isOpen(await firstStart), false);
  assert.equal(server.baseUrl(), await secondStart);
  assert.equal(await isOpen(await secondStart), true);
});

test('a request body over the limit is refused while it is still being sent, and the connection stays usable', async (t) => {
  const { server } = createRecordedServer();
  const url = await server.start();
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  t.after(() => Promise.all([agent.destroy(), server.stop()]));
  const ports = new Set<number | undefined>();

  const refused = request(url, { method: 'POST', agent });
  refused.write(Buffer.alloc(1001));
  const [refusal] = (await once(refused, 'response')) as [IncomingMessage];
  ports.add(refusal.socket.localPort);
  assert.equal(refusal.statusCode, 413);
  refusal.resume();
  refused.end(Buffer.alloc(5_000_000));

  const accepted = request(url, { method: 'POST', agent }).end(Buffer.alloc(1000));
  const [answer] = (await once(accepted, 'response')) as [IncomingMessage];
  ports.add(answer.socket.localPort);
  assert.equal(answer.statusCode, 200);
  assert.equal(ports.size, 1);
});

test('an authorization header is accepted only if it is "Bearer" and the exact secret', () => {
  const cases: [presented: string | undefined, secret: string, matches: boolean][] = [
    ['Bearer abc123', 'abc123', true],
    ['bearer abc123', 'abc123', false],
    ['Bearer abc1234', 'abc123', false],
    ['Bearer abc12', 'abc123', false],
    ['Bearer abc124', 'abc123', false],
    ['Bearer abcä23', 'abc123', false],
    ['abc123', 'abc123', false],
    [undefined, 'abc123', false],
    ['Bearer ', '', false],
  ];
  for (const [presented, secret, matches] of cases) {
    assert.equal(bearerMatches(presented, secret), matches, `${presented} against ${secret}`);
  }
});
