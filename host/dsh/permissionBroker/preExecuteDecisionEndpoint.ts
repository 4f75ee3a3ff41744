// The local server that the engine's guard plug-in asks before a tool call. Only responses with status 200 contain a
// decision. After any other response, the plug-in denies the call.
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import { parseJson } from '#shared/simpleValues.ts';
import {
  bearerMatches,
  buildErrorBody,
  type CreateServer,
  createLoopbackServer,
  isLoopbackAddress,
  type LoopbackServer,
  pathOf,
  readBody,
  sendJson,
} from '../../common/loopbackServer.ts';
import { waitUntilHostKnowsTurns } from '../../common/turnNews.ts';
import { type BoundedLogger, consoleSink, createBoundedLogger } from '../boundedLog.ts';
import {
  brokerDecisionToPreExecuteWireResponse,
  isPreExecuteWireRequestValid,
  PRE_EXECUTE_DECISION_ENDPOINT_PATH,
  PRE_EXECUTE_DECISION_MAX_BODY_BYTES,
  preExecuteWireRequestToClientToolRequest,
} from './preExecuteContract.ts';
import {
  getSharedPreExecuteDecisionSource,
  type PreExecuteDecisionSource,
} from './preExecuteDecisionSource.ts';

/**
 * The defaults differ in kind: without a logger a console logger is created, and without a source
 * the shared slot is asked.
 */
export interface PreExecuteDecisionDeps {
  /** The plug-in must send this secret as its bearer token. */
  readonly secret: string;
  readonly logger?: BoundedLogger;
  /** Decides about the calls. If undefined, the registered source decides. If null, every request fails. */
  readonly source?: PreExecuteDecisionSource | null;
}

export type PreExecuteDecisionEndpoint = LoopbackServer;

export function createPreExecuteDecisionEndpoint(
  deps: PreExecuteDecisionDeps & { readonly createServerFn?: CreateServer },
): PreExecuteDecisionEndpoint {
  // The default logger is created once here and handed to the handler as well, so the start and
  // stop messages and the decisions go through the same logger.
  const { logger = createDefaultLogger(), createServerFn } = deps;
  return createLoopbackServer({
    listener: createPreExecuteDecisionHandler({ ...deps, logger }),
    createServerFn,
    onStarted: () => logger.info('pre-execute decision endpoint started'),
    onStopped: () => logger.info('pre-execute decision endpoint stopped'),
  });
}

/**
 * The order of the checks matters. Address, path, method and token are checked before the body is
 * read, so a caller without the secret can't make the host collect a body. The source is asked
 * last, with a request that has passed the validation.
 */
export function createPreExecuteDecisionHandler(deps: PreExecuteDecisionDeps): RequestListener {
  const { secret, logger = createDefaultLogger() } = deps;

  async function handleRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Adds the common prefix: refuse(404, 'NOT_FOUND') sends the code PRE_EXECUTE_NOT_FOUND.
    const refuse = (status: number, code: string) =>
      sendJson(response, status, buildErrorBody(`PRE_EXECUTE_${code}`));

    if (!isLoopbackAddress(request.socket.remoteAddress)) return refuse(403, 'UNAVAILABLE');
    if (pathOf(request) !== PRE_EXECUTE_DECISION_ENDPOINT_PATH) return refuse(404, 'NOT_FOUND');
    if (request.method !== 'POST') return refuse(405, 'METHOD_NOT_ALLOWED');
    if (!bearerMatches(request.headers.authorization, secret)) return refuse(401, 'UNAUTHENTICATED');
    const body = await readBody(request, PRE_EXECUTE_DECISION_MAX_BODY_BYTES);
    if (body === null) return refuse(413, 'BODY_TOO_LARGE');
    const wireRequest = parseJson(body.toString());
    if (!isPreExecuteWireRequestValid(wireRequest)) return refuse(400, 'BAD_REQUEST');

    // Looked up for each request, so a source that is registered after the endpoint has started is
    // found too. The comparison with undefined can't become `??`, because null must lead to 503
    // and not to the shared source.
    const source = deps.source === undefined ? getSharedPreExecuteDecisionSource() : deps.source;
    if (!source) return refuse(503, 'UNAVAILABLE');
    // This wait must come before `decide`, which returns its decision synchronously and so can't
    // wait for news about the turn itself.
    await waitUntilHostKnowsTurns(() => [wireRequest.agentId ?? '']);
    const decision = source.decide(preExecuteWireRequestToClientToolRequest(wireRequest, 'pre_execute'));
    logger.info(`pre-execute decision -> ${decision.kind}`);
    // The answers "ask" and "deny" are decisions too and also get status 200.
    sendJson(response, 200, JSON.stringify(brokerDecisionToPreExecuteWireResponse(decision)));
  }

  return (request, response) => {
    // The server ignores the promise of an async listener, so a rejection would stay unhandled and
    // the plug-in would get no response. Here an exception from reading, waiting or deciding
    // becomes a 503, which the plug-in treats as a denial.
    handleRequest(request, response).catch(() =>
      sendJson(response, 503, buildErrorBody('PRE_EXECUTE_UNAVAILABLE')),
    );
  };
}

function createDefaultLogger(): BoundedLogger {
  return createBoundedLogger({ tag: 'dsh-preexec-guard', sink: consoleSink });
}
