// The client side of a WebSocket connection, reduced to what the engine's streams need: text messages both
// ways, pings answered, and an end that is reported exactly once.
import { createHash, randomBytes } from 'node:crypto';
import { request } from 'node:http';
import type { Duplex } from 'node:stream';

export const MAX_SINGLE_BYTE_LENGTH = 125;
export const MAX_16_BIT_LENGTH = 65_535;

/** An engine that accepts the connection and never answers must not hold a stream open for ever. */
const HANDSHAKE_LIMIT_MS = 10_000;
const HANDSHAKE_GUID = '258EAFA5-E914-47DA-95CA-C5AB0DC85B11';

const OPCODE = { continuation: 0, text: 1, binary: 2, close: 8, ping: 9, pong: 10 } as const;

export interface UpgradeRequest {
  readonly host: string;
  readonly port: number;
  readonly path: string;
  readonly method: 'GET';
}

export type UpgradeFactory = (
  options: UpgradeRequest,
  headers: Readonly<Record<string, string>>,
) => Promise<{ readonly socket: Duplex; readonly head: Buffer }>;

export interface MinimalWebSocketOptions {
  readonly url: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly upgradeFactory?: UpgradeFactory;
}

export interface MinimalWebSocket {
  send(text: string): void;
  close(): void;
  onText(listener: (text: string) => void): void;
  onClose(listener: (hadError: boolean) => void): void;
  onError(listener: (error: Error) => void): void;
}

export async function openMinimalWebSocket(options: MinimalWebSocketOptions): Promise<MinimalWebSocket> {
  const url = new URL(options.url);
  const port = Number(url.port) || (url.protocol === 'wss:' ? 443 : 80);
  const { socket, head } = await (options.upgradeFactory ?? defaultUpgradeFactory)(
    { host: url.hostname, port, path: url.pathname + url.search, method: 'GET' },
    {
      host: `${url.hostname}:${url.port}`,
      connection: 'Upgrade',
      upgrade: 'websocket',
      'sec-websocket-version': '13',
      'sec-websocket-key': randomBytes(16).toString('base64'),
      ...options.headers,
    },
  );
  return runConnection(socket, head);
}

function runConnection(socket: Duplex, head: Buffer): MinimalWebSocket {
  let closed = false;
  let textListener: ((text: string) => void) | undefined;
  let closeListener: ((hadError: boolean) => void) | undefined;
  let errorListener: ((error: Error) => void) | undefined;
  // The connection may end before anybody listens (a close frame that came with the handshake's answer).
  // The first listener set afterwards hears it.
  let unheardClose: { readonly hadError: boolean } | undefined;
  let unheardError: Error | undefined;

  const end = (hadError: boolean) => {
    if (closed) return;
    closed = true;
    try {
      socket.destroy();
    } catch {
      // The connection is given up either way.
    }
    if (closeListener) closeListener(hadError);
    else unheardClose = { hadError };
  };
  const write = (frame: Buffer) => {
    if (!closed) socket.write(frame);
  };

  socket.on('error', (raised: unknown) => {
    if (closed) return;
    const error = raised instanceof Error ? raised : new Error(String(raised));
    if (errorListener) errorListener(error);
    else unheardError = error;
    end(true);
  });
  socket.on('close', () => end(false));

  const decoder = createFrameDecoder({
    onText(text) {
      // A listener may have closed the connection at an earlier message of the same portion.
      if (!closed) textListener?.(text);
    },
    onPing: (payload) => write(encodeControlFrame(OPCODE.pong, payload)),
    onClose: () => {
      write(encodeControlFrame(OPCODE.close, Buffer.alloc(0)));
      end(false);
    },
  });
  if (head.length > 0) decoder.push(head);
  socket.on('data', (chunk: Buffer) => {
    if (!closed) decoder.push(chunk);
  });

  return {
    send: (text) => write(encodeTextFrame(text)),
    close() {
      write(encodeControlFrame(OPCODE.close, Buffer.alloc(0)));
      end(false);
    },
    onText(listener) {
      textListener = listener;
    },
    onClose(listener) {
      closeListener = listener;
      const unheard = unheardClose;
      unheardClose = undefined;
      if (unheard) listener(unheard.hadError);
    },
    onError(listener) {
      errorListener = listener;
      const unheard = unheardError;
      unheardError = undefined;
      if (unheard) listener(unheard);
    },
  };
}

/** Sends the upgrade request once and accepts only a valid switch to the WebSocket protocol. */
export const defaultUpgradeFactory: UpgradeFactory = (options, headers) =>
  new Promise((resolve, reject) => {
    const upgrade = request({ ...options, headers, agent: false });
    const timer = setTimeout(
      () => refuse('WebSocket handshake was not answered in time'),
      HANDSHAKE_LIMIT_MS,
    );
    const refuse = (reason: string) => {
      clearTimeout(timer);
      reject(new Error(reason));
      upgrade.destroy();
    };
    upgrade.on('error', (error) => {
      clearTimeout(timer);
      reject(error);
    });
    upgrade.on('response', (response) => refuse(`WebSocket handshake answered with ${response.statusCode}`));
    upgrade.on('upgrade', (response, socket, head) => {
      const accept = createHash('sha1')
        .update(headers['sec-websocket-key'] + HANDSHAKE_GUID)
        .digest('base64');
      if (response.statusCode !== 101) refuse(`WebSocket handshake answered with ${response.statusCode}`);
      else if (response.headers.upgrade?.toLowerCase() !== 'websocket')
        refuse('WebSocket handshake answered without a valid Upgrade header');
      else if (!response.headers.connection?.toLowerCase().includes('upgrade'))
        refuse('WebSocket handshake answered without a valid Connection header');
      else if (response.headers['sec-websocket-accept'] !== accept)
        refuse('WebSocket handshake answered with a wrong Sec-WebSocket-Accept header');
      else {
        clearTimeout(timer);
        resolve({ socket, head });
        return;
      }
      socket.destroy();
    });
    upgrade.end();
  });

