// The prompts of one session on their way through the engine, which runs them in order and one at a time, and the
// turns that have ended. Several views may tell of the same turn, live or from the past: only what is new counts.
import type { DshPromptDesensitizationSettings } from '../../../../src/services/dsh/protocol/agentRequests.ts';
import { createHandedFiles } from './handedFiles.ts';
import type { TurnFailure } from './turnFailures.ts';

/** How a turn's end is shown instead of as it came; null where nothing speaks against it. */
export type ShownEnd =
  | TurnFailure
  | { readonly gateNotice: string }
  /** By what the records say of it. Those of an engine that was lost call a failed turn cancelled. */
  | { readonly ifCancelled?: TurnFailure; readonly ifCompleted?: TurnFailure | null }
  | null;

export interface OpenPrompt {
  readonly requestId: string;
  /** Whether the user has asked for masked copies of files. */
  readonly isForMasking: boolean;
  /** What he has set for them. */
  readonly masking: DshPromptDesensitizationSettings | null;
  /** Called once, when the engine is known to have taken the prompt. */
  onAccepted(): void;
  /** Called once, after that, when the turns before it have ended. */
  onBegin(): void;
  /** Called for a prompt that is given up before its turn was heard to end. */
  onDropped(): void;
}

interface QueuedPrompt {
  readonly prompt: OpenPrompt;
  sent: SentPrompt | null;
  isAccepted: boolean;
  hasBegun: boolean;
}

interface SentPrompt {
  readonly sentAt: number;
  turnId: string | null;
  /** The user has asked for a masked copy, and none is made yet. */
  lacksMaskedCopy: boolean;
  /** Of a turn that had ended before anybody heard of it. */
  end?: ShownEnd;
}

/** An engine without a running turn starts the next prompt at once, so after this time it has none. */
const SILENCE_OF_LOST_PROMPTS_MS = 30_000;

export class SessionTurns {
  readonly handedFiles = createHandedFiles();
  /** By turn, in milliseconds since the epoch. */
  readonly startTimes = new Map<string, number | undefined>();
  readonly #now: () => number;
  #prompts: QueuedPrompt[] = [];
  /** By request id, for good: the engine may have a prompt whose sending failed, and starts one turn for each id. */
  readonly #sentByRequestId = new Map<string, SentPrompt>();
  readonly #endByTurn = new Map<string, ShownEnd | Promise<ShownEnd>>();
  #lastActivityAt: number;

  constructor(now: () => number) {
    this.#now = now;
    this.#lastActivityAt = now();
  }

  /** True from the moment a prompt is being prepared until the last turn has ended. */
  get isBusy(): boolean {
    return this.#prompts.length > 0;
  }

  /** Whether the engine has a prompt whose turn has not ended. */
  get hasPromptAtEngine(): boolean {
    return this.promptsAtEngine > 0;
  }

  get promptsAtEngine(): number {
    return this.#prompts.filter(({ sent }) => sent !== null).length;
  }

  /** What the user has set for masking, of each prompt whose turn isn't known to have ended. */
  get maskingAtEngine(): readonly DshPromptDesensitizationSettings[] {
    return this.#prompts.flatMap(({ sent, prompt }) => (sent && prompt.masking) ?? []);
  }

  /** Whether the engine was ever sent a prompt. */
  get hasSentPrompts(): boolean {
    return this.#sentByRequestId.size > 0;
  }

  /** The prompt whose turn runs or is about to. */
  get runningRequestId(): string | undefined {
    return this.#running?.prompt.requestId;
  }

  get runningTurnId(): string | null {
    return this.#running?.sent?.turnId ?? null;
  }

