// The prompts of one session on their way through the engine, which runs them in order and one at a time, and the
// turns that have ended. Several views may tell of the same turn, live or from the past: only what is new counts.
import type { TurnFailure } from './turnFailures.ts';

/** How a turn's end is shown instead of as it came; null where nothing speaks against it. */
export type ShownEnd =
  | TurnFailure
  | { readonly gateNotice: string }
  /** How a failed turn failed: the records of an engine that was lost say only that it was cancelled. */
  | { readonly failedWith: TurnFailure }
  | null;

export interface OpenPrompt {
  readonly requestId: string;
  /** Called once, when the engine is known to have taken the prompt. */
  accepted(): void;
  /** Called once, after that, when the turns before it have ended. */
  begins(): void;
  /** Called for a prompt that is given up before its turn was heard to end. */
  dropped(): void;
}

interface PromptOnItsWay {
  readonly prompt: OpenPrompt;
  sentAt: number | null;
  isAccepted: boolean;
  hasBegun: boolean;
  turnId: string | null;
}

/** An engine without a running turn starts the next prompt at once, so after this time it has none. */
const SILENCE_OF_LOST_PROMPTS_MS = 30_000;

export class SessionTurns {
  readonly #now: () => number;
  #prompts: PromptOnItsWay[] = [];
  readonly #ends = new Map<string, ShownEnd | Promise<ShownEnd>>();
  #lastSignAt: number;

  constructor(now: () => number) {
    this.#now = now;
    this.#lastSignAt = now();
  }

  /** True from the moment a prompt is being prepared until the last turn has ended. */
  get isBusy(): boolean {
    return this.#prompts.length > 0;
  }

  /** Whether the engine has a prompt whose turn has not ended. */
  get isAtWork(): boolean {
    return this.#prompts.some(({ sentAt }) => sentAt !== null);
  }

  /** The prompt whose turn runs or is about to. */
  get runningRequestId(): string | undefined {
    return this.#prompts.findLast(({ hasBegun }) => hasBegun)?.prompt.requestId;
  }

  /** False, changing nothing, for a prompt that is open already: the engine starts no second turn for it. */
  open(prompt: OpenPrompt): boolean {
    if (this.#find(prompt.requestId)) return false;
    this.#prompts.push({ prompt, sentAt: null, isAccepted: false, hasBegun: false, turnId: null });
    return true;
  }

  /** True when no other turn is ahead of the prompt. */
  noteSent(requestId: string): boolean {
    const sent = this.#find(requestId);
    if (sent) sent.sentAt ??= this.#now();
    return sent === this.#prompts[0];
  }

  noteAccepted(requestId: string): void {
    const accepted = this.#find(requestId);
    if (accepted) this.#accept(accepted);
    this.#beginNext();
  }

  /** For a prompt that the engine doesn't take. */
  withdraw(requestId: string): void {
    this.#drop(({ prompt }) => prompt.requestId === requestId);
    this.#beginNext();
  }

  /** For an engine that is gone. Prompts that are being prepared have not reached it yet. */
  dropSent(failedWith: TurnFailure): void {
    for (const { turnId } of this.#prompts) if (turnId !== null) this.#ends.set(turnId, { failedWith });
    this.#drop(({ sentAt }) => sentAt !== null);
  }

  #drop(isOver: (prompt: PromptOnItsWay) => boolean): void {
    const over = this.#prompts.filter(isOver);
    this.#prompts = this.#prompts.filter((prompt) => !over.includes(prompt));
    for (const { prompt } of over) prompt.dropped();
  }

  /** The turn belongs to the oldest prompt without one, unless it is a turn of the time before that was sent. */
  noteStart(turnId: string, startedAtMs: number | undefined, isReplayed: boolean): void {
    if (this.#ends.has(turnId) || this.#prompts.some((prompt) => prompt.turnId === turnId)) return;
    const own = this.#prompts.find((prompt) => prompt.sentAt !== null && prompt.turnId === null);
    if (!own || (isReplayed && (startedAtMs ?? 0) < own.sentAt!)) return;
    own.turnId = turnId;
    this.#accept(own);
    this.#begin(own);
  }

  /** Whether what is heard of that turn is news. */
  isRunning(turnId: string, isReplayed: boolean): boolean {
    return isReplayed ? this.#prompts.some((prompt) => prompt.turnId === turnId) : !this.#ends.has(turnId);
  }

  /**
   * Calls `settle` at the first that is heard of a turn's end, before the next prompt begins. An end of the past
   * is news only while the turn's prompt is open: nobody was there to hear it.
   */
  noteEnd(
    turnId: string,
    isReplayed: boolean,
    settle: (requestId: string | undefined) => ShownEnd | Promise<ShownEnd>,
  ): void {
    if (this.#ends.has(turnId)) return;
    const own = this.#prompts.find((prompt) => prompt.turnId === turnId);
    // What is kept for a turn belongs to an open prompt, if there is one.
    if (!own && (isReplayed || this.isBusy)) return;
    this.#prompts = this.#prompts.filter((prompt) => prompt !== own);
    this.noteSign();
    this.#keepEnd(turnId, settle(own?.prompt.requestId));
    this.#beginNext();
  }

  #keepEnd(turnId: string, end: ShownEnd | Promise<ShownEnd>): void {
    this.#ends.set(turnId, end);
    if (end instanceof Promise) void end.then((settled) => this.#ends.set(turnId, settled));
  }

  /** How the turn's end is shown, every time; a promise while that is still being found out. */
  endOf(turnId: string): ShownEnd | Promise<ShownEnd> {
    return this.#ends.get(turnId) ?? null;
  }

  /** Something was heard of the session. */
  noteSign(): void {
    this.#lastSignAt = this.#now();
  }

  /**
   * For a session that is followed and has no running turn. Whatever became of its prompts, the next turn must not be
   * taken for theirs. What is kept for them goes with the next turn that ends.
   */
  forgetLostPrompts(): void {
    if (this.#now() - this.#lastSignAt >= SILENCE_OF_LOST_PROMPTS_MS) this.#prompts = [];
  }

  #find(requestId: string): PromptOnItsWay | undefined {
    return this.#prompts.find(({ prompt }) => prompt.requestId === requestId);
  }

  #accept(accepted: PromptOnItsWay): void {
    this.noteSign();
    if (accepted.isAccepted) return;
    accepted.isAccepted = true;
    accepted.prompt.accepted();
  }

  #beginNext(): void {
    const [next] = this.#prompts;
    if (next?.isAccepted) this.#begin(next);
  }

  #begin(next: PromptOnItsWay): void {
    if (next.hasBegun) return;
    next.hasBegun = true;
    next.prompt.begins();
  }
}
