// The HTTP server for the engine's tool calls and model calls. Tool calls are answered by the host's services. Model
// calls are rewritten and forwarded to the model gateway. If the rewriting fails, nothing is forwarded.
import http, { type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import https from 'node:https';
import { withoutTrailing } from '#shared/simpleValues.ts';
import {
  buildErrorBody,
  type CreateServer,
  createLoopbackServer,
  isLoopbackAddress,
  type LoopbackServer,
  pathOf,
  readBody,
  sendJson,
} from '../../../common/loopbackServer.ts';
import { waitUntilHostKnowsTurns } from '../../../common/turnNews.ts';
import { type BoundedLogger, consoleSink, createBoundedLogger } from '../../boundedLog.ts';
import { MODEL_UNREACHABLE_CODE } from '../../eventProjection/errorCodes.ts';
import type { ModelGatewayRoute } from '../../runtimeConfig.ts';
import { TOOL_ROUTES } from '../../tools/toolRoutes.ts';
import { getSharedDocumentReadingService } from '../../tools/toolServices.ts';
import { getSharedDshResourceContextStore, type ResourceContextStore } from '../contextStore.ts';
import { MorvelinRedactionError } from './contentRedaction.ts';
import { mutateChatCompletionsBody, sessionsOf } from './modelCallRewriting.ts';

export { bearerMatches, isLoopbackAddress } from '../../../common/loopbackServer.ts';

export const MAX_REQUEST_BYTES = 32 * 1024 * 1024;
export const DEFAULT_ALLOWED_PATHS: readonly string[] = ['/chat/completions'];
/** Headers that concern only one connection. They aren't forwarded to the gateway or back to the engine. */
const HOP_BY_HOP_HEADERS = new Set([
  'connection',
  'keep-alive',
  'proxy-authenticate',
  'proxy-authorization',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
  'host',
]);

const UPSTREAM_UNAVAILABLE_BODY = buildErrorBody(
  MODEL_UNREACHABLE_CODE,
  'model gateway proxy failed (fail-closed)',
);
const REDACTION_FAILED_BODY = buildErrorBody(
  'MORVELIN_REDACTION_FAILED',
  'in-flight redaction failed (fail-closed)',
);

export interface UpstreamAnswer {
  readonly status: number;
  readonly headers: IncomingHttpHeaders;
  readonly stream: AsyncIterable<Uint8Array>;
}

/** Sends a request to the gateway. Resolves when the status and the headers of the response have arrived. */
export type UpstreamTransport = (
  url: string,
  request: {
    readonly method: string;
    readonly headers: Readonly<Record<string, string>>;
    readonly body: Buffer;
  },
) => Promise<UpstreamAnswer>;

export interface DshLoopbackProxyOptions {
  readonly targetBaseUrl: string;
  readonly logger?: BoundedLogger;
  readonly contextStore?: ResourceContextStore;
  /** The secret that the engine sends with tool calls. If there is no secret, the proxy has no tool routes. */
  readonly workspaceToolSecret?: string | null;
  readonly transport?: UpstreamTransport;
  readonly allowedPaths?: readonly string[];
  readonly createServerFn?: CreateServer;
  /**
   * Called when the model gateway answers 401, because the engine's credential may have become invalid. Gets the
   * request's "authorization" header: any program on this computer can send requests, so the credential in it may not
   * be the engine's.
   */
  readonly onCredentialRefused?: (authorization: string | undefined) => void;
}

export interface DshLoopbackProxy extends LoopbackServer {
  target(): string;
}

export function createDshLoopbackProxy(options: DshLoopbackProxyOptions): DshLoopbackProxy {
  const {
    logger = createBoundedLogger({ tag: 'dsh-resource-proxy', sink: consoleSink }),
    contextStore = getSharedDshResourceContextStore(),
    workspaceToolSecret = null,
    transport = createDefaultTransport(),
    allowedPaths = DEFAULT_ALLOWED_PATHS,
    createServerFn,
    onCredentialRefused,
  } = options;
  const target = withoutTrailing(options.targetBaseUrl, '/');

  async function handleRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = pathOf(request);
    try {
      await routeRequest(path, request, response);
    } catch (error) {
      const isRedaction = error instanceof MorvelinRedactionError;
      failClosed(response, isRedaction ? REDACTION_FAILED_BODY : UPSTREAM_UNAVAILABLE_BODY);
      logger.warn(
        `proxy ${request.method} ${path} failed (fail-closed 502${isRedaction ? ' redaction' : ''})`,
      );
    }
  }

  async function routeRequest(
    path: string,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    if (!isLoopbackAddress(request.socket.remoteAddress)) {
      return sendJson(response, 403, buildErrorBody('MORVELIN_PROXY_LOOPBACK_ONLY'));
    }
    const toolRoute = workspaceToolSecret === null ? undefined : TOOL_ROUTES.get(path);
    if (!toolRoute && !allowedPaths.includes(path)) {
      logger.warn(`proxy rejected non-gateway path: ${request.method} ${path}`);
      return sendJson(response, 404, buildErrorBody('MORVELIN_PROXY_PATH_NOT_ALLOWED'));
    }
    const body = await readBody(request, MAX_REQUEST_BYTES);
    if (body === null) return sendJson(response, 413, buildErrorBody('MORVELIN_PROXY_BODY_TOO_LARGE'));
    await waitUntilHostKnowsTurns(() => sessionsOf(body, contextStore));
    // The engine may have cancelled the request in the meantime. Handling it could still cost the user money.
    if (request.socket.destroyed) return;
    if (toolRoute) return toolRoute(request, response, body, workspaceToolSecret as string, logger);
    await forward(path, request, response, body);
  }

  async function forward(
    path: string,
    request: IncomingMessage,
    response: ServerResponse,
    receivedBody: Buffer,
  ): Promise<void> {
    const { method = 'GET', url = '/' } = request;
    getSharedDocumentReadingService()?.noteModelCall?.(receivedBody);
    const rewritten = mutateChatCompletionsBody(receivedBody, contextStore);
    const body = rewritten ?? receivedBody;
    const headers = { ...forwardedHeaders(request.rawHeaders), 'content-length': String(body.length) };
    const answer = await transport(`${target}${url}`, { method, headers, body });
    if (answer.status === 401) onCredentialRefused?.(request.headers.authorization);
    const bytes = await streamAnswer(answer, response);
    const injected = rewritten ? 'yes' : 'no';
    logger.info(`proxy ${method} ${path} -> ${answer.status} bytes=${bytes} injected=${injected}`);
  }

  const server = createLoopbackServer({
    listener: handleRequest,
    createServerFn,
    onStarted: () => logger.info(`loopback proxy started -> ${target}`),
    onStopped: () => logger.info('loopback proxy stopped'),
  });
  return { ...server, target: () => target };
}

