// URL schemes of the application, such as app://host/path. The browser doesn't know them, so a local server answers at
// http://host.app.scheme.localhost/path, and URLs are translated in both directions. The server also sends binary data
// of messages to a page.
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { Protocol } from 'electron';

type Handler = Parameters<Protocol['handle']>[1];

const handlersByScheme = new Map<string, Handler>();
const schemes: string[] = [];

/** Matches all host names that stand for the application's own schemes. */
export const SCHEME_HOSTS = '*.scheme.localhost';

export const protocol: Pick<
  Protocol,
  'registerSchemesAsPrivileged' | 'handle' | 'unhandle' | 'isProtocolHandled'
> = {
  registerSchemesAsPrivileged: (custom) => void schemes.push(...custom.map(({ scheme }) => scheme)),
  handle(scheme, handler) {
    if (handlersByScheme.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`);
    handlersByScheme.set(scheme, handler);
  },
  unhandle: (scheme) => void handlersByScheme.delete(scheme),
  isProtocolHandled: (scheme) => handlersByScheme.has(scheme),
};

/** Turns tqxapp://bundle/a into http://bundle.tqxapp.scheme.localhost/a. Other URLs stay unchanged. */
export function toBrowserUrl(url: string): string {
  const [, scheme, host, rest] = /^([a-z][a-z0-9+.-]*):\/\/([^/?#]+)(.*)$/is.exec(url) ?? [];
  return scheme && schemes.includes(scheme) ? `http://${host}.${scheme}.scheme.localhost${rest || '/'}` : url;
}

export function fromBrowserUrl(url: string): string {
  return url.replace(/^http:\/\/([^/?#]+)\.([a-z0-9+-]+)\.scheme\.localhost(?=[/?#]|$)/, '$2://$1');
}

/** Binary data by URL. The URLs are random, so that nobody can guess them. */
const bytesByAddress = new Map<string, Uint8Array>();

/**
 * Lets a page fetch the bytes until `withdrawBytes` is called, and returns their URL. The URL has a host name of its
 * own: browsers send only six requests at a time to one host, so other requests could delay the bytes.
 */
export function offerBytes(bytes: Uint8Array): string {
  const address = `http://bytes.scheme.localhost/${randomUUID()}`;
  bytesByAddress.set(address, bytes);
  return address;
}

export const withdrawBytes = (address: string) => void bytesByAddress.delete(address);

let serverPort: Promise<number> | null = null;

export function schemeServerPort(): Promise<number> {
  serverPort ??= startServer();
  return serverPort;
}

async function startServer(): Promise<number> {
  const server = createServer((request, response) => {
    answerRequest(request, response).catch(() => response.destroy());
  });
  server.listen(0, '127.0.0.1').unref();
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

async function answerRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const address = `http://${request.headers.host}${request.url}`;
  const bytes = bytesByAddress.get(address);
  if (bytes) {
    response.writeHead(200, { 'access-control-allow-origin': '*', 'cache-control': 'no-store' }).end(bytes);
    return;
  }
  const url = fromBrowserUrl(address);
  const handler = handlersByScheme.get(new URL(url).protocol.slice(0, -1));
  if (!handler) throw new Error(`No handler for ${url}`);

  const requestAbort = new AbortController();
  response.on('close', () => requestAbort.abort());
  const hasBody = request.method !== 'GET' && request.method !== 'HEAD';
  const reply = await handler(
    new Request(url, {
      method: request.method,
      headers: Object.entries(request.headersDistinct).flatMap(([name, values]) =>
        values!.map((value): [string, string] => [name, fromBrowserUrl(value)]),
      ),
      body: hasBody ? (Readable.toWeb(request) as ReadableStream) : null,
      duplex: 'half',
      signal: requestAbort.signal,
    }),
  );

  response.statusCode = reply.status;
  response.setHeaders(reply.headers);
  // Without this header, the browser would store responses on disk without encryption.
  if (!reply.headers.has('cache-control')) response.setHeader('cache-control', 'no-store');
  response.flushHeaders();
  if (reply.body) await pipeline(Readable.fromWeb(reply.body as never), response);
  else response.end();
}
