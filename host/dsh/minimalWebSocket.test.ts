/*
 * Checks the WebSocket client at two levels. The frame functions are tested on bytes alone:
 * `encodeFrame` builds them, and `decode` feeds them to a decoder in portions and lists the
 * callbacks in order. `openMinimalWebSocket` is tested against the server of the ws package,
 * against an HTTP server with faulty handshakes, and over in-memory streams passed in through
 * `upgradeFactory`, which control exactly which bytes arrive together.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Duplex } from 'node:stream';
import { test } from 'node:test';
import { WebSocketServer } from 'ws';
import { assertLinear } from '../common/testSpeed.ts';
import {
  createFrameDecoder,
  encodeControlFrame,
  encodeFrame,
  openMinimalWebSocket,
} from './minimalWebSocket.ts';

function decode(bytes: Buffer, portion: number): string[] {
  const seen: string[] = [];
  const decoder = createFrameDecoder({
    onText: (text) => seen.push(`text ${text}`),
    onPing: (payload) => seen.push(`ping ${payload}`),
    onClose: () => seen.push('close'),
  });
  for (let start = 0; start < bytes.length; start += portion)
    decoder.push(bytes.subarray(start, start + portion));
  return seen;
}

test('frames are decoded correctly, whatever the size of the received chunks', () => {
  // These 120 characters take 360 bytes in UTF-8, more than the 125 that fit the short length
  // form, so the decoder must also read an extended length that is split between chunks.
  const text = '合同'.repeat(60);
  const [first, second, third] = ['甲方', '与', '乙方'].map((part) => Buffer.from(part));
  // The sequence mixes valid and ignored frames. A continuation without a start and a binary frame
  // produce nothing. The ping between the parts of a message is reported at once, before the
  // joined text, and nothing after the close frame is reported.
  const bytes = Buffer.concat([
    encodeFrame(1, Buffer.from(text), true),
    encodeFrame(0, Buffer.from('a continuation without a start'), false),
    encodeFrame(2, Buffer.from('not text'), false),
    clearFinalBit(encodeFrame(1, first, false)),
    clearFinalBit(encodeFrame(0, second, true)),
    encodeFrame(9, Buffer.from('still there?'), false),
    encodeFrame(0, third, false),
    encodeFrame(8, Buffer.alloc(0), false),
    encodeFrame(1, Buffer.from('after the end'), false),
  ]);
  const expected = [`text ${text}`, 'ping still there?', 'text 甲方与乙方', 'close'];
  // A portion of 1 splits every header and every Chinese character, while the last portion
  // delivers all frames in a single chunk.
  for (const portion of [1, 2, 3, 7, bytes.length]) assert.deepEqual(decode(bytes, portion), expected);
});

function clearFinalBit(frame: Buffer): Buffer {
  // The highest bit of the first byte marks the last frame of a message. Clearing it, in the given
  // buffer itself, turns the frame into a part that needs a continuation.
  frame[0] &= 0x7f;
  return frame;
}

test('the payload length is encoded correctly for short, medium and long payloads', () => {
  // Each pair gives a payload length and its header size, on both sides of the limits: up to 125
  // the length fits the second byte, up to 65,535 it takes 2 more bytes, and above that 8 more.
  for (const [length, headerSize] of [
    [125, 2],
    [126, 4],
    [65_535, 4],
    [65_536, 10],
  ]) {
    const payload = Buffer.alloc(length, 'x');
    assert.equal(encodeFrame(1, payload, false).length, headerSize + length);
    assert.deepEqual(decode(encodeFrame(1, payload, true), 1_000_000), [`text ${payload}`]);
  }
  // Control frames carry at most 125 bytes, so the payload of 200 is cut. The other bytes are the
  // header of 2 and the mask of 4.
  assert.equal(encodeControlFrame(10, Buffer.alloc(200)).length, 2 + 4 + 125);
});

test('a frame that is too long for any buffer closes the connection', () => {
  // The value 127 announces a length of 8 bytes, and the first of them is 0xff. The decoder must
  // close on the header alone, as no payload ever follows.
  assert.deepEqual(decode(Buffer.from([0x81, 127, 0xff, 0, 0, 0, 0, 0, 0, 0]), 4), ['close']);
});

test('the time for decoding small chunks grows only linearly with the message', () =>
  assertLinear((size) => {
    // Portions of 1,000 bytes split the frame into many chunks. Joining all earlier bytes again
    // for each chunk would take quadratic time. The 5 extra characters are the prefix `text `.
    const bytes = encodeFrame(1, Buffer.alloc(size, 'x'), false);
    assert.equal(decode(bytes, 1_000)[0].length, size + 5);
  }, 8_000_000));

test('messages, pings and headers work with the server of the ws package', async (t) => {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  t.after(() => server.close());
  await once(server, 'listening');
  server.on('connection', (peer, request) => {
    peer.on('pong', (payload) => peer.send(`pong ${payload}, cookie ${request.headers.cookie}`));
    peer.on('message', (message) => {
      // The reply has 180,000 bytes, so it needs the longest length form. It is sent before the
      // ping, so it is also the first text received.
      peer.send(`${message}`.repeat(30_000));
      peer.ping('here');
    });
  });
  const { port } = server.address() as AddressInfo;
  const socket = await openMinimalWebSocket({
    url: `ws://127.0.0.1:${port}/x?y=1`,
    headers: { cookie: 'a=b' },
  });
  const received: string[] = [];
  const answered = new Promise<void>((resolve) =>
    socket.onText((text) => {
      received.push(text);
      if (received.length === 2) resolve();
    }),
  );
  socket.send('法律');
  await answered;
  assert.deepEqual(received, ['法律'.repeat(30_000), 'pong here, cookie a=b']);

  const ends: boolean[] = [];
  socket.onClose((hadError) => ends.push(hadError));
  socket.close();
  // Closing again and sending after the close must neither throw nor report a second end. The
  // check follows without waiting, so `close` has to call the listener directly.
  socket.close();
  socket.send('dropped');
  assert.deepEqual(ends, [false]);
});

test('opening a connection fails if the server does not switch correctly to WebSocket', async (t) => {
  const answers = [
    'HTTP/1.1 404 Not Found\r\ncontent-length: 0\r\n\r\n',
    'HTTP/1.1 101 Switching Protocols\r\nupgrade: websocket\r\nconnection: Upgrade\r\nsec-websocket-accept: no\r\n\r\n',
    'HTTP/1.1 101 Switching Protocols\r\n\r\n',
  ];
  const server = createServer().listen(0, '127.0.0.1');
  t.after(() => server.close());
  await once(server, 'listening');
  // Each connection takes the next answer, so the order of `answers` must match the order of the
  // three checks below.
  server.on('upgrade', (_request, socket) => socket.end(answers.shift()));
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  await assert.rejects(openMinimalWebSocket({ url }), /404/);
  await assert.rejects(openMinimalWebSocket({ url }), /Sec-WebSocket-Accept/);
  await assert.rejects(openMinimalWebSocket({ url }), /101/);
});

test('a close frame that comes with the handshake is reported once, to the first listener', async () => {
  const socket = await openMinimalWebSocket({
    url: 'ws://127.0.0.1:1/',
    // No connection to the URL is made here. `head` holds the bytes that came with the handshake,
    // so the close frame is there before a listener can be added and must be kept for the first
    // one.
    upgradeFactory: async () => ({
      socket: new Duplex({ read() {}, write: (_chunk, _encoding, done) => done() }),
      head: encodeFrame(8, Buffer.alloc(0), false),
    }),
  });
  const ends: string[] = [];
  socket.onClose(() => ends.push('first'));
  socket.onClose(() => ends.push('second'));
  assert.deepEqual(ends, ['first']);
});

test('a listener gets no more messages after it has closed the connection', async () => {
  const stream = new Duplex({ read() {}, write: (_chunk, _encoding, done) => done() });
  const socket = await openMinimalWebSocket({
    url: 'ws://127.0.0.1:1/',
    upgradeFactory: async () => ({ socket: stream, head: Buffer.alloc(0) }),
  });
  const heard: string[] = [];
  socket.onText((text) => {
    heard.push(text);
    socket.close();
  });
  // Both frames arrive in one chunk, so the second is already in the decoder's hands when the
  // listener closes the connection.
  stream.push(Buffer.concat(['first', 'second'].map((text) => encodeFrame(1, Buffer.from(text), false))));
  // The stream delivers its data asynchronously, so the check waits for one turn of the event
  // loop.
  await new Promise(setImmediate);
  assert.deepEqual(heard, ['first']);
});
