// Sends the host's commands to the running engine and opens its streams. The engine's cookie is stored only in memory.
import { randomUUID } from 'node:crypto';
import type { UserQuestionAnswer } from '#shared/protocol/agentRequests.ts';
import { isRecord, parseJson, textOrEmpty } from '#shared/simpleValues.ts';
import { type Clock, realClock, withTimeLimit } from '../common/clock.ts';
import type { BoundedLogger } from './boundedLog.ts';
import {
  openEventsStream,
  openSessionStream,
  type SidecarEventsHandlers,
  type SidecarFollowHandlers,
  type SidecarStreamHandle,
  type SidecarWsFactory,
} from './sidecarClient/sidecarStreams.ts';
import {
  buildClientRequest,
  isTransportClassFailure,
  parseSetCookieHeader,
  SESSION_PROMPT_METHOD,
  SidecarAuthError,
  type SidecarCookieInfo,
  SidecarRpcError,
  type SidecarRpcMethod,
} from './sidecarProtocol.ts';

/** How long the engine may take to answer a command. This limit doesn't apply to prompts. */
const RPC_TIMEOUT_MS = 60_000;

/**
 * The part of an HTTP response that the client uses. A missing header is `null`, and the body is
 * read separately from status and headers.
 */
export interface SidecarHttpResponse {
  readonly status: number;
  getHeader(name: string): string | null;
  text(): Promise<string>;
}

/**
 * Sends one request. An implementation has to return responses with any status, including
 * redirects and errors, since the client judges the status itself. It should reject only if there
 * is no response: `sessionPrompt` decides by the kind of failure whether to send again.
 */
export type SidecarHttp = (
  url: string,
  init: {
    readonly method: string;
    readonly headers: Readonly<Record<string, string>>;
    readonly body?: string;
  },
) => Promise<SidecarHttpResponse>;

/**
 * Doesn't follow redirects, because the response to the token exchange is a redirect with the cookie. Opens a new
 * connection for each request: the engine might close an old connection just when the next request is sent.
 */
export const defaultSidecarHttp: SidecarHttp = async (url, init) => {
  const headers = { ...init.headers, connection: 'close' };
  const response = await fetch(url, { ...init, headers, redirect: 'manual' });
  return {
    status: response.status,
    // `Headers.get` would join several set-cookie headers with commas, which can also occur inside
    // a cookie's attributes. `getSetCookie` keeps them apart; the first one is used.
    getHeader: (name) =>
      name.toLowerCase() === 'set-cookie'
        ? (response.headers.getSetCookie()[0] ?? null)
        : response.headers.get(name),
    text: () => response.text(),
  };
};

/**
 * Leaves out the cookie itself, so the summary can be kept and shown without giving away the
 * credential.
 */
export type SidecarExchangeSummary = Omit<SidecarCookieInfo, 'cookie'> & { readonly status: number };

export interface SidecarClientDeps {
  readonly http: SidecarHttp;
  readonly wsFactory: SidecarWsFactory;
  readonly baseUrl: string;
  readonly logger: Pick<BoundedLogger, 'info' | 'warn'>;
  readonly clock?: Clock;
  /** Called when the engine refuses a command because of the cookie. The engine won't accept this cookie again. */
  readonly onCookieRefused?: () => void;
}

export interface SessionCreateOptions {
  readonly sessionId?: string;
  /** For a sub-agent's session: the session that the sub-agent works for. The engine doesn't get this id. */
  readonly askingSessionId?: string;
  readonly cwd?: string;
}

/**
 * `throughSeq` is an upper limit that the client may lower. The optional values are sent whenever
 * they are defined, so a 0 is sent too.
 */
export interface SessionPageArgs {
  readonly throughSeq: number;
  readonly beforeSeq?: number;
  readonly maxMessages?: number;
}

export interface SessionPage {
  readonly records?: readonly { readonly event: { readonly seq: number } }[];
}

export interface SelectedModel {
  readonly provider: string;
  readonly model: string;
}

/**
 * `requestId` has to be new for each prompt and stay the same when that prompt is repeated,
 * because the engine recognizes a repeated prompt by it.
 */
