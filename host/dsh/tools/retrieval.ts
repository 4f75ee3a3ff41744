// The common code of the tools that get text from the backend: statutes, web pages, knowledge bases and skill cards.
// The text is stored for the model, and the engine gets a marker. A turn may call each tool four times. The fifth call
// is refused, but then four more are allowed.
import type { InjectionFrameKind } from '#shared/markerFamilies.ts';
import { isRecord, ownValue, parseJson, textOrEmpty, withoutTrailing } from '#shared/simpleValues.ts';
import { type BackendHttp, type BackendText, callBackend, tokenHeader } from '../../common/backendClient.ts';
import { type Clock, realClock } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { authorizeToolCall, type ToolAuthority, type ToolAuthorization } from './authorizeToolCall.ts';
import { frameInjection } from './injectionFrame.ts';
import type { MarkerTokenEntry, MarkerTokenStore } from './markerTokenStore.ts';
import {
  type RetrievalCitation,
  type RetrievalCitationsNotice,
  replaceCitationNumbers,
} from './retrievedCitations.ts';
import { runtimeForSession, SERVED_RUNTIME } from './runtimeSessionRegistry.ts';
import {
  answerCall,
  type BuildAnswer,
  markerAnswer,
  readToolCall,
  runOrJoinCall,
  storedAnswer,
  type ToolCall,
} from './toolCall.ts';
import type { ToolEndpointOutcome, ToolEndpointRequest } from './toolServices.ts';
import { createPerTurnCounts } from './turnCounts.ts';

const MAX_CALLS_PER_TURN = 4;
const MAX_EXTRA_CALLS = 4;
const MAX_REQUEST_ID_LENGTH = 128;
const MAX_QUERY_LENGTH = 500;
const MAX_REPLY_LENGTH = 524_288;

interface ErrorAnswer {
  readonly status: number;
  /** The error code, if it differs from the key in `ERRORS`. */
  readonly code?: string;
  readonly extensionGranted?: true;
}

/** The errors of a call. The engine gets each code with the tool's prefix, such as `WEB_SEARCH_TIMEOUT`. */
const ERRORS = {
  UNAUTHENTICATED: { status: 401 },
  BAD_REQUEST: { status: 400 },
  BAD_QUERY: { status: 400 },
  BAD_KB_ID: { status: 400 },
  BAD_SKILL_ID: { status: 400 },
  TURN_LIMIT: { status: 429 },
  TURN_LIMIT_EXTENDED: { status: 429, code: 'TURN_LIMIT', extensionGranted: true },
  DENIED: { status: 403 },
  REJECTED: { status: 403 },
  LEGAL_FIRST: { status: 428 },
  NOT_MOUNTED: { status: 403 },
  NOT_ACCESSIBLE: { status: 403 },
  RUNTIME_NOT_ALLOWED: { status: 403 },
  NOT_FOUND: { status: 404 },
  KB_UNAVAILABLE: { status: 404 },
  RATE_LIMITED: { status: 429 },
  DISABLED: { status: 503 },
  BACKEND_UNAVAILABLE: { status: 503 },
  BAD_REPLY: { status: 502, code: 'BACKEND_UNAVAILABLE' },
  TOOL_FAILED: { status: 502 },
  TIMEOUT: { status: 504 },
  CANCELLED: { status: 499 },
  INTERNAL: { status: 500 },
} as const satisfies Record<string, ErrorAnswer>;

export type RetrievalError = keyof typeof ERRORS;

export interface RetrievalDeps<Entry extends MarkerTokenEntry> extends ToolAuthority {
  /** Empty if no backend is configured. */
  readonly backendBaseUrl: string;
  /** Null while nobody is signed in. */
  voktTokenProvider(): string | null;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
  readonly http?: BackendHttp;
  readonly clock?: Clock;
  readonly tokenStore?: MarkerTokenStore<Entry>;
  randomToken?(): string;
}

export interface SearchDeps<Entry extends MarkerTokenEntry> extends RetrievalDeps<Entry> {
  /**
   * Called with the citations that were found. Returns the number that each citation has on the page. If this returns
   * undefined, the text for the model keeps the backend's numbers.
   */
  onCitations?(notice: RetrievalCitationsNotice): readonly (number | null)[] | undefined;
}

export type RetrievalEntry<Details> = MarkerTokenEntry & Details & { readonly grantedVia: string };

/** The tool's own fields in the request to the backend. */
export type RequestFields = Readonly<Record<string, string>>;

