// The HTTP routes through which the engine's plug-ins call the host's tools. Each route passes the call to the service
// of the tool and sends back the answer.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { bearerMatches, buildErrorBody, sendJson } from '../../common/loopbackServer.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { UserNotAsked } from './authorizeToolCall.ts';
import { readToolCall, refuseCall } from './toolCall.ts';
import {
  getSharedCaseSearchService,
  getSharedCloudAgentToolService,
  getSharedDocumentReadingService,
  getSharedDocumentToolService,
  getSharedKbSearchService,
  getSharedLegalRetrievalService,
  getSharedSkillToolService,
  getSharedSpawnAgentToolService,
  getSharedWebSearchService,
  getSharedWorkspaceToolService,
  type ToolEndpointOutcome,
  type ToolService,
} from './toolServices.ts';

interface RunningCall {
  /** The request body. Parsed only when `isToolRunning` needs the session id: most calls end before that. */
  readonly body: string;
  isAbandoned(): boolean;
}

const runningCalls = new Set<RunningCall>();

/**
 * True if a tool is running for the session and its caller still waits for the answer. Calls of `case_search` aren't
 * counted.
 */
export function isToolRunning(sessionId: string): boolean {
  return runningCalls
    .values()
    .some(({ body, isAbandoned }) => !isAbandoned() && sessionIdOf(body) === sessionId);
}

const sessionIdOf = (body: string) =>
  readToolCall(body, { maxRequestIdLength: Number.POSITIVE_INFINITY })?.sessionId;

/** Answers one HTTP request. `secret` is the token that the request must contain. */
export type ToolRouteHandler = (
  request: IncomingMessage,
  response: ServerResponse,
  body: Buffer,
  secret: string,
  logger: BoundedLogger,
) => Promise<void>;

interface ToolEndpointRoute<Operation extends string> {
  readonly service: () => ToolService<Operation> | null;
  readonly operation: Operation;
  /** The beginning of the error codes for a wrong HTTP method or a wrong token. */
  readonly codePrefix: string;
  readonly unavailableCode: string;
  /** True if the service can check whether the caller has hung up. */
  readonly canSeeHangUp: boolean;
  /** Names the route in the log. */
  readonly label: string;
}

/** Answers a call that needs the user's permission if he couldn't be asked. Throws all other errors again. */
function answerIfNotAsked(error: unknown): ToolEndpointOutcome {
  if (!(error instanceof UserNotAsked)) throw error;
  return refuseCall(
    503,
    'TOO_MANY_APPROVALS',
    '等待用户许可的请求太多，这次没有询问用户，用户也没有拒绝。请在其他请求处理完后重试这次调用',
  );
}

function createRouteHandler<Operation extends string>(route: ToolEndpointRoute<Operation>): ToolRouteHandler {
  const { operation, codePrefix, canSeeHangUp, label } = route;
  return async (request, response, body, secret, logger) => {
    if (request.method !== 'POST') {
      return sendJson(response, 405, buildErrorBody(`${codePrefix}_BAD_REQUEST`));
    }
    if (!bearerMatches(request.headers.authorization, secret)) {
      return sendJson(response, 401, buildErrorBody(`${codePrefix}_UNAUTHENTICATED`));
    }
    const service = route.service();
    if (!service) return sendJson(response, 503, buildErrorBody(route.unavailableCode));
    const call = { body: body.toString(), isAbandoned: () => request.socket.destroyed };
    runningCalls.add(call);
    const outcome = await service[operation]({
      authOk: true,
      body: call.body,
      ...(canSeeHangUp && { isAbandoned: call.isAbandoned }),
    })
      .catch(answerIfNotAsked)
      .finally(() => runningCalls.delete(call));
    logger.info(`${label} -> ${outcome.status}`);
    sendJson(response, outcome.status, outcome.body);
  };
}

export const handleWorkspaceToolRequest = createRouteHandler({
  service: getSharedWorkspaceToolService,
  operation: 'handleWorkspaceRead',
  codePrefix: 'WORKSPACE_READ',
  unavailableCode: 'WORKSPACE_READ_UNAVAILABLE',
  canSeeHangUp: false,
  label: 'workspace tool endpoint',
});

export const handleCloudAgentToolRequest = createRouteHandler({
  service: getSharedCloudAgentToolService,
  operation: 'handleCloudDelegate',
  codePrefix: 'CLOUD_DELEGATE',
  unavailableCode: 'CLOUD_DELEGATE_UNAVAILABLE',
  canSeeHangUp: true,
  label: 'cloud delegate tool endpoint',
});

