// Builds the answer and the thinking text of a turn. Live frames append text. The engine also sends longer texts, such
// as the final text of a step. Each of them is compared with the text that is already shown, and completes or replaces
// that text.
import { replaceMarkersByNames } from '#shared/resourceMarker.ts';
import { isBlank, isFilled } from '#shared/simpleValues.ts';
import {
  type DshWireDurableEvent,
  extractAssistantFinalText,
  extractAttemptReasoningText,
  extractAttemptReasoningTimeSpan,
  joinTexts,
  parseLiveDeltaText,
  parseLiveFrameId,
  parseLiveReasoningFrameTime,
  parseLiveReasoningText,
  type ReasoningTimeSpan,
} from './adapter.ts';
import type { ProjectionBatch, SkippedReason } from './projectedEvents.ts';
import { findTextChange, incrementCount, type SessionFold } from './sessionFold.ts';
import type { TurnRecord } from './state.ts';

/** An opinion up to this length is replaced by any later text, however short. */
const MIN_OPINION_LENGTH = 1000;

export function applyLiveDeltaFrame(fold: SessionFold, frame: unknown): ProjectionBatch {
  const text = parseLiveDeltaText(frame);
  if (text === null) return skipDelta(fold, 'empty-live-delta');
  const turn = fold.runningTurn();
  if (turn === null) {
    fold.log('warn', 'live-delta-without-running-turn', 'live delta frame dropped: no running turn');
    return skipDelta(fold, 'no-running-turn');
  }
  const frameId = parseLiveFrameId(frame);
  const sourceKey =
    frameId === null ? `live:turn:${turn.turnNumber}:delta:${turn.liveDeltaCount}` : `live:frame:${frameId}`;
  return fold.processOnce(sourceKey, () => {
    const isAfterDelegation = endDelegatedAnswer(fold, turn);
    if (isAfterDelegation) beginStep(fold, turn, text);
    else if (isStepSettled(turn)) return skipDelta(fold, 'final-text-already-projected').skippedReason;
    else if (turn.finalTextProjected) beginStep(fold, turn, text);
    else {
      turn.liveDeltaText += text;
      fold.emitLiveAnswer('delta', turn.turnId, text);
    }
    turn.liveDeltaCount += 1;
  });
}

export interface DelegationDelta {
  readonly taskId: string;
  readonly sequence: number;
  readonly text: string;
  /** The task's whole text so far, including `text`. Needed if an earlier part was missed. */
  readonly textSoFar?: string;
}

/**
 * Shows the text that a delegated task is writing. The task's text replaces what the model has written before. When the
 * model writes again, the model's text replaces the task's text.
 */
export function applyDelegationDelta(
  fold: SessionFold,
  { taskId, sequence, text, textSoFar }: DelegationDelta,
): ProjectionBatch {
  const turn = fold.runningTurn();
  if (!isFilled(text)) return skipDelta(fold, 'empty-live-delta');
  if (turn === null) return skipDelta(fold, 'no-running-turn');
  return fold.processOnce(`live:frame:cloud-delegate:${taskId}:${sequence}`, () => {
    const { delegatedAnswer } = fold;
    const isShown = delegatedAnswer?.turnId === turn.turnId && delegatedAnswer.taskId === taskId;
    const isNothingMissing =
      textSoFar === undefined || turn.liveDeltaText.length + text.length === textSoFar.length;
    if (isShown && isNothingMissing) {
      turn.liveDeltaText += text;
      fold.emitLiveAnswer('delta', turn.turnId, text);
    } else beginStep(fold, turn, textSoFar ?? text);
    fold.delegatedAnswer = { turnId: turn.turnId, taskId };
    turn.liveDeltaCount += 1;
  });
}

/** Marks the answer as written by the model from now on. Returns true if a delegated task has written it until now. */
function endDelegatedAnswer(fold: SessionFold, turn: TurnRecord): boolean {
  const isDelegated = fold.delegatedAnswer?.turnId === turn.turnId;
  fold.delegatedAnswer = null;
  return isDelegated;
}

