// Processes the events that the engine stores. Each supported type has a handler. Events of other types are only
// counted and logged.
import { ENGINE_PRESENT_TOOL } from '../engineProfile/enginePackages.ts';
import {
  type DshWireDurableEvent,
  extractAttemptFailure,
  extractPresentedFiles,
  extractStopReason,
  extractToolCall,
  extractToolResult,
  extractTurnNumber,
  extractUserPrompt,
  isFileWriting,
  parseWireDurableEvent,
  withParsedStream,
} from './adapter.ts';
import { handleAssistantMessage, handleAttemptReasoning, restoreOpinion } from './answerAndThinking.ts';
import { toProductFailure, UPSTREAM_UNKNOWN_ERROR_CODE } from './errorCodes.ts';
import type { ProjectionBatch } from './projectedEvents.ts';
import { incrementCount, NO_TEXT, type SessionFold } from './sessionFold.ts';
import {
  isObservedUnmappedType,
  isSupportedSourceType,
  type SupportedSourceEventType,
} from './sourceEventWhitelist.ts';
import { createTurnRecord, failTurn, type TurnRecord } from './state.ts';
import { buildTurnId } from './turnId.ts';

/**
 * Handlers return nothing. They change the fold's state and report through `fold.emit`, inside the
 * `processOnce` call of `applyDurableEvent`.
 */
type Handler = (fold: SessionFold, event: DshWireDurableEvent) => void;

/**
 * The `Record` over `SupportedSourceEventType` makes the compiler demand a handler for each
 * supported type, so a type added to the whitelist can't be forgotten here.
 */
const HANDLER_BY_TYPE: Readonly<Record<SupportedSourceEventType, Handler>> = {
  'turn/start': handleTurnStart,
  'turn/end': handleTurnEnd,
  'assistant/message': handleAssistantMessage,
  'assistant/attempt': handleAttempt,
  'tool/call': handleToolCall,
  'tool/result': handleToolResult,
  'user/message': handleUserMessage,
  'deliverables/presented': countPresentedEvent,
};

export function applyDurableEvent(fold: SessionFold, raw: unknown): ProjectionBatch {
  const event = parseWireDurableEvent(raw);
  // Without a parsed event there is no `seq`, so the input can neither get a key nor move the
  // cursor. It is logged and dropped before any state changes.
  if (event === null) {
    fold.log('warn', 'durable-event-unparsable', 'durable event dropped: bad shape');
    return { events: [], skippedReason: 'unparsable-durable-event' };
  }
  // The engine's sequence number identifies the event. If the same stored event is delivered
  // twice, both deliveries have the same key, for example `dsh:41`, and the second has no effect.
  const sourceKey = `dsh:${event.seq}`;
  return fold.processOnce(sourceKey, () => {
    // The cursor never moves back: with the cursor at 40, an event with seq 38 leaves it at 40. It
    // is updated before the type is checked, so ignored events advance it too.
    fold.state.durableCursor = Math.max(fold.state.durableCursor, event.seq);
    if (isSupportedSourceType(event.type)) HANDLER_BY_TYPE[event.type](fold, event);
    else countIgnoredEvent(fold, event, sourceKey);
  });
}

/**
 * Keeps two separate tallies. Types known to have no mapping are logged as info, while types that
 * nobody has listed are logged as warnings, because they may show that the engine has changed.
 */
function countIgnoredEvent(fold: SessionFold, event: DshWireDurableEvent, sourceKey: string): void {
  const { state } = fold;
  if (isObservedUnmappedType(event.type)) {
    incrementCount(state.ignoredKnownEventCounts, event.type);
    const message = `skipped known-but-unmapped event ${event.type}`;
    fold.log('info', 'known-event-unmapped', message, event, sourceKey);
  } else {
    incrementCount(state.unknownEventCounts, event.type);
    fold.log('warn', 'unknown-event-skipped', `skipped unknown event ${event.type}`, event, sourceKey);
  }
}