  get #running() {
    return this.#prompts.findLast(({ hasBegun }) => hasBegun);
  }

  /** False, changing nothing, for a prompt that is open already: the engine starts no second turn for it. */
  addPrompt(prompt: OpenPrompt): boolean {
    if (this.#find(prompt.requestId)) return false;
    this.#prompts.push({ prompt, sent: null, isAccepted: false, hasBegun: false });
    return true;
  }

  /** True when no other turn is ahead of the prompt. One that is sent again after its turn has ended is dropped. */
  markSent(requestId: string): boolean {
    const lacksMaskedCopy = this.#find(requestId)?.prompt.isForMasking === true;
    const sent = this.#sentByRequestId.get(requestId) ?? {
      sentAt: this.#now(),
      turnId: null,
      lacksMaskedCopy,
    };
    this.#sentByRequestId.set(requestId, sent);
    if (sent.turnId !== null && this.#endByTurn.has(sent.turnId)) this.withdraw(requestId);
    const ownPrompt = this.#find(requestId);
    if (ownPrompt) ownPrompt.sent = sent;
    return ownPrompt !== undefined && ownPrompt === this.#prompts[0];
  }

  markAccepted(requestId: string): void {
    const queuedPrompt = this.#find(requestId);
    if (queuedPrompt) this.#accept(queuedPrompt);
    this.#beginNext();
  }

  /** For a prompt that the engine doesn't take. */
  withdraw(requestId: string): void {
    this.#drop(({ prompt }) => prompt.requestId === requestId);
    this.#beginNext();
  }

  /**
   * For an engine that is gone. Prompts that are being prepared have not reached it yet. The turn that ran last may
   * have been completed while nobody listened, and `withheld` is what it lacked.
   */
  dropSent(ifCancelled: TurnFailure, withheld: TurnFailure | null): void {
    for (const { sent, prompt } of this.#prompts) {
      const ifCompleted = prompt.requestId === this.runningRequestId ? withheld : null;
      if (sent?.turnId) this.#endByTurn.set(sent.turnId, { ifCancelled, ifCompleted });
      else if (sent && ifCompleted) sent.end = { ifCompleted };
    }
    this.#drop(({ sent }) => sent !== null);
  }

  #drop(shouldDrop: (prompt: QueuedPrompt) => boolean): void {
    const droppedPrompts = this.#prompts.filter(shouldDrop);
    this.#prompts = this.#prompts.filter((prompt) => !droppedPrompts.includes(prompt));
    for (const { prompt } of droppedPrompts) prompt.onDropped();
  }

  /**
   * The turn belongs to the oldest prompt without one, unless it is a turn of the time before that was sent. Open
   * prompts come first; one that is no longer open has the turn if the page repeats it.
   */
  handleStart(turnId: string, startedAtMs: number | undefined, isReplayed: boolean): void {
    this.startTimes.set(turnId, startedAtMs);
    if (this.#endByTurn.has(turnId) || this.#sentByRequestId.values().some((sent) => sent.turnId === turnId))
      return;
    const canOwnTurn = (sent: SentPrompt | null) =>
      sent?.turnId === null && (!isReplayed || (startedAtMs ?? 0) >= sent.sentAt);
    const ownPrompt = this.#prompts.find(({ sent }) => canOwnTurn(sent));
    const sent = ownPrompt?.sent ?? this.#sentByRequestId.values().find(canOwnTurn);
    if (sent) sent.turnId = turnId;
    if (isReplayed && sent?.end) this.#endByTurn.set(turnId, sent.end);
    if (!ownPrompt) return;
    this.#accept(ownPrompt);
    this.#begin(ownPrompt);
  }

  /** Whether what is heard of that turn is news. */
  isTurnOpen(turnId: string, isReplayed: boolean): boolean {
    return isReplayed
      ? this.#prompts.some(({ sent }) => sent?.turnId === turnId)
      : !this.#endByTurn.has(turnId);
  }

  /**
   * Calls `settle` at the first that is heard of a turn's end, before the next prompt begins. An end of the past
   * is news only while the turn's prompt is open: nobody was there to hear it.
   */
  handleEnd(
    turnId: string,
    isReplayed: boolean,
    settle: (requestId: string | undefined) => ShownEnd | Promise<ShownEnd>,
  ): void {
    if (this.#endByTurn.has(turnId)) return;
    const ownPrompt = this.#prompts.find(({ sent }) => sent?.turnId === turnId);
    // What is kept for a turn belongs to an open prompt, if there is one.
    if (!ownPrompt && (isReplayed || this.isBusy)) {
      this.#endByTurn.set(turnId, null);
      return;
    }
    this.#prompts = this.#prompts.filter((prompt) => prompt !== ownPrompt);
    this.markActivity();
    this.#storeEnd(turnId, settle(ownPrompt?.prompt.requestId));
    this.#beginNext();
  }

  #storeEnd(turnId: string, end: ShownEnd | Promise<ShownEnd>): void {
    this.#endByTurn.set(turnId, end);
    if (end instanceof Promise) void end.then((settled) => this.#endByTurn.set(turnId, settled));
  }

  /** How the turn's end is shown, every time; a promise while that is still being found out. */
  shownEndOf(turnId: string): ShownEnd | Promise<ShownEnd> {
    return this.#endByTurn.get(turnId) ?? null;
  }

  /** For the turn that runs. */
  markMaskedCopyMade(): void {
    const sent = this.#running?.sent;
    if (sent) sent.lacksMaskedCopy = false;
  }

  /** What the user is told of files that he doesn't get, whatever the answer says. */
  noticeOf(turnId: string): string {
    const isUnmasked = this.#sentByRequestId
      .values()
      .some((sent) => sent.turnId === turnId && sent.lacksMaskedCopy);
    return [isUnmasked && '这次没有生成脱敏副本', this.handedFiles.noticeOf(turnId)]
      .filter(Boolean)
      .join('\n');
  }

  /** Something was heard of the session. */
  markActivity(): void {
    this.#lastActivityAt = this.#now();
  }

  /**
   * For a session that is followed and has no running turn. Whatever became of its prompts, the next turn must not be
   * taken for theirs. What is kept for them goes with the next turn that ends.
   */
  forgetLostPrompts(): void {
    if (this.#now() - this.#lastActivityAt >= SILENCE_OF_LOST_PROMPTS_MS) this.#prompts = [];
  }

  #find(requestId: string): QueuedPrompt | undefined {
    return this.#prompts.find(({ prompt }) => prompt.requestId === requestId);
  }

  #accept(queuedPrompt: QueuedPrompt): void {
    this.markActivity();
    if (queuedPrompt.isAccepted) return;
    queuedPrompt.isAccepted = true;
    queuedPrompt.prompt.onAccepted();
  }

  #beginNext(): void {
    const [next] = this.#prompts;
    if (next?.isAccepted) this.#begin(next);
  }

  #begin(next: QueuedPrompt): void {
    if (next.hasBegun) return;
    next.hasBegun = true;
    next.prompt.onBegin();
  }
}
