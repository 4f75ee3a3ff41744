// Forwards a request of the page to the backend. The request's body is sent as a whole. The response is passed on as it
// arrives, so that the page can show streamed answers at once.
import {
  type ClientRequest,
  request as httpRequest,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type RequestOptions,
} from 'node:http';
import { request as httpsRequest } from 'node:https';
import { errorText } from './common/errorText.ts';
import { trustSystemRoots } from './common/trustedRoots.ts';
import type { ProxyRule } from './proxy.config.ts';
import { resolveTargetUrl } from './targetUrl.ts';

/** Headers that belong to one connection and are never passed on, in either direction. */
const HOP_BY_HOP = new Set([
  'connection',
  'host',
  'keep-alive',
  'proxy-authenticate',
  'proxy-authorization',
  'proxy-connection',
  'te',
  'trailer',
  'trailers',
  'transfer-encoding',
  'upgrade',
]);

const REDIRECT_STATUSES = new Set([301, 302, 303, 307, 308]);
const STATUSES_WITHOUT_BODY = new Set([204, 205, 304]);

export async function forwardFetchRequest(request: Request, rule: ProxyRule, url: URL): Promise<Response> {
  const { server, path } = resolveTargetUrl(rule, url.pathname, url.search);
  const method = request.method.toUpperCase();
  const hasBody = method !== 'GET' && method !== 'HEAD' && request.body !== null;
  const body = hasBody ? new Uint8Array(await request.arrayBuffer()) : null;
  const headers = copyFetchHeaders(request, server.host, rule.origin);
  if (body) headers['content-length'] = body.byteLength;

  const isSignedIn = request.headers.has('vokt-auth');
  const options = { method, timeout: rule.timeoutMs };
  const upstream = startRequest(server, { ...options, path, headers }, request.signal);
  const pageResponse = receiveResponse(upstream, (response) => {
    const redirectUrl = isSignedIn ? redirectOf(response, server) : null;
    if (redirectUrl === null || redirectUrl.origin === server.origin) return null;
    if (method !== 'GET' && method !== 'HEAD') throw new Error('redirect of a signed-in call refused');
    return followRedirect(redirectUrl, options, request.signal);
  });
  upstream.end(body);
  return pageResponse;
}

/**
 * Follows a redirect to another server, without sending the page's headers. If the page followed the redirect itself,
 * it could send its headers to that server, and the user's token with them.
 */
function followRedirect(redirectUrl: URL, options: RequestOptions, signal: AbortSignal): Promise<Response> {
  const upstream = startRequest(redirectUrl, options, signal);
  const pageResponse = receiveResponse(upstream, (response) => {
    if (redirectOf(response, redirectUrl) !== null)
      throw new Error('second redirect of a signed-in call refused');
    return null;
  });
  upstream.end();
  return pageResponse;
}

function startRequest(server: URL, options: RequestOptions, signal: AbortSignal): ClientRequest {
  const isSecure = server.protocol === 'https:';
  if (isSecure) trustSystemRoots();
  const upstream = isSecure ? httpsRequest(server, options) : httpRequest(server, options);
  upstream.setNoDelay(true);
  upstream.on('timeout', () => {
    // A redirect's path isn't logged (`options.path` is undefined): anybody who knows the path could load the file.
    upstream.destroy(new Error(`proxy timeout ${server.origin}${options.path ?? ''}`));
  });
  destroyOnAbort(upstream, signal);
  return upstream;
}

/**
 * Copies the page's headers, but replaces host, origin and referer. To the backend, the request seems to come from its
 * own web site.
 */
export function copyFetchHeaders(request: Request, targetHost: string, origin: string): OutgoingHttpHeaders {
  const forwardedHeaders = [...request.headers].filter(([name]) => !HOP_BY_HOP.has(name.toLowerCase()));
  return { ...Object.fromEntries(forwardedHeaders), host: targetHost, origin, referer: `${origin}/` };
}

