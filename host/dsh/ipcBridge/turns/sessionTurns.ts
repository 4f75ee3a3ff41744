// Keeps track of one session's prompts and turns. The engine runs the prompts in order, one at a time. Several pages
// may report the same event of a turn; only the first report counts.
import type { DshPromptDesensitizationSettings } from '#shared/protocol/agentRequests.ts';
import { createMissingFileChecks } from './missingFileChecks.ts';
import type { TurnFailure } from './turnFailures.ts';

/** How to show the end of a turn. Null means: as the engine reported it. */
export type ShownEnd =
  | TurnFailure
  | { readonly gateNotice: string }
  /**
   * How to show the end if the engine has recorded the turn as cancelled or as completed. After a crash, the engine
   * records a failed turn as cancelled.
   */
  | { readonly ifCancelled?: TurnFailure; readonly ifCompleted?: TurnFailure | null }
  | null;

export interface OpenPrompt {
  readonly requestId: string;
  /** Whether the user has asked for masked copies of files. */
  readonly isForMasking: boolean;
  /** The user's settings for the masked copies. */
  readonly masking: DshPromptDesensitizationSettings | null;
  /** Called once, when it is certain that the engine has accepted the prompt. */
  onAccepted(): void;
  /** Called once, after `onAccepted`, when all earlier turns have ended. */
  onBegin(): void;
  /** Called when `withdraw` or `dropSent` removes the prompt. */
  onDropped(): void;
}

interface QueuedPrompt {
  readonly prompt: OpenPrompt;
  /** Null until the prompt is sent to the engine. */
  sent: SentPrompt | null;
  isAccepted: boolean;
  hasBegun: boolean;
}

interface SentPrompt {
  readonly sentAt: number;
  turnId: string | null;
  /** True if the user has asked for a masked copy and none has been made yet. */
  lacksMaskedCopy: boolean;
  /** How to show the end of the prompt's turn. Set only if the prompt was dropped before its turn was known. */
  end?: ShownEnd;
}

/**
 * If no turn is running and nothing happens for this long, the engine has lost its prompts: it would have started the
 * next one at once.
 */
const SILENCE_OF_LOST_PROMPTS_MS = 30_000;

