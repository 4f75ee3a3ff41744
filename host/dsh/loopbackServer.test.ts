/*
 * Runs real servers on the loopback address to check how they start, stop and limit request
 * bodies, and compares bearer headers with a secret. `createRecordedServer` supplies the servers
 * along with a list of their start and stop events. `isOpen` checks independently of the server's
 * own answers, by connecting to the port.
 */
import assert from 'node:assert/strict';
import { Agent, request as httpRequest, type IncomingMessage } from 'node:http';
import { connect } from 'node:net';
import { test } from 'node:test';
import { answerJson, bearerMatches, createLoopbackServer, readBody } from './loopbackServer.ts';

function createRecordedServer() {
  const events: string[] = [];
  const server = createLoopbackServer({
    listener: async (request, response) => {
      const body = await readBody(request, 1000);
      // `body` is missing if the request exceeded the 1000 bytes given to `readBody`, and the
      // client then gets 413.
      answerJson(response, body ? 200 : 413, String(body?.length));
    },
    onStarted: () => events.push('started'),
    onStopped: () => events.push('stopped'),
  });
  return { server, events };
}

/** Whether something still listens there. */
function isOpen(url: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(Number(new URL(url).port), '127.0.0.1', () => {
      // The probe closes its own connection, because an open socket would keep the process
      // running.
      socket.destroy();
      resolve(true);
    });
    socket.on('error', () => resolve(false));
  });
}

test('a server binds once for all who ask, and anew after a stop', async () => {
  const { server, events } = createRecordedServer();
  await server.stop();
  assert.deepEqual(events, []);

  // Neither call waits for the other, so both must share one bind. The event list at the end
  // confirms it: three calls of `start` leave only two `started` entries.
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

test('a stop while the server still binds leaves no port open, and a later start has one of its own', async () => {
  const { server } = createRecordedServer();
  const abandoned = server.start();
  // Nothing is awaited between these three calls, so the stop and the second start both arrive
  // while the first start is pending. The first promise must still resolve, to a URL where nothing
  // listens.
  const stopped = server.stop();
  const kept = server.start();
  await stopped;
  assert.equal(await isOpen(await abandoned), false);
  assert.equal(server.baseUrl(), await kept);
  assert.equal(await isOpen(await kept), true);
  await server.stop();
});

test('a body over the limit is refused while it is still being sent, and the connection stays usable', async () => {
  const { server } = createRecordedServer();
  const url = await server.start();
  // With a single socket that is kept alive, both requests have to share it. A new connection
  // would add a second local port to `ports`.
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  const ports = new Set<number | undefined>();
  /** Sends the chunks, the last of them only once the answer has arrived. */
  const send = (chunks: readonly number[]) =>
    new Promise<number | undefined>((resolve, reject) => {
      const call = httpRequest(url, { method: 'POST', agent }, (answer: IncomingMessage) => {
        ports.add(answer.socket.localPort);
        answer.resume().on('end', () => resolve(answer.statusCode));
        call.end(Buffer.alloc(chunks.at(-1) ?? 0));
      });
      call.on('error', reject);
      for (const size of chunks.slice(0, -1)) call.write(Buffer.alloc(size));
      // A single chunk is the whole body, so the request must end at once. The listener answers an
      // allowed body only after reading it completely, and waiting for that answer first would
      // never finish.
      if (chunks.length === 1) call.end(Buffer.alloc(chunks[0] ?? 0));
    });

  // The first two chunks make 900 + 101 = 1001 bytes, one over the limit, so the 413 must come
  // before the last chunk is sent. The next request has exactly 1000 bytes, which is still
  // allowed.
  assert.equal(await send([900, 101, 5_000_000]), 413);
  assert.equal(await send([1000]), 200);
  assert.equal(ports.size, 1);
  agent.destroy();
  await server.stop();
});

test('a bearer counts only in its exact form', () => {
  // `abcä23` has as many characters as the secret but one more byte in UTF-8, so equal text length
  // doesn't mean equal byte length.
  const cases: [presented: string | undefined, secret: string, matches: boolean][] = [
    ['Bearer abc123', 'abc123', true],
    ['bearer abc123', 'abc123', false],
    ['Bearer abc1234', 'abc123', false],
    ['Bearer abc12', 'abc123', false],
    ['Bearer abcä23', 'abc123', false],
    ['abc123', 'abc123', false],
    [undefined, 'abc123', false],
    ['Bearer ', '', false],
  ];
  for (const [presented, secret, matches] of cases) {
    assert.equal(bearerMatches(presented, secret), matches, `${presented} against ${secret}`);
  }
});
