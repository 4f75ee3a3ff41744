// Holds the requests that wait for the user: he must allow a tool call or answer a question. The requests come from the
// engine or from the host's own tools. Each is answered once.
import { createHash, randomUUID } from 'node:crypto';
import { isFilled } from '#shared/simpleValues.ts';
import { type Clock, realClock, type TimerHandle } from '../../common/clock.ts';
import { dropOldest } from '../../common/dropOldest.ts';
import type { BoundedLogger } from '../boundedLog.ts';

export interface DeskClock {
  /** Milliseconds since the epoch. */
  now(): number;
  setTimer(delayMs: number, handler: () => void): TimerHandle;
  clearTimer(handle: TimerHandle): void;
}

export const deskClockOf = (clock: Clock): DeskClock => ({
  now: clock.now,
  setTimer: (delayMs, handler) => clock.setTimeout(handler, delayMs),
  clearTimer: clock.clearTimeout,
});

export const realDeskClock = deskClockOf(realClock);

export interface DeskRequest<Answer> {
  readonly id: string;
  /** The session in which the request is shown. */
  readonly sessionId: string;
  /** The session that has asked. A sub-agent's requests are shown in the session that it works for. */
  readonly askedBy: string;
  readonly askedAt: number;
  readonly expiresAt?: number;
  /** The engine's event that waits for the answer. Null if a tool of the host has asked. */
  readonly eventId: string | null;
  /** Passes the answer to the host's tool, or null if nobody has answered. Called again if the user answers later. */
  reportToTool?(answer: Answer | null): void;
}

export interface EngineAnswer<Answer> {
  /** The id that the engine uses for the host. Each connection has a new id. */
  readonly clientId: string;
  readonly eventId: string;
  readonly value: Answer;
}

export type DisconnectReason = 'stream-down' | 'generation-reset';

export interface AnswerOutcome {
  readonly status: 'answered' | 'duplicate' | 'settled' | 'not-found' | 'send-failed';
  /** Why the answer could not be sent. */
  readonly errorCode?: 'result-send-failed';
}

export interface DecisionDeskDeps<Request, Answer> {
  /** What the requests are called in the log. */
  readonly name: 'approval' | 'question';
  readonly buildRequestId: (clientId: string, eventId: string) => string;
  readonly send: (answer: EngineAnswer<Answer>) => Promise<unknown>;
  readonly onExpired?: (request: Request) => void;
  readonly clock: DeskClock;
  /** How many settled requests are remembered. */
  readonly retention?: number;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
}

interface PendingRequest<Request> {
  readonly request: Request;
  timer: TimerHandle | null;
  /** The answer that is on its way to the engine. */
  sending: { readonly answer: string; readonly outcome: Promise<AnswerOutcome> } | null;
  /** Sends the answer that the user gave while the connection was lost. */
  sendLateAnswer?: () => void;
}

interface Settlement<Request> {
  /** The user's answer as JSON, or null if the request ended without an answer. */
  readonly answer: string | null;
  /** Set if only a lost connection has ended the request. The request continues if the engine repeats it. */
  readonly resumable: PendingRequest<Request> | null;
  /** Set if nobody has answered. The user may still answer while a page shows the request. */
  readonly unanswered?: Request;
}

const DEFAULT_MAX_SETTLED = 256;
const SEND_FAILED: AnswerOutcome = { status: 'send-failed', errorCode: 'result-send-failed' };

export function buildEngineRequestId(prefix: string, clientId: string, eventId: string): string {
  return prefix + createHash('sha256').update(`${clientId}\n${eventId}`).digest('hex').slice(0, 32);
}

export class DecisionDesk<Request extends DeskRequest<Answer>, Answer> {
  readonly #deps: DecisionDeskDeps<Request, Answer>;
  readonly #pending = new Map<string, PendingRequest<Request>>();
  readonly #settled = new Map<string, Settlement<Request>>();
  /** The host's id in answers to the engine. Null while no engine is known. */
  #clientId: string | null = null;
  #isConnected = false;
  /** Changes when the engine restarts, because the new engine may use the same event ids again. */
  #runId = randomUUID();
  /** The ids of the engine's requests, by a hash of their content. */
  readonly #idByContent = new Map<string, string>();

  constructor(deps: DecisionDeskDeps<Request, Answer>) {
    this.#deps = deps;
  }