export class SessionTurns {
  readonly missingFileChecks = createMissingFileChecks();
  /** When each turn started, by turn id. In milliseconds since the epoch. */
  readonly startTimes = new Map<string, number | undefined>();
  readonly #now: () => number;
  #prompts: QueuedPrompt[] = [];
  /**
   * By request id, because the engine starts only one turn for each request id. Entries are never removed: the engine
   * may have a prompt even if sending it failed.
   */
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
    return this.promptCountAtEngine > 0;
  }

  get promptCountAtEngine(): number {
    return this.#prompts.filter(({ sent }) => sent !== null).length;
  }

  /** The masking settings of the prompts that the engine has and whose turns haven't ended. */
  get maskingOfPromptsAtEngine(): readonly DshPromptDesensitizationSettings[] {
    return this.#prompts.flatMap(({ sent, prompt }) => (sent && prompt.masking) ?? []);
  }

  /** True once a prompt has been sent to the engine, even after its turn has ended. */
  get hasEverSentPrompts(): boolean {
    return this.#sentByRequestId.size > 0;
  }

  /** The request id of the prompt whose turn is running or about to start. */
  get runningRequestId(): string | undefined {
    return this.#runningPrompt?.prompt.requestId;
  }

  get runningTurnId(): string | null {
    return this.#runningPrompt?.sent?.turnId ?? null;
  }

  get #runningPrompt() {
    return this.#prompts.findLast(({ hasBegun }) => hasBegun);
  }

  /** Returns false if the prompt is already in the list: the engine won't start a second turn for it. */
  addPrompt(prompt: OpenPrompt): boolean {
    if (this.#findPrompt(prompt.requestId)) return false;
    this.#prompts.push({ prompt, sent: null, isAccepted: false, hasBegun: false });
    return true;
  }

  /** Returns true if the prompt is the next to run. Removes the prompt if it was sent before and its turn has ended. */
  markSent(requestId: string): boolean {
    const lacksMaskedCopy = this.#findPrompt(requestId)?.prompt.isForMasking === true;
    const sent = this.#sentByRequestId.get(requestId) ?? {
      sentAt: this.#now(),
      turnId: null,
      lacksMaskedCopy,
    };
    this.#sentByRequestId.set(requestId, sent);
    if (sent.turnId !== null && this.#endByTurn.has(sent.turnId)) this.withdraw(requestId);
    const queuedPrompt = this.#findPrompt(requestId);
    if (queuedPrompt) queuedPrompt.sent = sent;
    return queuedPrompt !== undefined && queuedPrompt === this.#prompts[0];
  }

  markAccepted(requestId: string): void {
    const queuedPrompt = this.#findPrompt(requestId);
    if (queuedPrompt) this.#accept(queuedPrompt);
    this.#beginNext();
  }

  /** Removes a prompt, usually because the engine hasn't accepted it. */
  withdraw(requestId: string): void {
    this.#dropPrompts(({ prompt }) => prompt.requestId === requestId);
    this.#beginNext();
  }

  /**
   * Removes the prompts that were sent to the engine, usually because it has stopped. If it turns out later that the
   * running turn had completed, its end is shown as `withheldFailure`, unless that is null.
   */
  dropSent(ifCancelled: TurnFailure, withheldFailure: TurnFailure | null): void {
    for (const { sent, prompt } of this.#prompts) {
      const ifCompleted = prompt.requestId === this.runningRequestId ? withheldFailure : null;
      if (sent?.turnId) this.#endByTurn.set(sent.turnId, { ifCancelled, ifCompleted });
      else if (sent && ifCompleted) sent.end = { ifCompleted };
    }
    this.#dropPrompts(({ sent }) => sent !== null);
  }

  #dropPrompts(shouldDrop: (prompt: QueuedPrompt) => boolean): void {
    const droppedPrompts = this.#prompts.filter(shouldDrop);
    this.#prompts = this.#prompts.filter((prompt) => !droppedPrompts.includes(prompt));
    for (const { prompt } of droppedPrompts) prompt.onDropped();
  }

  /**
   * Finds the prompt that a new turn belongs to: the oldest prompt without a turn. If the turn is replayed, the prompt
   * must have been sent before the turn started. Removed prompts are tried last: they may have reached the engine after
   * all.
   */
  handleStart(turnId: string, startedAtMs: number | undefined, isReplayed: boolean): void {
    this.startTimes.set(turnId, startedAtMs);
    if (this.#endByTurn.has(turnId) || this.#sentByRequestId.values().some((sent) => sent.turnId === turnId))
      return;
    const canOwnTurn = (sent: SentPrompt | null) =>
      sent?.turnId === null && (!isReplayed || (startedAtMs ?? 0) >= sent.sentAt);
    const turnPrompt = this.#prompts.find(({ sent }) => canOwnTurn(sent));
    const sent = turnPrompt?.sent ?? this.#sentByRequestId.values().find(canOwnTurn);
    if (sent) sent.turnId = turnId;
    if (isReplayed && sent?.end) this.#endByTurn.set(turnId, sent.end);
    if (!turnPrompt) return;
    this.#accept(turnPrompt);
    this.#begin(turnPrompt);
  }

  /** True if events of this turn still count. Replayed events count only if the turn's prompt is still open. */
  isTurnOpen(turnId: string, isReplayed: boolean): boolean {
    return isReplayed
      ? this.#prompts.some(({ sent }) => sent?.turnId === turnId)
      : !this.#endByTurn.has(turnId);
  }

  /**
   * Calls `settle` when the end of a turn is reported for the first time, before the next prompt begins. A replayed end
   * counts only if the turn's prompt is still open: then nobody was listening when the turn ended.
   */
  handleEnd(
    turnId: string,
    isReplayed: boolean,
    settle: (requestId: string | undefined) => ShownEnd | Promise<ShownEnd>,
  ): void {
    if (this.#endByTurn.has(turnId)) return;
    const turnPrompt = this.#prompts.find(({ sent }) => sent?.turnId === turnId);
    // This turn has no open prompt of its own. Don't call `settle`: it would clear data that another prompt may need.
    if (!turnPrompt && (isReplayed || this.isBusy)) {
      this.#endByTurn.set(turnId, null);
      return;
    }
    this.#prompts = this.#prompts.filter((prompt) => prompt !== turnPrompt);
    this.markActivity();
    this.#setEnd(turnId, settle(turnPrompt?.prompt.requestId));
    this.#beginNext();
  }

  #setEnd(turnId: string, end: ShownEnd | Promise<ShownEnd>): void {
    this.#endByTurn.set(turnId, end);
    if (end instanceof Promise) void end.then((settled) => this.#endByTurn.set(turnId, settled));
  }

  /** Returns how to show the end of the turn, as a promise while the citations are still being checked. */
  shownEndOf(turnId: string): ShownEnd | Promise<ShownEnd> {
    return this.#endByTurn.get(turnId) ?? null;
  }

  markMaskedCopyMade(): void {
    const sent = this.#runningPrompt?.sent;
    if (sent) sent.lacksMaskedCopy = false;
  }

  /** Returns the notice about files that the user expected but didn't get. Empty if there are none. */
  fileNoticeOf(turnId: string): string {
    const isUnmasked = this.#sentByRequestId
      .values()
      .some((sent) => sent.turnId === turnId && sent.lacksMaskedCopy);
    return [isUnmasked && '这次没有生成脱敏副本', this.missingFileChecks.noticeOf(turnId)]
      .filter(Boolean)
      .join('\n');
  }

  markActivity(): void {
    this.#lastActivityAt = this.#now();
  }

  /**
   * Call this if a page follows the session and no turn is running. After a long silence, removes all prompts: the
   * engine has lost them, and the next turn must not be assigned to one of them.
   */
  forgetLostPrompts(): void {
    if (this.#now() - this.#lastActivityAt >= SILENCE_OF_LOST_PROMPTS_MS) this.#prompts = [];
  }

  #findPrompt(requestId: string): QueuedPrompt | undefined {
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