export function createDshLoopbackProxyForGatewayRoute(
  route: Pick<ModelGatewayRoute, 'baseURL'>,
  extras: Pick<DshLoopbackProxyOptions, 'logger' | 'workspaceToolSecret' | 'onCredentialRefused'> = {},
): DshLoopbackProxy {
  return createDshLoopbackProxy({ targetBaseUrl: route.baseURL, ...extras });
}

/** Returns the headers to forward. Keeps upper and lower case in their names, and joins repeated headers into one. */
function forwardedHeaders(rawHeaders: readonly string[]): Record<string, string> {
  const headers = new Map<string, { readonly name: string; value: string }>();
  for (let index = 0; index < rawHeaders.length; index += 2) {
    const [name = '', value = ''] = rawHeaders.slice(index, index + 2);
    const key = name.toLowerCase();
    if (value === '' || key === 'content-length' || HOP_BY_HOP_HEADERS.has(key)) continue;
    const earlierHeader = headers.get(key);
    if (earlierHeader) earlierHeader.value += `, ${value}`;
    else headers.set(key, { name, value });
  }
  return Object.fromEntries([...headers.values()].map(({ name, value }) => [name, value]));
}

/** Sends the gateway's response to the engine, chunk by chunk. Returns the number of bytes. */
async function streamAnswer(answer: UpstreamAnswer, response: ServerResponse): Promise<number> {
  const headers = Object.entries(answer.headers).filter(
    ([name, value]) =>
      value !== undefined &&
      !HOP_BY_HOP_HEADERS.has(name.toLowerCase()) &&
      (answer.status === 204 || name.toLowerCase() !== 'content-length'),
  );
  response.writeHead(answer.status, Object.fromEntries(headers));
  response.flushHeaders();
  let bytes = 0;
  for await (const chunk of answer.stream) {
    bytes += chunk.length;
    await writeChunk(response, chunk);
  }
  response.end();
  return bytes;
}

/** Writes a chunk. If the engine reads too slowly, waits until it has caught up or closed the connection. */
async function writeChunk(response: ServerResponse, chunk: Uint8Array): Promise<void> {
  if (response.destroyed || response.write(chunk)) return;
  await new Promise<void>((resolve) => {
    const stopWaiting = () => {
      response.off('drain', stopWaiting).off('close', stopWaiting);
      resolve();
    };
    response.on('drain', stopWaiting).on('close', stopWaiting);
  });
}

/**
 * Responds with an error. If a part of the response was already sent, closes the connection without the closing chunk,
 * so that the engine sees that the response is incomplete.
 */
function failClosed(response: ServerResponse, body: string): void {
  if (!response.headersSent) {
    sendJson(response, 502, body);
    return;
  }
  response.write(body);
  response.socket?.destroySoon();
}

export function createDefaultTransport(): UpstreamTransport {
  return (url, { method, headers, body }) =>
    new Promise((resolve, reject) => {
      const { request } = url.startsWith('https://') ? https : http;
      const upstreamRequest = request(url, { method, headers }, (answer) =>
        resolve({ status: answer.statusCode ?? 502, headers: answer.headers, stream: answer }),
      );
      upstreamRequest.on('error', reject);
      upstreamRequest.end(body);
    });
}
