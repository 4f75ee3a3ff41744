// Helpers for the HTTP servers through which the engine on this computer calls the host: starting and stopping a
// server, checking who sends a request, reading its body and answering.
import { timingSafeEqual } from 'node:crypto';
import {
  createServer,
  type IncomingMessage,
  type RequestListener,
  type Server,
  type ServerResponse,
} from 'node:http';
import type { AddressInfo } from 'node:net';

export type CreateServer = (listener: RequestListener) => Server;

export interface LoopbackServer {
  /** Starts the server on a free port, unless it is already started, and returns its base URL. */
  start(): Promise<string>;
  /** Closes the server and all its connections. If the server is still starting, waits for that first. */
  stop(): Promise<void>;
  baseUrl(): string | null;
}

export function createLoopbackServer(options: {
  readonly listener: RequestListener;
  readonly createServerFn?: CreateServer;
  readonly onStarted: () => void;
  readonly onStopped: () => void;
}): LoopbackServer {
  const { listener, createServerFn = createServer, onStarted, onStopped } = options;
  let current: Promise<BoundServer> | null = null;
  let baseUrl: string | null = null;

  function bind(): Promise<BoundServer> {
    const attempt = listen(createServerFn(listener));
    current = attempt;
    attempt.then(
      ({ url }) => {
        if (current === attempt) baseUrl = url;
        onStarted();
      },
      () => {
        if (current === attempt) current = null;
      },
    );
    return attempt;
  }

  return {
    start: async () => (await (current ?? bind())).url,
    async stop() {
      const stopping = current;
      current = null;
      baseUrl = null;
      const bound = await stopping?.catch(() => null);
      if (!bound) return;
      await close(bound.server);
      onStopped();
    },
    baseUrl: () => baseUrl,
  };
}

interface BoundServer {
  readonly server: Server;
  readonly url: string;
}

function listen(server: Server): Promise<BoundServer> {
  return new Promise((resolve, reject) => {
    // This listener stays: without it, a later error of the server would end the process.
    server.on('error', reject);
    server.listen(0, '127.0.0.1', () => {
      const { port } = server.address() as AddressInfo;
      resolve({ server, url: `http://127.0.0.1:${port}` });
    });
  });
}

function close(server: Server): Promise<void> {
  return new Promise((resolve) => {
    server.close(() => resolve());
    server.closeAllConnections();
  });
}

const LOOPBACK_ADDRESSES = ['127.0.0.1', '::1', '::ffff:127.0.0.1'];

export function isLoopbackAddress(remote: string | undefined): boolean {
  return remote !== undefined && LOOPBACK_ADDRESSES.includes(remote);
}

/** Whether an "authorization" header carries the secret. An empty secret matches nothing. */
export function bearerMatches(header: string | undefined, secret: string): boolean {
  if (!header?.startsWith('Bearer ')) return false;
  const token = Buffer.from(header.slice('Bearer '.length));
  const expected = Buffer.from(secret);
  return token.length > 0 && token.length === expected.length && timingSafeEqual(token, expected);
}

/** The request's path, without its query. */
export function pathOf(request: IncomingMessage): string {
  return (request.url ?? '/').split('?', 1)[0] as string;
}

/**
 * Returns the whole body, or null as soon as it exceeds the limit. The rest of a body that is too large is still
 * received, but dropped. So the client can read the answer and use the connection for its next request.
 */
export function readBody(request: IncomingMessage, maxBytes: number): Promise<Buffer | null> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    let size = 0;
    request.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size <= maxBytes) {
        chunks.push(chunk);
      } else {
        chunks.length = 0;
        resolve(null);
      }
    });
    request.on('end', () => resolve(Buffer.concat(chunks)));
    request.on('error', reject);
  });
}

export function sendJson(response: ServerResponse, status: number, body: string): void {
  response.writeHead(status, { 'content-type': 'application/json' });
  response.end(body);
}

export function buildErrorBody(code: string, message?: string): string {
  return JSON.stringify({ error: { code, message } });
}