export interface SessionPromptRequest {
  readonly requestId: string;
  readonly sessionId: string;
  readonly mode: 'queue' | 'steer';
  readonly content: readonly { readonly type: string; readonly text: string }[];
}

/**
 * The answer to a request that came over the events stream. `clientId` is the id reported when
 * that stream became ready, and `eventId` is the one of the request.
 */
interface EventAnswer<Value> {
  readonly clientId: string;
  readonly eventId: string;
  readonly value: Value;
}

/**
 * Holds the connection state for one engine address. `exchangeToken` has to succeed before a
 * stream can be opened, because both kinds of stream call `requireCookie`. Commands all go through
 * `rpc` and add the cookie if there is one. The known positions link the streams to the pages: a
 * snapshot sets the position that `sessionPage` uses as its limit.
 */
export class SidecarClient {
  private cookie: string | null = null;
  private exchangeSummary: SidecarExchangeSummary | null = null;
  private readonly http: SidecarHttp;
  private readonly wsFactory: SidecarWsFactory;
  private readonly baseUrl: string;
  private readonly logger: Pick<BoundedLogger, 'info' | 'warn'>;
  private readonly clock: Clock;
  private readonly onCookieRefused: SidecarClientDeps['onCookieRefused'];
  /** The position of the newest known event in each session. */
  private readonly lastKnownCursor = new Map<string, number>();

  constructor(deps: SidecarClientDeps) {
    this.http = deps.http;
    this.wsFactory = deps.wsFactory;
    this.baseUrl = deps.baseUrl.replace(/\/$/, '');
    this.logger = deps.logger;
    this.clock = deps.clock ?? realClock;
    this.onCookieRefused = deps.onCookieRefused;
  }

  get origin(): string {
    return this.baseUrl;
  }

  get serviceBaseUrl(): string {
    return this.baseUrl;
  }

  get authenticated(): boolean {
    return this.cookie !== null;
  }

  get lastExchange(): SidecarExchangeSummary | null {
    return this.exchangeSummary;
  }

  /**
   * Exchanges the launch token for the cookie. The fields change only after all checks have
   * passed, so a failed exchange leaves an earlier cookie and summary in place.
   */
  async exchangeToken(token: string): Promise<SidecarExchangeSummary> {
    const response = await this.http(`${this.baseUrl}/?token=${encodeURIComponent(token)}`, {
      method: 'GET',
      headers: {},
    });
    if (response.status !== 303)
      throw new SidecarAuthError(`token exchange expected 303, got ${response.status}`);
    const header = response.getHeader('set-cookie');
    if (!header) throw new SidecarAuthError('token exchange returned no set-cookie');
    const parsed = parseSetCookieHeader(header);
    if (!parsed) throw new SidecarAuthError('token exchange returned unparsable set-cookie');
    // Separates the secret from its attributes: from here on only the attributes go into the
    // summary, and the log gets the cookie's name without its value.
    const { cookie, ...attributes } = parsed;
    this.cookie = cookie;
    this.exchangeSummary = { status: response.status, ...attributes };
    this.logger.info(
      `token exchanged: cookie=${parsed.cookieName} maxAgeSeconds=${parsed.maxAgeSeconds ?? 'unknown'} ` +
        `httpOnly=${parsed.httpOnly} sameSite=${parsed.sameSite}`,
    );
    return this.exchangeSummary;
  }

  /**
   * Only status 200 counts as healthy; a redirect or a 401 gives `ok: false`. If the connection
   * fails, the promise rejects instead, so callers have to handle both.
   */
  async healthCheck(): Promise<{ ok: boolean; status: number }> {
    const { status } = await this.http(`${this.baseUrl}/`, { method: 'GET', headers: this.authHeaders() });
    return { ok: status === 200, status };
  }

  /**
   * Forgets the cookie, but not the last exchange summary or the known positions. Later commands
   * are sent without a cookie, and streams can't be opened until the next exchange.
   */
  discardCredentials(): void {
    this.cookie = null;
  }

  requireCookie(): string {
    if (this.cookie === null) throw new SidecarAuthError('sidecar client has no cookie (not authenticated)');
    return this.cookie;
  }

  authHeaders(): Record<string, string> {
    return { origin: this.baseUrl, ...(this.cookie === null ? {} : { cookie: this.cookie }) };
  }

