// Where requests lie that wait for the user's word: the engine's, which hears the answer on its own line, and those of
// the host's own tools. Each is answered once. The kinds of request differ in what they check and in what they show.
import { createHash, randomUUID } from 'node:crypto';
import { isFilled } from '../../../src/services/dsh/text.ts';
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
  /** The session whose pages show it. */
  readonly sessionId: string;
  /** The session that asked: a sub-agent's requests are shown in the session that it works for. */
  readonly askedBy: string;
  readonly askedAt: number;
  readonly expiresAt?: number;
  /** The engine's event that waits for the answer; null where a tool of the host asks. */
  readonly eventId: string | null;
  /** Tells that tool; null when nobody answered, and then also what the user answers too late. */
  reportToTool?(answer: Answer | null): void;
}

export interface EngineAnswer<Answer> {
  /** The engine's id of the host, new with every connection. */
  readonly clientId: string;
  readonly eventId: string;
  readonly value: Answer;
}

export type FailClosedReason = 'stream-down' | 'generation-reset';

export interface AnswerOutcome {
  readonly status: 'answered' | 'duplicate' | 'settled' | 'not-found' | 'send-failed';
  /** Why the answer could not be sent. */
  readonly errorCode?: 'result-send-failed';
}

export interface DecisionDeskDeps<Request, Answer> {
  /** For the log. */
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
  /** Gives the answer that the user gave while the connection was lost. */
  sendLateAnswer?: () => void;
}

interface Settlement<Request> {
  /** What the user answered, if it was he who settled the request. */
  readonly answer: string | null;
  /** Set where only the connection was lost: an engine that asks again is still waiting. */
  readonly resumable: PendingRequest<Request> | null;
  /** Set where nobody answered. The user may still do so, as long as his page shows it. */
  readonly unanswered?: Request;
}

const DEFAULT_RETENTION = 256;
const SEND_FAILED: AnswerOutcome = { status: 'send-failed', errorCode: 'result-send-failed' };

export function buildEngineRequestId(prefix: string, clientId: string, eventId: string): string {
  return prefix + createHash('sha256').update(`${clientId}\n${eventId}`).digest('hex').slice(0, 32);
}

export class DecisionDesk<Request extends DeskRequest<Answer>, Answer> {
  readonly #deps: DecisionDeskDeps<Request, Answer>;
  readonly #pending = new Map<string, PendingRequest<Request>>();
  readonly #settled = new Map<string, Settlement<Request>>();
  /** Where answers go; null while no engine is known. */
  #clientId: string | null = null;
  #isConnected = false;
  /** Another one for each run of the engine, which may count its events from the same number again. */
  #runId = randomUUID();
  /** The ids of the engine's requests, by all that is asked. */
  readonly #idByContent = new Map<string, string>();

  constructor(deps: DecisionDeskDeps<Request, Answer>) {
    this.#deps = deps;
  }

  /** Another engine has another name for the host, and so has the same one once the connection was lost. */
  noteReady(clientId: unknown): void {
    if (!isFilled(clientId)) return;
    if (this.#isConnected && this.#clientId !== clientId) this.failClosed('generation-reset');
    this.#clientId = clientId;
    this.#isConnected = true;
  }

  /**
   * The same id for an event however often the same run of the engine tells of it, as long as all that the user is
   * asked stays the same. What was asked before under the event's name is void: an answer to it would allow something
   * else. Null for what has no event or session, and, with a line in the log, while no engine is known that could be
   * answered.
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
    // Another question may have the usual one already.
    const id = this.#idByContent.get(contentId) ?? (this.isKnown(usualId) ? contentId : usualId);
    this.#idByContent.set(contentId, id);
    const earlierRequest = this.#findEvent(eventId);
    if (earlierRequest && earlierRequest.request.id !== id) this.#withdraw(earlierRequest);
    return id;
  }

  #findEvent(eventId: string): PendingRequest<Request> | undefined {
    return this.#pending.values().find(({ request }) => request.eventId === eventId);
  }

  get pending(): Request[] {
    return [...this.#pending.values()].map(({ request }) => request);
  }

  find(id: string): Request | undefined {
    return this.#pending.get(id)?.request;
  }

  /** As `find`, and what was cancelled only because the connection was lost. */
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
   * Gives the request as it lies there now: one that returns does so as it was, because the pages know it. They may have
   * put it away with the user's answer, so that is the one that the engine gets.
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

  /** Whether the engine is done with the request, so that its asking again means nothing. */
  isSettledForGood(id: string): boolean {
    return this.#settled.get(id)?.resumable === null;
  }

  /** The host's own answer. The engine's turn doesn't depend on it, so nobody waits for it. */
  replyToEngine(eventId: string, value: Answer): void {
    if (this.#clientId !== null)
      this.#deps.send({ clientId: this.#clientId, eventId, value }).catch(() => {});
  }

  /** The user's answer. `onAnswered` runs once it counts, before a tool of the host hears of it. */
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

  /** Whatever settles the request meanwhile, an answer that has reached the engine is the one that counts. */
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

  /** The engine no longer waits for an answer. */
  noteCancel(eventId: string): void {
    const { name, logger } = this.#deps;
    const pending = this.#findEvent(eventId);
    if (!pending) return;
    this.#withdraw(pending);
    logger?.info(`${name} ${pending.request.id} cancelled by host`);
  }

  failClosed(reason: FailClosedReason): void {
    this.#isConnected = false;
    for (const pending of [...this.#pending.values()]) this.#withdraw(pending, pending);
    if (reason === 'generation-reset') {
      this.#clientId = null;
      this.#runId = randomUUID();
    }
    this.#deps.logger?.info(`${this.#deps.name} channel fail-closed (${reason}); pending cleared`);
  }

  /** A turn of the session ended at that time: nobody waits any more for what was asked until then. */
  endTurn(sessionId: string, endedAt = Number.POSITIVE_INFINITY): void {
    for (const pending of [...this.#pending.values()]) {
      const { sessionId: shownIn, askedBy, askedAt } = pending.request;
      if ((shownIn === sessionId || askedBy === sessionId) && askedAt <= endedAt) this.#withdraw(pending);
    }
  }

  /** What whoever hears the engine, and ends turns, may do with either kind of request. */
  get sharedMethods() {
    return {
      noteReady: (clientId: string): void => this.noteReady(clientId),
      noteCancel: (eventId: string): void => this.noteCancel(eventId),
      failClosed: (reason: FailClosedReason): void => this.failClosed(reason),
      endTurn: (sessionId: string, endedAt?: number): void => this.endTurn(sessionId, endedAt),
      pendingCount: (): number => this.pending.length,
      hasPending: (sessionId: string): boolean =>
        this.pending.some((request) => request.sessionId === sessionId),
    };
  }

  /** Hands over what waits in the session, the engine's requests first; gives their number. */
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
    dropOldest(this.#settled, this.#deps.retention ?? DEFAULT_RETENTION);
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
