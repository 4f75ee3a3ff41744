// Reads the thinking of finished turns from the stored events of a session, for a page that opens the session again.
// For each turn with thinking, the page gets the end of the turn once more, with the thinking.
import { sanitizeDshThinkingText } from '#shared/messageProjection.ts';
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import { type DshProjectedEventDto, isTurnEnd } from '#shared/protocol/eventFields.ts';
import { ERROR_CODES, type TurnTerminalStatus } from '#shared/protocol/index.ts';
import { cutText, isRecord, isWholeNumber } from '#shared/simpleValues.ts';
import {
  type DshWireDurableEvent,
  extractAttemptReasoningText,
  parseWireDurableEvent,
  withParsedStream,
} from './adapter.ts';
import { mapDshErrorCodeToProduct } from './errorCodes.ts';
import { isFailureCode } from './projectedEventDto.ts';
import { createEventProjector } from './projection.ts';
import type { TurnRecord } from './state.ts';

/**
 * Added to a message's `seq` when its content is also processed as an attempt. With the same `seq`, the attempt would
 * be ignored as a repeated event.
 */
export const RESTORE_THINKING_ATTEMPT_SEQ_OFFSET = 1_000_000_000;
/**
 * The numbers of restored events begin after this one, so that they differ from the numbers of live events and of
 * events about saved files.
 */
export const RESTORE_THINKING_SEQ_BASE = 2_100_000_000;

export interface RestoredThinkingTurn {
  readonly turnId: string;
  readonly turnNumber: number;
  readonly status: TurnTerminalStatus;
  readonly thinkingText: string;
  readonly thinkingElapsedMs?: number;
  readonly failureCode?: string;
  readonly failureMessage?: string;
}

export interface RestoredThinkingInput {
  readonly sessionId: string;
  /** The engine's stored events, oldest first. */
  readonly records: readonly unknown[];
  /** The number of the first turn that starts in the records. The default is 1. */
  readonly firstTurnNumber?: number;
}

export function replayRestoredThinkingTurns({
  sessionId,
  records,
  firstTurnNumber,
}: RestoredThinkingInput): RestoredThinkingTurn[] {
  const projector = createEventProjector({ sessionId });
  if (firstTurnNumber !== undefined) projector.numberTurnsFrom(firstTurnNumber);
  const elapsedByTurn = new Map<string, number>();
  const stepsWithAttempt = new Set<string>();

  function apply(event: DshWireDurableEvent): void {
    for (const projected of projector.applyDurableEvent(event).events)
      if (isTurnEnd(projected) && projected.thinkingElapsedMs !== undefined)
        elapsedByTurn.set(projected.turnId, projected.thinkingElapsedMs);
  }

  for (const event of records.map(parseWireDurableEvent)) {
    if (event === null) continue;
    if (event.type !== 'assistant/attempt' && event.type !== 'assistant/message') {
      apply(event);
      continue;
    }
    const data = withParsedStream(event.data);
    apply({ ...event, data });
    if (extractAttemptReasoningText(data) === null) continue;
    const stepKey = stepKeyOf(data);
    if (event.type === 'assistant/attempt') {
      if (stepKey !== null) stepsWithAttempt.add(stepKey);
    } else if (stepKey === null || !stepsWithAttempt.has(stepKey)) {
      // No earlier attempt is known to contain the reasoning of this step. So process the message as if it were an
      // attempt.
      const seq = event.seq + RESTORE_THINKING_ATTEMPT_SEQ_OFFSET;
      apply({ ...event, data, type: 'assistant/attempt', seq });
    }
  }
  return projector
    .getTurns()
    .map((turn) => toRestoredTurn(turn, elapsedByTurn.get(turn.turnId)))
    .filter((turn) => turn !== null);
}

/** Returns a key for the step to which an event belongs, or null if the event doesn't name its turn and step. */
export function stepKeyOf(data: unknown): string | null {
  return isRecord(data) && isWholeNumber(data.turn, 1) && isWholeNumber(data.step, 1)
    ? `${data.turn}:${data.step}`
    : null;
}

function toRestoredTurn(turn: TurnRecord, thinkingElapsedMs?: number): RestoredThinkingTurn | null {
  const { turnId, turnNumber, status } = turn;
  if (status === 'running') return null;
  const thinkingText = sanitizeDshThinkingText(turn.durableReasoningText);
  if (thinkingText === '' && thinkingElapsedMs === undefined) return null;
  return {
    turnId,
    turnNumber,
    status,
    thinkingText,
    ...(thinkingElapsedMs === undefined ? {} : { thinkingElapsedMs }),
    ...(status === 'failed' && {
      failureCode: turn.failureCode ?? mapDshErrorCodeToProduct(undefined),
      failureMessage: turn.failureMessage ?? '',
    }),
  };
}

export function buildRestoredThinkingEventDtos(
  sessionId: string,
  turns: readonly RestoredThinkingTurn[],
): DshProjectedEventDto[] {
  return turns.map((turn, index) => ({
    seq: RESTORE_THINKING_SEQ_BASE + index + 1,
    sessionId,
    turnId: turn.turnId,
    ...buildEndFields(turn),
    ...(turn.thinkingText === '' ? {} : { thinkingText: turn.thinkingText }),
    ...(turn.thinkingElapsedMs === undefined ? {} : { thinkingElapsedMs: turn.thinkingElapsedMs }),
  }));
}

function buildEndFields({ status, failureCode, failureMessage = '' }: RestoredThinkingTurn) {
  if (status !== 'failed') return { type: `turn.${status}` } as const;
  return {
    type: 'turn.failed',
    code: restoreFailureCodeOf(failureCode),
    message: cutText(failureMessage, DSH_BRIDGE_LIMITS.maxProjectedEventTextLength),
  } as const;
}

export function restoreFailureCodeOf(code: unknown): string {
  return isFailureCode(code) ? code : ERROR_CODES.MODEL_UPSTREAM_ERROR;
}