export const handleDocumentToolRequest = createRouteHandler({
  service: getSharedDocumentToolService,
  operation: 'handleDocumentTool',
  codePrefix: 'DOCUMENT_TOOL',
  unavailableCode: 'DOCUMENT_TOOL_UNAVAILABLE',
  canSeeHangUp: true,
  label: 'document tool endpoint',
});

/** The document-reading service handles several tools. It reads the tool's name from the body, not from the path. */
export const handleDocumentReadingToolRequest = createRouteHandler({
  service: getSharedDocumentReadingService,
  operation: 'handleDocumentReading',
  codePrefix: 'DOCUMENT_READING',
  unavailableCode: 'DOCUMENT_READING_UNAVAILABLE',
  canSeeHangUp: true,
  label: 'document reading tool endpoint',
});

export const handleLegalRetrievalToolRequest = createRouteHandler({
  service: getSharedLegalRetrievalService,
  operation: 'handleLegalRetrieval',
  codePrefix: 'LEGAL_RETRIEVAL',
  unavailableCode: 'LEGAL_RETRIEVAL_BACKEND_UNAVAILABLE',
  canSeeHangUp: true,
  label: 'legal retrieval tool endpoint',
});

export const handleWebSearchToolRequest = createRouteHandler({
  service: getSharedWebSearchService,
  operation: 'handleWebSearch',
  codePrefix: 'WEB_SEARCH',
  unavailableCode: 'WEB_SEARCH_BACKEND_UNAVAILABLE',
  canSeeHangUp: true,
  label: 'web search tool endpoint',
});

export const handleKbSearchToolRequest = createRouteHandler({
  service: getSharedKbSearchService,
  operation: 'handleKbSearch',
  codePrefix: 'KB_SEARCH',
  unavailableCode: 'KB_SEARCH_BACKEND_UNAVAILABLE',
  canSeeHangUp: true,
  label: 'kb search tool endpoint',
});

export const handleSkillLoadToolRequest = createRouteHandler({
  service: getSharedSkillToolService,
  operation: 'handleSkillLoad',
  codePrefix: 'SKILL_LOAD',
  unavailableCode: 'SKILL_LOAD_BACKEND_UNAVAILABLE',
  canSeeHangUp: true,
  label: 'skill load tool endpoint',
});

export const handleSpawnAgentToolRequest = createRouteHandler({
  service: getSharedSpawnAgentToolService,
  operation: 'handleSpawnAgent',
  codePrefix: 'SPAWN_AGENT',
  unavailableCode: 'SPAWN_AGENT_UNAVAILABLE',
  canSeeHangUp: true,
  label: 'spawn agent tool endpoint',
});

/** Unlike the other routes, this route passes on requests with a wrong token. The case search service refuses them. */
const handleCaseSearchRequest: ToolRouteHandler = async (request, response, body, secret) => {
  const service = getSharedCaseSearchService();
  if (!service) return sendJson(response, 503, buildErrorBody('CASE_SEARCH_UNAVAILABLE'));
  const authOk = bearerMatches(request.headers.authorization, secret);
  const outcome = await service.handleCaseSearch({ authOk, body: body.toString() }).catch(answerIfNotAsked);
  sendJson(response, outcome.status, outcome.body);
};

export const TOOL_ROUTES: ReadonlyMap<string, ToolRouteHandler> = new Map([
  ['/morvelin/tools/workspace.read', handleWorkspaceToolRequest],
  ['/morvelin/tools/cloud.delegate', handleCloudAgentToolRequest],
  ['/morvelin/tools/document.capability', handleDocumentToolRequest],
  ['/morvelin/tools/case.retrospective', handleDocumentReadingToolRequest],
  ['/morvelin/tools/case.prediction', handleDocumentReadingToolRequest],
  ['/morvelin/tools/evidence.organization', handleDocumentReadingToolRequest],
  ['/morvelin/tools/file.desensitization', handleDocumentReadingToolRequest],
  ['/morvelin/tools/element.indictment', handleDocumentReadingToolRequest],
  ['/morvelin/tools/contract.review', handleDocumentReadingToolRequest],
  ['/morvelin/tools/document.writing', handleDocumentReadingToolRequest],
  ['/morvelin/tools/document.reading', handleDocumentReadingToolRequest],
  ['/morvelin/tools/case.search', handleCaseSearchRequest],
  ['/morvelin/tools/legal.retrieval', handleLegalRetrievalToolRequest],
  ['/morvelin/tools/web.search', handleWebSearchToolRequest],
  ['/morvelin/tools/kb.search', handleKbSearchToolRequest],
  ['/morvelin/tools/skill.load', handleSkillLoadToolRequest],
  ['/morvelin/tools/spawn.agent', handleSpawnAgentToolRequest],
]);