  sessionCreate(options: SessionCreateOptions = {}) {
    const { sessionId, cwd } = options;
    // Empty strings are left out just like undefined values. `askingSessionId` isn't copied, so it
    // stays on the host.
    const request = { ...(sessionId ? { sessionId } : {}), ...(cwd ? { cwd } : {}) };
    return this.rpc<{ sessionId: string; agentPreset?: string }>('session/create', { request });
  }

  sessionCancel(sessionId: string) {
    return this.rpc<{ accepted: boolean }>('session/cancel', { request: { sessionId } });
  }

  /**
   * Reads events up to `throughSeq`, but not beyond the position known from the last snapshot or page: the engine
   * refuses positions that it hasn't reached.
   */
  async sessionPage(sessionId: string, args: SessionPageArgs): Promise<SessionPage> {
    const knownCursor = this.lastKnownCursor.get(sessionId);
    // If no position is known, the requested one is used unchanged. With a known position of 40, a
    // request for 50 becomes 40 and a request for 30 stays 30.
    const throughSeq = Math.min(args.throughSeq, knownCursor ?? args.throughSeq);
    if (throughSeq !== args.throughSeq)
      this.logger.warn(
        `session/page throughSeq clamped to known cursor ${knownCursor} (requested ${args.throughSeq})`,
      );
    const page = await this.rpc<SessionPage>('session/page', {
      request: {
        address: { kind: 'session', sessionId },
        throughSeq,
        ...(args.beforeSeq === undefined ? {} : { beforeSeq: args.beforeSeq }),
        ...(args.maxMessages === undefined ? {} : { maxMessages: args.maxMessages }),
      },
    });
    // The position is read again because a snapshot may have changed it during the request.
    // Negative infinity stands for an unknown position, so any event number in the page is higher.
    const cursor = this.lastKnownCursor.get(sessionId) ?? Number.NEGATIVE_INFINITY;
    const newestSeq = (page?.records ?? []).reduce((max, record) => Math.max(max, record.event.seq), cursor);
    // A page can only raise the position. Pages of older events therefore don't lower the limit
    // for the next call.
    if (newestSeq > cursor) this.lastKnownCursor.set(sessionId, newestSeq);
    return page;
  }

  sessionSelectModel(request: { readonly sessionId: string } & SelectedModel) {
    return this.rpc<{ selected: SelectedModel }>('session/selectModel', { request });
  }

  /**
   * Sends a prompt, and sends it once more if the connection fails. The engine starts only one turn for each
   * `requestId`.
   */
  async sessionPrompt(prompt: SessionPromptRequest): Promise<{ accepted: boolean }> {
    const { requestId, sessionId, mode } = prompt;
    const content = prompt.content.map(({ type, text }) => ({ type, text }));
    // Built once and used for both attempts, so both have the same `requestId`. `sendRpc` still
    // creates a new `rpcId` for each.
    const args = { request: { requestId, sessionId, mode, content } };
    try {
      return await this.rpc(SESSION_PROMPT_METHOD, args);
    } catch (error) {
      // An error that the engine itself reported, such as status 500, goes straight to the caller.
      // Only a failure of the connection leads to the second attempt, since it leaves open whether
      // the prompt arrived.
      if (!isTransportClassFailure(error)) throw error;
    }
    this.logger.warn('session/prompt transport failure; retrying once with the same requestId');
    try {
      return await this.rpc(SESSION_PROMPT_METHOD, args);
    } catch (error) {
      if (!isTransportClassFailure(error)) throw error;
      // Gives callers one fixed code for two lost attempts, whatever the underlying network error
      // was. The prompt may still have reached the engine.
      throw new SidecarRpcError('transport-unreachable', 'session/prompt transport failed after one retry');
    }
  }

  commandsExecute(agentId: string, line: string) {
    return this.rpc<{ result: { kind: string; text?: string } }>('commands/execute', {
      agentId,
      line,
      submittedAttachments: [],
    });
  }

  postEventResult(answer: EventAnswer<'allowed-once' | 'rejected'>): Promise<void> {
    return this.answerEvent(answer);
  }

  postUserQuestionAnswer(
    answer: EventAnswer<{ readonly answers: readonly UserQuestionAnswer[] }>,
  ): Promise<void> {
    return this.answerEvent(answer);
  }

