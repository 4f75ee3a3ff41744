// One sub-agent at work: its session is asked, followed until its turn ends, and stopped when nobody needs it any more.
import type { Clock } from '../../common/clock.ts';
import {
  extractAssistantFinalText,
  extractStopReason,
  parseWireDurableEvent,
  parseWireSnapshot,
} from '../eventProjection/adapter.ts';
import { ClosableStream } from '../sidecarClient/closableStream.ts';
import type { SidecarClient } from '../sidecarClient.ts';

export type SubAgentClient = Pick<
  SidecarClient,
  'sessionCreate' | 'sessionPrompt' | 'followSession' | 'sessionCancel'
>;

export type Timers = Pick<Clock, 'setTimeout' | 'clearTimeout'>;

export type SubAgentEnd =
  | { readonly state: 'completed'; readonly finalText: string | null }
  | { readonly state: 'failed'; readonly timedOut: boolean }
  | { readonly state: 'cancelled' };

/** Every other kind is an ordinary end. */
const END_BY_STOP_KIND: Readonly<Record<string, 'failed' | 'cancelled' | undefined>> = {
  error: 'failed',
  cancelled: 'cancelled',
  canceled: 'cancelled',
  aborted: 'cancelled',
  interrupted: 'cancelled',
};

export interface SubAgentRunDeps {
  readonly client: SubAgentClient;
  readonly sessionId: string;
  readonly requestId: string;
  readonly prompt: string;
  readonly timers: Timers;
  readonly deadlineMs: number;
  /** How often to look whether somebody still waits; 0 for never. */
  readonly abandonedPollMs: number;
  readonly isAbandoned: () => boolean;
  /** Gives the session its permissions. */
  readonly prepare?: (sessionId: string) => Promise<unknown>;
  /** Told of every hand-over of files. */
  readonly takeFiles?: (presented: unknown) => void;
}

export class SubAgentRun {
  readonly outcome: Promise<SubAgentEnd>;
  readonly #deps: SubAgentRunDeps;
  readonly #settled = Promise.withResolvers<SubAgentEnd>();
  readonly #timers = new Set<unknown>();
  readonly #seen = new Set<number>();
  #isSettled = false;
  #hasTurnEnded = false;
  #finalText: string | null = null;
  #stream: ClosableStream | null = null;
  #prompted: Promise<unknown> | null = null;
  #cancelled: Promise<unknown> = Promise.resolve();

  constructor(deps: SubAgentRunDeps) {
    this.#deps = deps;
    this.outcome = this.#settled.promise;
    void this.#start();
  }

  /** Resolves once the engine has been told. */
  cancel(): Promise<unknown> {
    this.#settle({ state: 'cancelled' });
    return this.#cancelled;
  }

  async #start(): Promise<void> {
    const { client, sessionId, requestId, prompt, deadlineMs, abandonedPollMs, prepare } = this.#deps;
    this.#after(deadlineMs, () => this.#settle({ state: 'failed', timedOut: true }));
    if (abandonedPollMs > 0) this.#watchCallers(abandonedPollMs);
    await prepare?.(sessionId).catch(() => {});
    if (this.#isSettled) return;
    const content = [{ type: 'text' as const, text: prompt }];
    const prompted = client.sessionPrompt({ requestId, sessionId, mode: 'queue', content });
    this.#prompted = prompted;
    const isAccepted = await prompted.then(
      ({ accepted }) => accepted === true,
      () => false,
    );
    if (isAccepted) await this.#follow({ isLast: false });
    else this.#fail();
  }

  #watchCallers(periodMs: number): void {
    this.#after(periodMs, () => {
      if (this.#deps.isAbandoned()) this.#settle({ state: 'cancelled' });
      else this.#watchCallers(periodMs);
    });
  }

  /** A stream that is lost is opened once more. What it repeats is told by its numbers. */
  async #follow({ isLast }: { readonly isLast: boolean }): Promise<void> {
    if (this.#isSettled) return;
    const stream = new ClosableStream();
    this.#stream = stream;
    const isHeard = () => !stream.isClosed && !this.#isSettled;
    const over = () => {
      if (!isHeard()) return;
      stream.close();
      if (isLast) this.#fail();
      else void this.#follow({ isLast: true });
    };
    try {
      const handle = await this.#deps.client.followSession(this.#deps.sessionId, {
        // The turn may have ended before anybody listened.
        onSnapshot: (snapshot) => {
          for (const record of parseWireSnapshot(snapshot)?.records ?? []) if (isHeard()) this.#take(record);
        },
        onEvent: (event) => isHeard() && this.#take(event),
        onStreamError: over,
        onStreamEnd: over,
      });
      stream.hold(handle);
    } catch {
      if (isHeard()) this.#fail();
    }
  }

  #take(raw: unknown): void {
    const event = parseWireDurableEvent(raw);
    if (event === null || this.#seen.has(event.seq)) return;
    this.#seen.add(event.seq);
    if (event.type === 'assistant/message')
      this.#finalText = extractAssistantFinalText(event.data) ?? this.#finalText;
    if (event.type === 'deliverables/presented') this.#deps.takeFiles?.(event.data);
    if (event.type !== 'turn/end') return;
    this.#hasTurnEnded = true;
    const failure = END_BY_STOP_KIND[extractStopReason(event.data)?.kind ?? ''];
    if (failure === undefined) this.#settle({ state: 'completed', finalText: this.#finalText });
    else if (failure === 'failed') this.#fail();
    else this.#settle({ state: failure });
  }

  #fail(): void {
    this.#settle({ state: 'failed', timedOut: false });
  }

  #after(delayMs: number, callback: () => void): void {
    const timer = this.#deps.timers.setTimeout(() => {
      this.#timers.delete(timer);
      if (!this.#isSettled) callback();
    }, delayMs);
    this.#timers.add(timer);
  }

  #settle(end: SubAgentEnd): void {
    if (this.#isSettled) return;
    this.#isSettled = true;
    for (const timer of this.#timers) this.#deps.timers.clearTimeout(timer);
    this.#stream?.close();
    if (!this.#hasTurnEnded && this.#prompted) this.#cancelled = this.#stopSession(this.#prompted);
    this.#settled.resolve(end);
  }

  /** After the prompt: a cancel that overtakes it would find nothing to end. */
  async #stopSession(prompted: Promise<unknown>): Promise<void> {
    const { client, sessionId } = this.#deps;
    await prompted.catch(() => {});
    await client.sessionCancel(sessionId).catch(() => {});
  }
}