function handleTurnStart(fold: SessionFold, event: DshWireDurableEvent): void {
  const { state } = fold;
  const previous = fold.runningTurn();
  // A turn that is still running doesn't block the new one. It is only logged, and its record
  // keeps its status in `state.turns`, where `applySyntheticTurnFailure` can still find it by its
  // id.
  if (previous !== null) {
    const message = `previous turn ${previous.turnId} still running at durable seq ${event.seq}`;
    fold.log('warn', 'turn-start-with-previous-running', message, event);
  }
  // Turns are numbered by counting starts, not by the engine's index. After turn 2 comes turn 3
  // even if the engine says 5; the difference is only logged.
  const turnNumber = state.currentTurnNumber + 1;
  const turnId = buildTurnId(state.sessionId, turnNumber);
  // This return must stay above the assignments below. A rejected id then uses up neither a turn
  // number nor a waiting prompt.
  if (turnId === null) {
    fold.log('warn', 'turn-id-build-failed', 'buildTurnId rejected inputs; turn.start dropped', event);
    return;
  }
  const engineIndex = extractTurnNumber(event.data);
  if (engineIndex !== null && engineIndex !== turnNumber) {
    const message = `dsh turn index ${engineIndex} != derived turnNumber ${turnNumber}`;
    fold.log('info', 'dsh-turn-index-differs', message, event);
  }
  state.currentTurnNumber = turnNumber;
  state.currentTurnId = turnId;
  state.turns.push(createTurnRecord(turnNumber, turnId));
  // These four fields belong to a single turn. Without the reset, text or an opinion from the
  // previous turn could leak into the new one.
  fold.unconfirmedReasoning = '';
  fold.shownAnswer = '';
  fold.heldBackText = NO_TEXT;
  fold.opinion = '';
  // Takes the oldest waiting request id, which `notePromptSubmitted` has queued. The queue may be
  // empty, and then the turn starts without an association.
  const requestId = state.pendingPromptRequestIds.shift();
  if (requestId !== undefined) state.promptTurnAssociations.push({ requestId, turnNumber });
  fold.emit('turn.started', { turnId, ...(event.time === null ? {} : { startedAtMs: event.time }) });
}

/**
 * Stop reasons that count as a cancellation. The comparison in `handleTurnEnd` is exact, so
 * spelling and case matter.
 */
export const CANCEL_KINDS: readonly string[] = Object.freeze([
  'cancelled',
  'canceled',
  'aborted',
  'interrupt',
  'interrupted',
]);

function handleTurnEnd(fold: SessionFold, event: DshWireDurableEvent): void {
  const turn = fold.currentTurn();
  if (turn === null) {
    const message = `turn/end at durable seq ${event.seq} has no current turn`;
    fold.log('warn', 'turn-end-without-turn', message, event);
    return;
  }
  // The first end of a turn wins. A turn that was already marked as failed by
  // `applySyntheticTurnFailure` isn't reported a second time when the engine's own end arrives.
  if (turn.status !== 'running') {
    const message = `turn ${turn.turnId} already ${turn.status}; late turn/end ignored`;
    fold.log('info', 'turn-terminal-superseded', message, event);
    return;
  }
  const reason = extractStopReason(event.data);
  if (reason === null) {
    const message = 'turn/end reason missing or unparsable; defaulting to completed';
    fold.log('warn', 'turn-end-reason-unparsable', message, event);
  }
  // Must run while the turn is still open, before its final status is set and its last event is
  // emitted.
  restoreOpinion(fold, turn);
  const endFields = { turnId: turn.turnId, ...buildThinkingTime(turn, event.time) };
  if (reason?.kind === 'error') {
    const ownFailure = toProductFailure(reason.errorCode, reason.errorMessage);
    // The engine's own code has priority, then the code that `handleAttempt` stored, then the
    // unknown code. If the turn ends without a code after an attempt failed with `RATE_LIMITED`,
    // the result is `MODEL_RATE_LIMITED`. The message falls back separately.
    const code = reason.errorCode ? ownFailure.code : (turn.failureCode ?? UPSTREAM_UNKNOWN_ERROR_CODE);
    const message = ownFailure.message || (turn.failureMessage ?? '');
    failTurn(turn, code, message);
    fold.emit('turn.failed', { ...endFields, code, message });
  } else {
    // A missing reason or a kind outside `CANCEL_KINDS` counts as completed. The status is also
    // the second half of the event name below, so both must stay in step.
    turn.status = reason !== null && CANCEL_KINDS.includes(reason.kind) ? 'cancelled' : 'completed';
    fold.emit(`turn.${turn.status}`, endFields);
  }
}

/**
 * Measures from the first reasoning to the end of the turn: 1000 and 4500 give 3500. If the end
 * lies before the start, the result is 0. If either time is unknown, the field is left out instead
 * of being reported as 0.
 */
function buildThinkingTime(turn: TurnRecord, endedAtMs: number | null): { thinkingElapsedMs?: number } {
  if (turn.reasoningFirstAtMs === null || endedAtMs === null) return {};
  return { thinkingElapsedMs: Math.max(0, endedAtMs - turn.reasoningFirstAtMs) };
}

