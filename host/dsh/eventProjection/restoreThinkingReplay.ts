// Recovers the thinking of finished turns from the durable records of a session, as ends of turns that the page
// attaches to what it already shows.
import { sanitizeDshThinkingText } from '../../../src/services/dsh/messageProjection.ts';
import { DSH_BRIDGE_LIMITS } from '../../../src/services/dsh/protocol/bridgeTables.ts';
import { type DshProjectedEventDto, isTurnEnd } from '../../../src/services/dsh/protocol/eventFields.ts';
import { ERROR_CODES, type TurnTerminalStatus } from '../../../src/services/dsh/protocol/index.ts';
import { cutText, isRecord, isWholeNumber } from '../../../src/services/dsh/text.ts';
import {
  type DshWireDurableEvent,
  extractAttemptReasoningText,
  parseStreamField,
  parseWireDurableEvent,
} from './adapter.ts';
import { mapDshErrorCodeToProduct } from './errorCodes.ts';
import { isFailureCode } from './projectedEventDto.ts';
import { createEventProjector } from './projection.ts';
import type { TurnRecord } from './state.ts';

/** Keeps the attempt made from an assistant message apart from the message itself. */
export const RESTORE_THINKING_ATTEMPT_SEQ_OFFSET = 1_000_000_000;
/** Keeps restored records apart from those of a subscription and of committed artifacts. */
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
  /** Durable events in the engine's order. */
  readonly records: readonly unknown[];
  /** The number of the first turn that starts in the records; 1 where nobody says otherwise. */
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
    const data = parseStreamField(event.data);
    apply({ ...event, data });
    if (extractAttemptReasoningText(data) === null) continue;
    const stepKey = stepKeyOf(data);
    if (event.type === 'assistant/attempt') {
      if (stepKey !== null) stepsWithAttempt.add(stepKey);
    } else if (stepKey === null || !stepsWithAttempt.has(stepKey)) {
      // No attempt told this step's reasoning, so the message's own stream is read as one.
      const seq = event.seq + RESTORE_THINKING_ATTEMPT_SEQ_OFFSET;
      apply({ ...event, data, type: 'assistant/attempt', seq });
    }
  }
  return projector
    .getTurns()
    .map((turn) => toRestoredTurn(turn, elapsedByTurn.get(turn.turnId)))
    .filter((turn) => turn !== null);
}

/** Names the step of a turn that an event belongs to. */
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