/** One final frame. The payload handed in is not changed. */
export function encodeFrame(opcode: number, payload: Uint8Array, masked: boolean): Buffer {
  const maskBit = masked ? 0x80 : 0;
  let header: Buffer;
  if (payload.length <= MAX_SINGLE_BYTE_LENGTH) {
    header = Buffer.from([0x80 | opcode, maskBit | payload.length]);
  } else if (payload.length <= MAX_16_BIT_LENGTH) {
    header = Buffer.from([0x80 | opcode, maskBit | 126, 0, 0]);
    header.writeUInt16BE(payload.length, 2);
  } else {
    header = Buffer.alloc(10);
    header[0] = 0x80 | opcode;
    header[1] = maskBit | 127;
    header.writeBigUInt64BE(BigInt(payload.length), 2);
  }
  if (!masked) return Buffer.concat([header, payload]);
  const key = randomBytes(4);
  return Buffer.concat([header, key, applyMask(payload, key)]);
}

export function encodeTextFrame(text: string): Buffer {
  return encodeFrame(OPCODE.text, Buffer.from(text, 'utf8'), true);
}

export function encodeControlFrame(opcode: number, payload: Uint8Array): Buffer {
  return encodeFrame(opcode, payload.subarray(0, MAX_SINGLE_BYTE_LENGTH), true);
}

function applyMask(payload: Uint8Array, key: Uint8Array): Buffer {
  const result = Buffer.from(payload);
  for (let index = 0; index < result.length; index += 1) result[index] ^= key[index & 3];
  return result;
}

export interface FrameHandlers {
  onText(text: string): void;
  onPing(payload: Buffer): void;
  onClose(): void;
}

interface Frame {
  readonly final: boolean;
  readonly opcode: number;
  readonly payload: Buffer;
}

/** Takes the received bytes in any portions and hands on each message once it is whole. */
export function createFrameDecoder(handlers: FrameHandlers): { push(chunk: Buffer): void } {
  let received: Buffer[] = [];
  let receivedBytes = 0;
  // Bytes that the next frame takes as far as its header tells. Nothing is joined before they are there, so a
  // long message in small portions costs one copy.
  let neededBytes = 2;
  let fragments: Buffer[] = [];
  let fragmentOpcode = 0;
  let ended = false;

  const close = () => {
    ended = true;
    received = [];
    handlers.onClose();
  };

  const emit = (opcode: number, payload: Buffer) => {
    if (opcode === OPCODE.text) handlers.onText(payload.toString('utf8'));
  };

  const dispatch = ({ final, opcode, payload }: Frame) => {
    switch (opcode) {
      case OPCODE.close:
        close();
        break;
      case OPCODE.ping:
        handlers.onPing(payload);
        break;
      case OPCODE.text:
      case OPCODE.binary:
        if (final) emit(opcode, payload);
        else {
          fragments = [payload];
          fragmentOpcode = opcode;
        }
        break;
      case OPCODE.continuation: {
        fragments.push(payload);
        if (!final) break;
        const [whole, startedAs] = [Buffer.concat(fragments), fragmentOpcode];
        fragments = [];
        fragmentOpcode = 0;
        emit(startedAs, whole);
        break;
      }
    }
  };

  return {
    push(chunk) {
      if (ended) return;
      received.push(chunk);
      receivedBytes += chunk.length;
      if (receivedBytes < neededBytes) return;
      let buffer = received.length === 1 ? chunk : Buffer.concat(received);
      while (!ended) {
        const frame = readFrame(buffer);
        if (frame === 'unacceptable') {
          close();
          return;
        }
        if (typeof frame === 'number') {
          neededBytes = frame;
          break;
        }
        buffer = buffer.subarray(frame.size);
        dispatch(frame);
      }
      received = buffer.length > 0 ? [buffer] : [];
      receivedBytes = buffer.length;
    },
  };
}

/** The first frame of the buffer, or the number of bytes that must be there before it is worth looking again. */
function readFrame(buffer: Buffer): (Frame & { readonly size: number }) | number | 'unacceptable' {
  if (buffer.length < 2) return 2;
  const lengthCode = buffer[1] & 0x7f;
  const masked = (buffer[1] & 0x80) !== 0;
  const lengthEnd = lengthCode === 126 ? 4 : lengthCode === 127 ? 10 : 2;
  const payloadStart = lengthEnd + (masked ? 4 : 0);
  if (buffer.length < payloadStart) return payloadStart;
  let length = lengthCode;
  if (lengthCode === 126) length = buffer.readUInt16BE(2);
  if (lengthCode === 127) {
    const extended = buffer.readBigUInt64BE(2);
    // A message that can never be held: waiting for it would keep the connection silent for ever.
    if (extended > BigInt(Number.MAX_SAFE_INTEGER)) return 'unacceptable';
    length = Number(extended);
  }
  const size = payloadStart + length;
  if (buffer.length < size) return size;
  const payload = buffer.subarray(payloadStart, size);
  return {
    final: (buffer[0] & 0x80) !== 0,
    opcode: buffer[0] & 0x0f,
    payload: masked ? applyMask(payload, buffer.subarray(lengthEnd, payloadStart)) : payload,
    size,
  };
}