/** The error of a failed attempt is shown only if the whole turn fails, because a later attempt may still succeed. */
function handleAttempt(fold: SessionFold, event: DshWireDurableEvent): void {
  const data = withParsedStream(event.data);
  handleAttemptReasoning(fold, data);
  const failure = extractAttemptFailure(data);
  if (failure === null) return;
  const turn = fold.runningTurn();
  if (turn === null) {
    const message = 'assistant/attempt failure stashed without running turn';
    fold.log('info', 'attempt-failure-without-running-turn', message, event);
    return;
  }
  const { code, message } = toProductFailure(failure.code, failure.message);
  // A later failed attempt overwrites these values, so the turn keeps the latest failure.
  // `handleTurnEnd` reads them only for a turn that ends with an error.
  turn.failureCode = code;
  turn.failureMessage = message;
}

function handleToolCall(fold: SessionFold, event: DshWireDurableEvent): void {
  const call = extractToolCall(event.data, event.seq);
  if (call === null) {
    // The suffix keeps unreadable calls apart from plain type names in the same counter map.
    incrementCount(fold.state.ignoredKnownEventCounts, 'tool/call(unparsable)');
    fold.log('info', 'tool-call-unparsable', 'tool/call carried no toolId; skipped', event);
    return;
  }
  const { callId, toolId, summary } = call;
  // A result may lack the tool's id, so `handleToolResult` looks it up here by `callId`.
  fold.state.toolCalls.set(callId, toolId);
  if (isFileWriting(toolId, event.data)) fold.writingCalls.add(callId);
  // One stored event yields both steps, the proposal first, because the engine reports no separate
  // start.
  fold.emit('tool.proposed', { callId, toolId, summary });
  fold.emit('tool.started', { callId, toolId });
}

function handleToolResult(fold: SessionFold, event: DshWireDurableEvent): void {
  const result = extractToolResult(event.data, event.seq);
  if (result === null) {
    incrementCount(fold.state.ignoredKnownEventCounts, 'tool/result(unparsable)');
    fold.log('info', 'tool-result-unparsable', 'tool/result unparsable; skipped', event);
    return;
  }
  const turn = fold.runningTurn();
  if (turn?.finalTextProjected) turn.nextLiveDeltaReplaces = true;
  const { callId, isError, errorCode } = result;
  // Prefers the id in the result, then the one remembered from the call. The last fallback covers
  // a result whose call was never seen or couldn't be read.
  const toolId = result.toolId ?? fold.state.toolCalls.get(callId) ?? 'unknown-tool';
  // `delete` returns true only if the call was registered as writing a file, so this line both
  // tests the mark and removes it.
  const isWriting = fold.writingCalls.delete(callId);
  // Forget the opinion if the tool may have given the model new facts. Presenting or writing a file doesn't. But if the
  // model has written other text since the opinion, the new file may correct the opinion.
  if (isWriting ? fold.hasTextAfterOpinion && !isError : toolId !== ENGINE_PRESENT_TOOL) fold.opinion = '';
  fold.emit('tool.completed', { callId, toolId, isError, ...(errorCode === null ? {} : { errorCode }) });
}

/** Remembers to which turn the prompt belongs. The prompt's text isn't needed. */
function handleUserMessage(fold: SessionFold, event: DshWireDurableEvent): void {
  const { ignoredKnownEventCounts, promptMessageTurns } = fold.state;
  const prompt = extractUserPrompt(event.data);
  const turn = fold.currentTurn();
  if (prompt === null) {
    incrementCount(ignoredKnownEventCounts, 'user/message(non-prompt)');
  } else if (turn === null) {
    const message = `user prompt ${prompt.messageId} arrived before any turn/start`;
    fold.log('warn', 'user-prompt-before-turn', message, event);
  } else if (!promptMessageTurns.has(prompt.messageId)) {
    // The first assignment stays. If the same message id arrives again during a later turn, it
    // remains with the earlier one.
    promptMessageTurns.set(prompt.messageId, turn.turnNumber);
  }
}

/** Checks and counts the event. `subscriptionPipeline.ts` reports the files. */
function countPresentedEvent(fold: SessionFold, event: DshWireDurableEvent): void {
  const presented = extractPresentedFiles(event.data);
  if (presented === null) {
    incrementCount(fold.state.ignoredKnownEventCounts, 'deliverables/presented(unparsable)');
    const message = 'deliverables/presented carried an unparsable body; skipped';
    fold.log('warn', 'presented-unparsable', message, event);
    return;
  }
  // Counts events, not files: one event that presents three files adds 1. A differing turn index
  // below is logged but doesn't undo the count.
  fold.state.presentedEventCount += 1;
  const turn = fold.runningTurn();
  if (turn !== null && presented.turn !== turn.turnNumber) {
    const message = `presented turn index ${presented.turn} != derived turnNumber ${turn.turnNumber}`;
    fold.log('info', 'presented-turn-index-differs', message, event);
  }
}