  /**
   * Call this when the engine is connected. If `clientId` has changed although the connection wasn't lost, a new engine
   * is running. The old engine's requests are then cancelled.
   */
  noteReady(clientId: unknown): void {
    if (!isFilled(clientId)) return;
    if (this.#isConnected && this.#clientId !== clientId) this.failClosed('generation-reset');
    this.#clientId = clientId;
    this.#isConnected = true;
  }

  /**
   * Returns the id for a request of the engine. If the engine repeats the same request, the id stays the same. If the
   * event now asks for something else, the earlier request is cancelled: an answer to it would allow the wrong thing.
   * Returns null if the event id or the session id is missing, or if no engine is known.
   */
  assignId(eventId: string, sessionId: string, ...asked: readonly unknown[]): string | null {
    const { name, buildRequestId, logger } = this.#deps;
    if (this.#clientId === null) {
      logger?.warn(`${name} waterfall dropped: no active client generation`);
      return null;
    }
    if (!isFilled(eventId) || !isFilled(sessionId)) return null;
    for (const [contentId, id] of this.#idByContent)
      if (!this.isKnown(id)) this.#idByContent.delete(contentId);
    const contentId = buildRequestId(this.#runId, JSON.stringify([eventId, sessionId, ...asked]));
    const usualId = buildRequestId(this.#clientId, eventId);
    // Another request may already have the usual id.
    const id = this.#idByContent.get(contentId) ?? (this.isKnown(usualId) ? contentId : usualId);
    this.#idByContent.set(contentId, id);
    const earlierRequest = this.#findByEvent(eventId);
    if (earlierRequest && earlierRequest.request.id !== id) this.#withdraw(earlierRequest);
    return id;
  }

  #findByEvent(eventId: string): PendingRequest<Request> | undefined {
    return this.#pending.values().find(({ request }) => request.eventId === eventId);
  }

  get pending(): Request[] {
    return [...this.#pending.values()].map(({ request }) => request);
  }

  find(id: string): Request | undefined {
    return this.#pending.get(id)?.request;
  }

  /** Like `find`, but also finds requests that ended only because the connection was lost. */
  findUnanswered(id: string): Request | undefined {
    return this.find(id) ?? this.#settled.get(id)?.resumable?.request;
  }

  isSettled(id: string): boolean {
    return this.#settled.has(id);
  }

  isKnown(id: string): boolean {
    return this.#pending.has(id) || this.#settled.has(id);
  }

  /**
   * Adds a request and returns it. If it repeats one that ended only because the connection was lost, that one
   * continues and is returned instead, because pages already show it. An answer that the user gave in the meantime is
   * sent now.
   */
  addOrResume(request: Request): Request {
    const { id } = request;
    const pending = this.#settled.get(id)?.resumable ?? { request, timer: null, sending: null };
    this.#settled.delete(id);
    this.#pending.set(id, pending);
    if (pending.sending === null) this.#startTimer(pending);
    pending.sendLateAnswer?.();
    pending.sendLateAnswer = undefined;
    return pending.request;
  }

  /** True if the request has ended and can't continue. If the engine repeats the request, don't show it again. */
  isSettledForGood(id: string): boolean {
    return this.#settled.get(id)?.resumable === null;
  }

  /** Answers the engine in the user's place. Errors are ignored. */
  replyToEngine(eventId: string, value: Answer): void {
    if (this.#clientId !== null)
      this.#deps.send({ clientId: this.#clientId, eventId, value }).catch(() => {});
  }

  /** Handles the user's answer. `onAnswered` is called once the answer is accepted, before a tool gets it. */
  async answer(id: string, value: Answer, onAnswered?: (request: Request) => void): Promise<AnswerOutcome> {
    const answer = JSON.stringify(value);
    const pending = this.#pending.get(id);
    if (pending === undefined) {
      const settlement = this.#settled.get(id);
      if (settlement === undefined) return { status: 'not-found' };
      if (settlement.resumable)
        settlement.resumable.sendLateAnswer ??= () => void this.answer(id, value, onAnswered);
      settlement.unanswered?.reportToTool?.(value);
      return { status: settlement.answer === answer ? 'duplicate' : 'settled' };
    }
    if (pending.sending !== null)
      return pending.sending.answer === answer ? pending.sending.outcome : { status: 'settled' };
    const { eventId } = pending.request;
    if (eventId !== null) {
      pending.sending = { answer, outcome: this.#send(pending, eventId, value, onAnswered) };
      return pending.sending.outcome;
    }
    this.#settle(pending, { answer, resumable: null });
    onAnswered?.(pending.request);
    pending.request.reportToTool?.(value);
    return { status: 'answered' };
  }

  /** Sends the user's answer. If the engine receives the answer, it counts, even if the request has ended meanwhile. */
  async #send(
    pending: PendingRequest<Request>,
    eventId: string,
    value: Answer,
    onAnswered?: (request: Request) => void,
  ): Promise<AnswerOutcome> {
    this.#stopTimer(pending);
    const clientId = this.#clientId as string;
    const hasArrived = await this.#deps.send({ clientId, eventId, value }).then(
      () => true,
      () => false,
    );
    pending.sending = null;
    if (!hasArrived) {
      if (this.#pending.get(pending.request.id) === pending) this.#startTimer(pending);
      return SEND_FAILED;
    }
    this.#settle(pending, { answer: JSON.stringify(value), resumable: null });
    onAnswered?.(pending.request);
    return { status: 'answered' };
  }

  /** Call this when the engine no longer waits for an answer. */
  noteCancel(eventId: string): void {
    const { name, logger } = this.#deps;
    const pending = this.#findByEvent(eventId);
    if (!pending) return;
    this.#withdraw(pending);
    logger?.info(`${name} ${pending.request.id} cancelled by host`);
  }

  /** Cancels all waiting requests, because the engine is no longer connected. */
  failClosed(reason: DisconnectReason): void {
    this.#isConnected = false;
    for (const pending of [...this.#pending.values()]) this.#withdraw(pending, pending);
    if (reason === 'generation-reset') {
      this.#clientId = null;
      this.#runId = randomUUID();
    }
    this.#deps.logger?.info(`${this.#deps.name} channel fail-closed (${reason}); pending cleared`);
  }

  /** Call this when a turn has ended. Cancels the session's requests that were made until `endedAt`. */
  endTurn(sessionId: string, endedAt = Number.POSITIVE_INFINITY): void {
    for (const pending of [...this.#pending.values()]) {
      const { sessionId: shownIn, askedBy, askedAt } = pending.request;
      if ((shownIn === sessionId || askedBy === sessionId) && askedAt <= endedAt) this.#withdraw(pending);
    }
  }

  /** Methods that the approval channel and the question channel both offer. */
  get sharedMethods() {
    return {
      noteReady: (clientId: string): void => this.noteReady(clientId),
      noteCancel: (eventId: string): void => this.noteCancel(eventId),
      failClosed: (reason: DisconnectReason): void => this.failClosed(reason),
      endTurn: (sessionId: string, endedAt?: number): void => this.endTurn(sessionId, endedAt),
      pendingCount: (): number => this.pending.length,
      hasPending: (sessionId: string): boolean =>
        this.pending.some((request) => request.sessionId === sessionId),
    };
  }

  /** Calls `project` for each waiting request of the session, the engine's requests first. Returns their number. */
  reproject(sessionId: string, project: (request: Request) => void): number {
    const sessionRequests = this.pending.filter((request) => request.sessionId === sessionId);
    const engineRequests = sessionRequests.filter(({ eventId }) => eventId !== null);
    const toolRequests = sessionRequests.filter(({ eventId }) => eventId === null);
    for (const request of [...engineRequests, ...toolRequests]) project(request);
    const { name, logger } = this.#deps;
    if (sessionRequests.length > 0)
      logger?.info(`${name} pending reprojected: session subscriptions attach (${sessionRequests.length})`);
    return sessionRequests.length;
  }

  #withdraw(pending: PendingRequest<Request>, resumable: PendingRequest<Request> | null = null): void {
    const { request } = pending;
    const resumableAtEngine = request.eventId === null ? null : resumable;
    this.#settle(pending, { answer: null, resumable: resumableAtEngine, unanswered: request });
    request.reportToTool?.(null);
  }

  #settle(pending: PendingRequest<Request>, settlement: Settlement<Request>): void {
    const { id } = pending.request;
    this.#stopTimer(pending);
    this.#pending.delete(id);
    this.#settled.set(id, settlement);
    dropOldest(this.#settled, this.#deps.retention ?? DEFAULT_MAX_SETTLED);
  }

  #startTimer(pending: PendingRequest<Request>): void {
    const { clock, onExpired } = this.#deps;
    const { expiresAt } = pending.request;
    if (expiresAt === undefined) return;
    pending.timer = clock.setTimer(Math.max(0, expiresAt - clock.now()), () => {
      this.#withdraw(pending);
      onExpired?.(pending.request);
    });
  }

  #stopTimer(pending: PendingRequest<Request>): void {
    if (pending.timer !== null) this.#deps.clock.clearTimer(pending.timer);
    pending.timer = null;
  }
}