/** What each tool defines for itself. `createRetrieval` does the rest. */
export interface RetrievalTool<Details> {
  readonly toolId: string;
  /** The tool's name in frames and in the backend's URL. Log lines have a space instead of the hyphen. */
  readonly kind: InjectionFrameKind;
  readonly codePrefix: string;
  readonly tokens: {
    createToken(): string;
    formatMarker(token: string): string;
    getSharedStore(): MarkerTokenStore<RetrievalEntry<Details>>;
  };
  readonly timeoutMs: number;
  readonly approvalReason: string;
  /** Shown to the model in the frame, before the text. */
  readonly notice: string;
  readRequestFields(input: ToolCall['input']): RequestFields | RetrievalError;
  /** Returns an error if the call isn't allowed. Called before the user is asked for permission. */
  findObjection?(sessionId: string, fields: RequestFields): RetrievalError | null;
  /** For each error code of the backend, the error that the engine gets. */
  readonly backendErrors: Readonly<Record<string, RetrievalError>>;
  /** True if the backend may report an error with status 200. */
  readonly answersErrorsWith200?: true;
  /** Returns null if the backend's answer doesn't fit the request. */
  readAnswer(answer: Readonly<Record<string, unknown>>, fields: RequestFields): Retrieved<Details> | null;
  readonly answerOf?: BuildAnswer<RetrievalEntry<Details>>;
}

export interface Retrieved<Details> {
  /** The attributes of the frame's opening tag. */
  readonly attributes: string;
  readonly text: string;
  readonly details: Details;
  /** Describes the result in the log. If missing, the log shows `attributes`. */
  readonly logText?: string;
  readonly citations?: readonly RetrievalCitation[];
}

