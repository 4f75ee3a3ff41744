// A small WebSocket client for the engine's streams. It sends and receives text messages, answers pings, and reports
// the end of the connection exactly once.
import { createHash, randomBytes } from 'node:crypto';
import { request } from 'node:http';
import type { Duplex } from 'node:stream';
import {
  createFrameDecoder,
  encodeControlFrame,
  encodeTextFrame,
  OPCODE,
} from './minimalWebSocket/frames.ts';

export * from './minimalWebSocket/frames.ts';

/** How long to wait for the answer to the handshake. */
const HANDSHAKE_LIMIT_MS = 10_000;
const HANDSHAKE_GUID = '258EAFA5-E914-47DA-95CA-C5AB0DC85B11';

export interface UpgradeRequest {
  readonly host: string;
  readonly port: number;
  readonly path: string;
  readonly method: 'GET';
}

/** Asks the server to switch to WebSocket. Returns the open connection and the first bytes after the response. */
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
  return wrapSocket(socket, head);
}

function wrapSocket(socket: Duplex, head: Buffer): MinimalWebSocket {
  let isClosed = false;
  let textListener: ((text: string) => void) | undefined;
  let closeListener: ((hadError: boolean) => void) | undefined;
  let errorListener: ((error: Error) => void) | undefined;
  // The connection may end or fail before a listener is set, for example if a close frame comes right with the
  // handshake's answer. The event is then reported to the first listener that is set.
  let unreportedClose: { readonly hadError: boolean } | undefined;
  let unreportedError: Error | undefined;

  const endConnection = (hadError: boolean) => {
    if (isClosed) return;
    isClosed = true;
    try {
      socket.destroy();
    } catch {
      // The connection counts as closed even if `destroy` throws.
    }
    if (closeListener) closeListener(hadError);
    else unreportedClose = { hadError };
  };
  const write = (frame: Buffer) => {
    if (!isClosed) socket.write(frame);
  };

  socket.on('error', (raised: unknown) => {
    if (isClosed) return;
    const error = raised instanceof Error ? raised : new Error(String(raised));
    if (errorListener) errorListener(error);
    else unreportedError = error;
    endConnection(true);
  });
  socket.on('close', () => endConnection(false));

  const decoder = createFrameDecoder({
    onText(text) {
      // One chunk can contain several messages, and the listener may have closed the connection after an earlier one.
      if (!isClosed) textListener?.(text);
    },
    onPing: (payload) => write(encodeControlFrame(OPCODE.pong, payload)),
    onClose: () => {
      write(encodeControlFrame(OPCODE.close, Buffer.alloc(0)));
      endConnection(false);
    },
  });
  if (head.length > 0) decoder.push(head);
  socket.on('data', (chunk: Buffer) => {
    if (!isClosed) decoder.push(chunk);
  });

  return {
    send: (text) => write(encodeTextFrame(text)),
    close() {
      write(encodeControlFrame(OPCODE.close, Buffer.alloc(0)));
      endConnection(false);
    },
    onText(listener) {
      textListener = listener;
    },
    onClose(listener) {
      closeListener = listener;
      const unreported = unreportedClose;
      unreportedClose = undefined;
      if (unreported) listener(unreported.hadError);
    },
    onError(listener) {
      errorListener = listener;
      const unreported = unreportedError;
      unreportedError = undefined;
      if (unreported) listener(unreported);
    },
  };
}

/** Sends the HTTP request that asks the server to switch to WebSocket. Fails if the answer is missing or wrong. */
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
      const expectedAccept = createHash('sha1')
        .update(headers['sec-websocket-key'] + HANDSHAKE_GUID)
        .digest('base64');
      if (response.statusCode !== 101) refuse(`WebSocket handshake answered with ${response.statusCode}`);
      else if (response.headers.upgrade?.toLowerCase() !== 'websocket')
        refuse('WebSocket handshake answered without a valid Upgrade header');
      else if (!response.headers.connection?.toLowerCase().includes('upgrade'))
        refuse('WebSocket handshake answered without a valid Connection header');
      else if (response.headers['sec-websocket-accept'] !== expectedAccept)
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