function destroyOnAbort(upstream: ClientRequest, signal: AbortSignal): void {
  const abort = () => {
    upstream.destroy(new Error('aborted'));
  };
  if (signal.aborted) abort();
  else signal.addEventListener('abort', abort, { once: true });
  upstream.on('close', () => signal.removeEventListener('abort', abort));
}

/**
 * Returns the address to which the response redirects, or null if it doesn't redirect. Throws if the address is
 * invalid.
 */
function redirectOf({ statusCode = 0, headers: { location } }: IncomingMessage, server: URL): URL | null {
  if (!REDIRECT_STATUSES.has(statusCode) || location === undefined) return null;
  // Node reads headers as Latin-1, but a Chinese file name in the address may be UTF-8.
  return new URL(Buffer.from(location, 'latin1').toString(), server);
}

/**
 * Resolves when the response begins, or with status 502 if the request fails. If the connection breaks later, reading
 * the body throws. `findReplacement` can return a different response for the page. If `findReplacement` throws, the
 * page gets status 502.
 */
function receiveResponse(
  upstream: ClientRequest,
  findReplacement: (response: IncomingMessage) => Promise<Response> | null,
): Promise<Response> {
  return new Promise((resolve) => {
    let failure: unknown = null;
    let breakOffBody: ((error: unknown) => void) | null = null;

    // A broken connection may be reported twice: by the request and by its response.
    function fail(error: unknown): void {
      if (failure !== null) return;
      failure = error;
      if (breakOffBody === null) {
        resolve(gatewayFetchResponse(error));
      } else {
        logUpstreamError(error);
        breakOffBody(error);
      }
    }

    upstream.on('error', fail);
    upstream.on('response', (response) => {
      response.on('error', fail);
      try {
        const replacement = findReplacement(response);
        if (replacement !== null) {
          response.resume();
          resolve(replacement);
          return;
        }
        const streamed = createStreamedResponse(response, () => upstream.destroy(new Error('aborted')));
        breakOffBody = streamed.breakOffBody;
        resolve(streamed.response);
      } catch (error) {
        upstream.destroy(error as Error);
      }
    });
  });
}

/** Creates the page's response. Each chunk is passed on as soon as it arrives. */
function createStreamedResponse(response: IncomingMessage, onCancel: () => void) {
  const status = response.statusCode ?? 502;
  const headers = copyResponseHeaders(response);
  if (STATUSES_WITHOUT_BODY.has(status)) {
    response.resume();
    return { response: new Response(null, { status, headers }), breakOffBody: () => {} };
  }
  let controller!: ReadableStreamDefaultController<Uint8Array>;
  const body = new ReadableStream<Uint8Array>({
    start(streamController) {
      controller = streamController;
    },
    cancel() {
      response.removeAllListeners('data').removeAllListeners('end');
      onCancel();
    },
  });
  response.on('data', (chunk: Buffer) => controller.enqueue(new Uint8Array(chunk)));
  response.on('end', () => controller.close());
  return {
    response: new Response(body, { status, headers }),
    breakOffBody: (error: unknown) => controller.error(error),
  };
}

function copyResponseHeaders({ rawHeaders }: IncomingMessage): Headers {
  const headers = new Headers();
  for (let index = 0; index < rawHeaders.length; index += 2) {
    const [name, value] = rawHeaders.slice(index, index + 2) as [string, string];
    if (!HOP_BY_HOP.has(name.toLowerCase())) headers.append(name, value);
  }
  return headers;
}

export function createTextResponse(status: number, text: string): Response {
  return new Response(text, { status, headers: { 'Content-Type': 'text/plain; charset=utf-8' } });
}

/** Logs the error, and returns the response with status 502 for the page. */
export function gatewayFetchResponse(error: unknown): Response {
  logUpstreamError(error);
  return createTextResponse(502, 'Bad gateway');
}

function logUpstreamError(error: unknown): void {
  console.error(`[desktop-proxy] ${errorText(error) || 'Bad gateway'}`);
}