  private async answerEvent({ clientId, eventId, value }: EventAnswer<unknown>): Promise<void> {
    await this.rpc('$events/result', { clientId, eventId, outcome: { kind: 'result', value } });
  }

  async followSession(sessionId: string, handlers: SidecarFollowHandlers): Promise<SidecarStreamHandle> {
    return openSessionStream(this.streamConnection(), sessionId, {
      ...handlers,
      // Has to come after the spread, or the caller's own `onSnapshot` would replace it. The
      // position is stored before the caller's handler runs, so a page requested inside that
      // handler already uses the new limit. Unlike a page, a snapshot can also lower the position.
      onSnapshot: (snapshot) => {
        if (typeof snapshot.cursor === 'number') this.lastKnownCursor.set(sessionId, snapshot.cursor);
        handlers.onSnapshot?.(snapshot);
      },
    });
  }

  async openEventsStream(handlers: SidecarEventsHandlers): Promise<SidecarStreamHandle> {
    return openEventsStream(this.streamConnection(), handlers);
  }

  /**
   * Takes the cookie at the moment of opening. `requireCookie` may throw here, which the async
   * callers turn into a rejected promise.
   */
  private streamConnection() {
    return {
      cookie: this.requireCookie(),
      baseUrl: this.baseUrl,
      wsFactory: this.wsFactory,
      logger: this.logger,
    };
  }

  /**
   * Sends a command and limits the waiting time, except for prompts. The limit ends only the
   * waiting: the request isn't cancelled, so the engine may still carry out a command that was
   * reported as unanswered. `Value` is the caller's claim about the answer and isn't checked at
   * run time.
   */
  async rpc<Value>(method: SidecarRpcMethod, args: unknown): Promise<Value> {
    const answer = this.sendRpc(method, args) as Promise<Value>;
    if (method === SESSION_PROMPT_METHOD) return answer;
    const createTimeoutError = () =>
      new SidecarRpcError('transport-unreachable', `rpc ${method} was not answered in time`);
    return withTimeLimit(answer, RPC_TIMEOUT_MS, createTimeoutError, this.clock);
  }

  private async sendRpc(method: SidecarRpcMethod, args: unknown): Promise<unknown> {
    const rpcId = randomUUID();
    const response = await this.http(`${this.baseUrl}/api/${method}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...this.authHeaders() },
      body: JSON.stringify(buildClientRequest(rpcId, method, args)),
    });
    // The body is read before the status is judged, so a connection that breaks while the body is
    // arriving counts as a network failure even if the status was an error.
    const body = await response.text();
    if (response.status === 401) {
      // Runs before the error is thrown, so the owner knows about the refused cookie by the time
      // the caller sees the failure.
      this.onCookieRefused?.();
      throw new SidecarAuthError(`rpc ${method} unauthorized (401)`);
    }
    if (response.status !== 200)
      throw new SidecarRpcError('http-error', `rpc ${method} http ${response.status}`);
    return readRpcAnswer(method, rpcId, body);
  }
}

/**
 * Returns the value of a successful answer and throws for everything else. The answer has to be a
 * JSON object of the right type, with the `rpcId` of this request and an object as its result.
 */
function readRpcAnswer(method: string, rpcId: string, body: string): unknown {
  const envelope = parseJson(body);
  if (envelope === undefined) throw new SidecarRpcError('bad-envelope', `rpc ${method} response not JSON`);
  const result = isRecord(envelope) ? envelope.result : undefined;
  if (
    !isRecord(envelope) ||
    envelope.type !== 'server-response' ||
    envelope.rpcId !== rpcId ||
    !isRecord(result)
  )
    throw new SidecarRpcError('bad-envelope', `rpc ${method} envelope mismatch`);
  // Only a literal `true` means success; a missing `ok` is treated as a failure. The value may be
  // undefined, since some commands have nothing to return.
  if (result.ok === true) return result.value;
  const error = isRecord(result.error) ? result.error : {};
  throw new SidecarRpcError(
    typeof error.code === 'string' ? error.code : 'bad-envelope',
    `rpc ${method} failed: ${textOrEmpty(error.message)}`,
  );
}