function skipDelta(fold: SessionFold, skippedReason: SkippedReason): ProjectionBatch {
  fold.state.liveDeltaSkipCount += 1;
  return { events: [], skippedReason };
}

/** True if the step's final text has arrived and no new step has begun. Live text that still arrives is too late. */
function isStepSettled(turn: TurnRecord): boolean {
  return turn.finalTextProjected && !turn.nextLiveDeltaReplaces;
}

function beginStep(fold: SessionFold, turn: TurnRecord, text: string): void {
  const isFirstText = turn.liveDeltaText === '' && !turn.finalTextProjected;
  turn.finalTextProjected = false;
  turn.nextLiveDeltaReplaces = false;
  turn.liveDeltaText = text;
  fold.emitLiveAnswer(isFirstText ? 'delta' : 'replace', turn.turnId, text);
}

/** Handles the final text of a step, which completes or replaces the live text. */
export function handleAssistantMessage(fold: SessionFold, event: DshWireDurableEvent): void {
  const turn = fold.runningTurn();
  if (turn === null) {
    const message = `assistant/message at durable seq ${event.seq} has no running turn`;
    fold.log('warn', 'assistant-message-without-running-turn', message, event);
    return;
  }
  const finalText = extractAssistantFinalText(event.data);
  if (finalText === null) {
    incrementCount(fold.state.ignoredKnownEventCounts, 'assistant/message(no-text)');
    fold.log('info', 'assistant-message-no-text', 'assistant/message carried no text part', event);
    return;
  }
  const text = replaceMarkersByNames(finalText);
  if (!isTooShortToReplace(fold.opinion, text)) {
    fold.opinion = text;
    fold.hasTextAfterOpinion = false;
  } else if (!isBlank(text)) fold.hasTextAfterOpinion = true;
  const isNewStep = endDelegatedAnswer(fold, turn) || turn.finalTextProjected;
  turn.finalTextProjected = true;
  if (isNewStep) {
    const message = `turn ${turn.turnId} received a later step final text; projecting answer.replace`;
    fold.log('info', 'assistant-message-new-step', message, event);
    turn.liveDeltaText = text;
    fold.emitText('answer', 'replace', turn.turnId, text);
    return;
  }
  const change = findTextChange(fold.shownAnswer, text);
  if (change === null) return;
  if (change.mode === 'replace') {
    fold.state.finalTextMismatchCount += 1;
    const message = `live delta text diverges from durable final text in turn ${turn.turnId}; projecting answer.replace`;
    fold.log('warn', 'final-text-mismatch', message, event);
    turn.liveDeltaText = text;
  }
  fold.emitText('answer', change.mode, turn.turnId, change.text);
}

/** True if a long opinion is followed by a much shorter text, which is probably a remark about the opinion. */
function isTooShortToReplace(opinion: string, text: string): boolean {
  return opinion.length > MIN_OPINION_LENGTH && opinion.length >= 4 * text.length;
}

/**
 * Adds the opinion before a short last remark. Models often write a long opinion, save it as a file, and then only say
 * that it is complete. The text of a delegated task stays as it is, because the user has paid for it.
 */
export function restoreOpinion(fold: SessionFold, { turnId }: TurnRecord): void {
  const { opinion, shownAnswer, delegatedAnswer } = fold;
  if (delegatedAnswer?.turnId !== turnId && isTooShortToReplace(opinion, shownAnswer))
    fold.emitText('answer', 'replace', turnId, `${opinion}\n\n${shownAnswer}`);
}