export function createRetrieval<Details>(
  tool: RetrievalTool<Details>,
  deps: SearchDeps<RetrievalEntry<Details>>,
) {
  const { toolId, kind, tokens } = tool;
  const { logger, http, tokenStore: store = tokens.getSharedStore(), clock = realClock } = deps;
  const { answerOf = markerAnswer } = tool;
  const logName = kind.replace('-', ' ');
  const callCounts = createPerTurnCounts(clock.now);
  const extensionCounts = createPerTurnCounts(clock.now);

  async function handle({ authOk, body, isAbandoned }: ToolEndpointRequest): Promise<ToolEndpointOutcome> {
    if (!authOk) return refuse('UNAUTHENTICATED');
    if (deps.backendBaseUrl === '') return refuse('BACKEND_UNAVAILABLE');
    const call = readToolCall(body, { toolId, maxRequestIdLength: MAX_REQUEST_ID_LENGTH });
    if (call === null) return refuse('BAD_REQUEST');
    const fields = tool.readRequestFields(call.input);
    if (typeof fields === 'string') return refuse(fields);
    if (isAbandoned?.()) return refuse('CANCELLED');
    return (
      storedAnswer(store, call, answerOf) ??
      runOrJoinCall(call, isAbandoned, (isAbandonedByAll) => run(call, fields, isAbandonedByAll))
    );
  }

  async function run(
    call: ToolCall,
    fields: RequestFields,
    isAbandonedByAll: () => boolean,
  ): Promise<ToolEndpointOutcome> {
    const { sessionId, requestId } = call;
    const objection = findObjection(sessionId, fields);
    if (objection) return refuse(objection);
    const voktToken = deps.voktTokenProvider();
    if (!voktToken) return refuse('BACKEND_UNAVAILABLE');
    const authorization = await authorizeToolCall(
      deps,
      { ...call, arguments: fields, capabilityVersion: `morvelin-${kind}/v1` },
      { reason: tool.approvalReason },
    );
    if (!authorization.ok) return refuse(errorForRefusal(authorization));
    callCounts.add(sessionId);
    const reply = await requestBackend(voktToken, call, fields);
    if (isAbandonedByAll()) return refuse('CANCELLED');
    const answer = readReply(reply);
    if (typeof answer === 'string') return refuse(answer);
    const retrieved = tool.readAnswer(answer, fields);
    if (retrieved === null) return refuse('BAD_REPLY');
    const marker = createMarker();
    if (marker === null) return refuse('INTERNAL');

    const { attributes, text, details, logText = attributes, citations = [] } = retrieved;
    const citationsNotice = { sessionId, callId: requestId, citations };
    const numbers = citations.length > 0 ? deps.onCitations?.(citationsNotice) : undefined;
    const body = numbers ? replaceCitationNumbers(text, answer.citations, numbers) : text;
    const injection = frameInjection(kind, tool.notice, { attributes, body });
    const grantedVia = describeGrant(authorization);
    const registeredAt = clock.now();
    const entry = { ...details, sessionId, requestId, marker, injection, grantedVia, registeredAt };
    // If the store is full, the text isn't stored, and the model reads that it isn't available. Don't refuse the call:
    // its citations have already been reported.
    store.register(entry);
    logger?.info(`${logName} ok: ${logText} via=${grantedVia} runtime=${SERVED_RUNTIME}`);
    return answerCall(answerOf(entry));
  }

  function findObjection(sessionId: string, fields: RequestFields): RetrievalError | null {
    const used = callCounts.of(sessionId);
    const isExtended = extensionCounts.of(sessionId) > 0;
    if (used >= MAX_CALLS_PER_TURN && !isExtended) {
      extensionCounts.add(sessionId);
      return 'TURN_LIMIT_EXTENDED';
    }
    if (used >= MAX_CALLS_PER_TURN + MAX_EXTRA_CALLS) {
      logger?.warn(`${logName} turn limit reached (session=${sessionId} used=${used})`);
      return 'TURN_LIMIT';
    }
    if (runtimeForSession(sessionId) !== SERVED_RUNTIME) {
      logger?.warn(`${logName} rejected: session not registered as ${SERVED_RUNTIME} (${sessionId})`);
      return 'DENIED';
    }
    return tool.findObjection?.(sessionId, fields) ?? null;
  }

  function errorForRefusal(refusal: Exclude<ToolAuthorization, { ok: true }>): RetrievalError {
    if (refusal.refusal === 'rejected') return 'REJECTED';
    logger?.warn(`${logName} denied by broker (${refusal.reason})`);
    return 'DENIED';
  }

  function requestBackend(
    voktToken: string,
    { sessionId, requestId }: Pick<ToolCall, 'sessionId' | 'requestId'>,
    fields: RequestFields,
  ): Promise<BackendText> {
    return callBackend({
      url: `${withoutTrailing(deps.backendBaseUrl, '/')}/morvelin/api/bank/agents/dsh-tools/${kind}`,
      headers: tokenHeader.bare(voktToken),
      json: { request_id: requestId, session_id: sessionId, runtime: SERVED_RUNTIME, ...fields },
      timeoutMs: tool.timeoutMs,
      http,
      clock,
    });
  }

  function readReply({
    status,
    text,
    failure,
  }: BackendText): Readonly<Record<string, unknown>> | RetrievalError {
    if (status === 0)
      return failure === 'timeout' || failure === 'cancelled' ? 'TIMEOUT' : 'BACKEND_UNAVAILABLE';
    const answer = parseJson(text === null || text.length > MAX_REPLY_LENGTH ? '' : text);
    if (!isRecord(answer)) return 'BAD_REPLY';
    const error = isRecord(answer.error) ? answer.error : null;
    const isRefused = status !== 200 || (tool.answersErrorsWith200 && error !== null);
    return isRefused ? (ownValue(tool.backendErrors, error?.code) ?? 'BAD_REPLY') : answer;
  }

  function createMarker(): string | null {
    try {
      return tokens.formatMarker((deps.randomToken ?? tokens.createToken)());
    } catch {
      return null;
    }
  }

  function refuse(error: RetrievalError): ToolEndpointOutcome {
    const { status, code = error, ...more } = ERRORS[error] as ErrorAnswer;
    const body = { error: { code: `${tool.codePrefix}_${code}`, ...more } };
    return { status, body: JSON.stringify(body) };
  }

  return {
    handle,
    requestBackend,
    turnCallCount: callCounts.of,
    clearTurnTerminal(sessionId: string, endedAt?: number): void {
      callCounts.clear(sessionId, endedAt);
      extensionCounts.clear(sessionId, endedAt);
      store.clearTurnTerminal(sessionId, endedAt);
    },
  };
}

function describeGrant({ via }: Extract<ToolAuthorization, { ok: true }>): string {
  return via === 'approval' || via === 'workspace-grant' || via === 'mode-full-access'
    ? via
    : 'session-grant';
}

/** Returns the trimmed query. Null if the query is missing or too long. */
export function toValidQuery(value: unknown): string | null {
  const query = textOrEmpty(value).trim();
  return query !== '' && query.length <= MAX_QUERY_LENGTH ? query : null;
}

/** Returns the trimmed id of a knowledge base or a skill. Null if the id isn't valid. */
export function toValidCloudId(value: unknown): string | null {
  const id = textOrEmpty(value).trim();
  return /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/.test(id) ? id : null;
}
