// Runs one sub-agent: sends the prompt to its session, follows the session until the turn ends, and cancels the turn if
// nobody waits for the result any more.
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

/** How a turn has ended, by the reason that the engine reports. Any other reason counts as completed. */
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
  /** How often to check whether a caller still waits for the result. 0 turns the check off. */
  readonly abandonedPollMs: number;
  readonly isAbandoned: () => boolean;
  /** Sets the permissions of the session before the prompt is sent. */
  readonly ensurePermissions?: (sessionId: string) => Promise<unknown>;
  /** Called each time the sub-agent hands over files. */
  readonly onFilesPresented?: (presented: unknown) => void;
}

export class SubAgentRun {
  readonly outcome: Promise<SubAgentEnd>;
  readonly #deps: SubAgentRunDeps;
  readonly #deferredEnd = Promise.withResolvers<SubAgentEnd>();
  readonly #timers = new Set<unknown>();
  readonly #seenSeqs = new Set<number>();
  #isSettled = false;
  #hasTurnEnded = false;
  #finalText: string | null = null;
  #stream: ClosableStream | null = null;
  #promptRequest: Promise<unknown> | null = null;
  #cancelRequest: Promise<unknown> = Promise.resolve();

  constructor(deps: SubAgentRunDeps) {
    this.#deps = deps;
    this.outcome = this.#deferredEnd.promise;
    void this.#start();
  }

  /**
   * Stops the sub-agent. Resolves when the engine has answered the request to cancel its turn, or at once if there is
   * no turn to cancel.
   */
  cancel(): Promise<unknown> {
    this.#settle({ state: 'cancelled' });
    return this.#cancelRequest;
  }

  async #start(): Promise<void> {
    const { client, sessionId, requestId, prompt, deadlineMs, abandonedPollMs, ensurePermissions } =
      this.#deps;
    this.#schedule(deadlineMs, () => this.#settle({ state: 'failed', timedOut: true }));
    if (abandonedPollMs > 0) this.#watchCallers(abandonedPollMs);
    await ensurePermissions?.(sessionId).catch(() => {});
    if (this.#isSettled) return;
    const content = [{ type: 'text' as const, text: prompt }];
    const promptRequest = client.sessionPrompt({ requestId, sessionId, mode: 'queue', content });
    this.#promptRequest = promptRequest;
    const isAccepted = await promptRequest.then(
      ({ accepted }) => accepted === true,
      () => false,
    );
    if (isAccepted) await this.#follow({ isLast: false });
    else this.#fail();
  }

  #watchCallers(periodMs: number): void {
    this.#schedule(periodMs, () => {
      if (this.#deps.isAbandoned()) this.#settle({ state: 'cancelled' });
      else this.#watchCallers(periodMs);
    });
  }

  /**
   * Follows the events of the session. If the stream is lost, opens it once more. The new stream may repeat events:
   * they are recognised by their `seq` and ignored.
   */
  async #follow({ isLast }: { readonly isLast: boolean }): Promise<void> {
    if (this.#isSettled) return;
    const stream = new ClosableStream();
    this.#stream = stream;
    const isListening = () => !stream.isClosed && !this.#isSettled;
    const handleStreamEnd = () => {
      if (!isListening()) return;
      stream.close();
      if (isLast) this.#fail();
      else void this.#follow({ isLast: true });
    };
    try {
      const handle = await this.#deps.client.followSession(this.#deps.sessionId, {
        // The snapshot contains the earlier events: the turn may already have ended.
        onSnapshot: (snapshot) => {
          for (const record of parseWireSnapshot(snapshot)?.records ?? [])
            if (isListening()) this.#handleEvent(record);
        },
        onEvent: (event) => isListening() && this.#handleEvent(event),
        onStreamError: handleStreamEnd,
        onStreamEnd: handleStreamEnd,
      });
      stream.attach(handle);
    } catch {
      if (isListening()) this.#fail();
    }
  }

  #handleEvent(raw: unknown): void {
    const event = parseWireDurableEvent(raw);
    if (event === null || this.#seenSeqs.has(event.seq)) return;
    this.#seenSeqs.add(event.seq);
    if (event.type === 'assistant/message')
      this.#finalText = extractAssistantFinalText(event.data) ?? this.#finalText;
    if (event.type === 'deliverables/presented') this.#deps.onFilesPresented?.(event.data);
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

  #schedule(delayMs: number, callback: () => void): void {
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
    if (!this.#hasTurnEnded && this.#promptRequest)
      this.#cancelRequest = this.#stopSession(this.#promptRequest);
    this.#deferredEnd.resolve(end);
  }

  /** Cancels the turn, but only after the engine has received the prompt. Before that, there is no turn to cancel. */
  async #stopSession(promptRequest: Promise<unknown>): Promise<void> {
    const { client, sessionId } = this.#deps;
    await promptRequest.catch(() => {});
    await client.sessionCancel(sessionId).catch(() => {});
  }
}