export function applyLiveReasoningFrame(fold: SessionFold, frame: unknown): ProjectionBatch {
  const text = parseLiveReasoningText(frame);
  if (text === null) return { events: [], skippedReason: 'empty-live-reasoning' };
  const turn = fold.runningTurn();
  if (turn === null) {
    fold.log('warn', 'live-reasoning-without-running-turn', 'live reasoning frame dropped: no running turn');
    return { events: [], skippedReason: 'no-running-turn' };
  }
  const frameId = parseLiveFrameId(frame);
  const sourceKey =
    frameId === null
      ? `live:reasoning:turn:${turn.turnNumber}:delta:${turn.liveReasoningCount}`
      : `live:reasoning:frame:${frameId}`;
  return fold.processOnce(sourceKey, () => {
    turn.liveReasoningText += text;
    fold.unconfirmedReasoning += text;
    turn.liveReasoningCount += 1;
    fold.emitText('thinking', 'delta', turn.turnId, text);
    noteReasoningTime(turn, spanOfFrame(frame));
  });
}

/**
 * Completes or corrects the live reasoning with the reasoning that the engine has stored for an attempt. The reasoning
 * of earlier attempts stays.
 */
export function handleAttemptReasoning(fold: SessionFold, data: unknown): void {
  const turn = fold.runningTurn();
  const reasoning = extractAttemptReasoningText(data);
  if (turn === null || reasoning === null) return;
  noteReasoningTime(turn, extractAttemptReasoningTimeSpan(data));
  showReasoning(fold, turn, reasoning);
  turn.durableReasoningText = turn.liveReasoningText;
  fold.unconfirmedReasoning = '';
}

/** Shows the reasoning that the engine has stored, followed by the given reasoning. */
function showReasoning(fold: SessionFold, turn: TurnRecord, reasoning: string): void {
  const change = findTextChange(fold.unconfirmedReasoning, reasoning);
  fold.unconfirmedReasoning = reasoning;
  turn.liveReasoningText = turn.durableReasoningText + reasoning;
  if (change === null) return;
  const text = change.mode === 'delta' ? change.text : turn.liveReasoningText;
  fold.emitText('thinking', change.mode, turn.turnId, text);
}

function spanOfFrame(frame: unknown): ReasoningTimeSpan | null {
  const time = parseLiveReasoningFrameTime(frame);
  return time === null ? null : { firstMs: time, lastMs: time };
}

function noteReasoningTime(turn: TurnRecord, span: ReasoningTimeSpan | null): void {
  turn.reasoningUntimedTail = span === null;
  if (span === null) return;
  turn.reasoningFirstAtMs = Math.min(span.firstMs, turn.reasoningFirstAtMs ?? span.firstMs);
  turn.reasoningLastAtMs = Math.max(span.lastMs, turn.reasoningLastAtMs ?? span.lastMs);
}

/**
 * Applies what the running model call has written so far, after the follow stream was opened again. A part of this text
 * is already shown, so the text is compared with the shown text instead of appended.
 */
export function reconcileLiveBaseline(fold: SessionFold, entries: readonly unknown[]): ProjectionBatch {
  const turn = fold.runningTurn();
  if (turn === null) return { events: [], skippedReason: 'no-running-turn' };
  return fold.collectEvents(() => {
    reconcileAnswer(fold, turn, joinTexts(entries.map(parseLiveDeltaText)));
    const reasoning = joinTexts(entries.map(parseLiveReasoningText));
    if (reasoning === null) return;
    showReasoning(fold, turn, reasoning);
    for (const entry of entries)
      if (parseLiveReasoningText(entry) !== null) noteReasoningTime(turn, spanOfFrame(entry));
  });
}

function reconcileAnswer(fold: SessionFold, turn: TurnRecord, answer: string | null): void {
  if (isStepSettled(turn)) return;
  if (answer === null) {
    // The running attempt hasn't written any answer yet. If an answer is shown for this step, it comes from a failed
    // attempt or a delegated task, so new text must replace it.
    turn.finalTextProjected ||= turn.liveDeltaText !== '';
    turn.nextLiveDeltaReplaces = turn.finalTextProjected;
    return;
  }
  endDelegatedAnswer(fold, turn);
  if (turn.finalTextProjected) {
    beginStep(fold, turn, answer);
    return;
  }
  const change = findTextChange(turn.liveDeltaText, answer);
  turn.liveDeltaText = answer;
  if (change !== null) fold.emitLiveAnswer(change.mode, turn.turnId, change.text);
}
