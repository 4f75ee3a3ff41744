// What the projector remembers about a session: its turns, the inputs that were already processed, and some counters.
// Also exports and restores this state.
import { isOneOf, TURN_TERMINAL_STATUSES, type TurnStatus } from '#shared/protocol/index.ts';
import { isBoolean, isText, optional, type ValueRule } from '#shared/recordShape.ts';
import { isFilled, isListOf, isRecord, isWholeNumber } from '#shared/simpleValues.ts';
import { parseMaybeJson } from './adapter.ts';
import { buildTurnId, isValidTurnNumber } from './turnId.ts';

export const INITIAL_NEXT_SEQ = 1;
export const INITIAL_DURABLE_CURSOR = -1;

export interface TokenUsage {
  readonly promptTokens: number;
  readonly completionTokens: number;
  readonly totalTokens: number;
}

export interface TurnRecord {
  readonly turnNumber: number;
  readonly turnId: string;
  status: TurnStatus;
  /** Live answer text of the current step. It may still contain markers. */
  liveDeltaText: string;
  /**
   * True once the final answer of the current step has arrived. Newer text doesn't continue this answer but replaces
   * it.
   */
  finalTextProjected: boolean;
  /** True if the next live answer text begins a new step and replaces the answer. */
  nextLiveDeltaReplaces: boolean;
  liveDeltaCount: number;
  liveReasoningText: string;
  liveReasoningCount: number;
  /** The reasoning that the engine has already stored. `liveReasoningText` may be longer. */
  durableReasoningText: string;
  reasoningFirstAtMs: number | null;
  reasoningLastAtMs: number | null;
  /** True if the latest piece of reasoning had no timestamp. */
  reasoningUntimedTail: boolean;
  usage?: TokenUsage;
  failureCode?: string;
  failureMessage?: string;
}

export interface PromptTurnAssociation {
  readonly requestId: string;
  readonly turnNumber: number;
}

export interface ProjectionState {
  readonly sessionId: string;
  nextSeq: number;
  readonly processedSourceSeqs: Map<string, number>;
  /** The highest `seq` of the engine's stored events so far. */
  durableCursor: number;
  currentTurnNumber: number;
  currentTurnId: string | null;
  readonly turns: TurnRecord[];
  readonly promptTurnAssociations: PromptTurnAssociation[];
  /** Submitted prompts whose turn has not started, oldest first. */
  readonly pendingPromptRequestIds: string[];
  readonly promptMessageTurns: Map<string, number>;
  sessionCreatedProjected: boolean;
  /** Tool ids by call id. */
  readonly toolCalls: Map<string, string>;
  liveDeltaSkipCount: number;
  readonly ignoredKnownEventCounts: Map<string, number>;
  readonly unknownEventCounts: Map<string, number>;
  finalTextMismatchCount: number;
  presentedEventCount: number;
}

/** A copy of the state with plain objects instead of maps, so that it can be written as JSON. */
export type ExportedProjectionState = {
  readonly [Key in keyof ProjectionState]: ProjectionState[Key] extends Map<string, infer Value>
    ? Readonly<Record<string, Value>>
    : ProjectionState[Key];
};

export function createInitialProjectionState(sessionId: string): ProjectionState {
  return {
    sessionId,
    nextSeq: INITIAL_NEXT_SEQ,
    processedSourceSeqs: new Map(),
    durableCursor: INITIAL_DURABLE_CURSOR,
    currentTurnNumber: 0,
    currentTurnId: null,
    turns: [],
    promptTurnAssociations: [],
    pendingPromptRequestIds: [],
    promptMessageTurns: new Map(),
    sessionCreatedProjected: false,
    toolCalls: new Map(),
    liveDeltaSkipCount: 0,
    ignoredKnownEventCounts: new Map(),
    unknownEventCounts: new Map(),
    finalTextMismatchCount: 0,
    presentedEventCount: 0,
  };
}

export function createTurnRecord(turnNumber: number, turnId: string): TurnRecord {
  return {
    turnNumber,
    turnId,
    status: 'running',
    liveDeltaText: '',
    finalTextProjected: false,
    nextLiveDeltaReplaces: false,
    liveDeltaCount: 0,
    liveReasoningText: '',
    liveReasoningCount: 0,
    durableReasoningText: '',
    reasoningFirstAtMs: null,
    reasoningLastAtMs: null,
    reasoningUntimedTail: false,
  };
}

export function failTurn(turn: TurnRecord, code: string, message: string): void {
  turn.status = 'failed';
  turn.failureCode = code;
  turn.failureMessage = message;
}

export function exportProjectionState(state: ProjectionState): ExportedProjectionState {
  const copy = Object.entries(state).map(([key, value]) => [
    key,
    value instanceof Map ? Object.fromEntries(value) : structuredClone(value),
  ]);
  return Object.fromEntries(copy);
}

/**
 * Restores a state from an exported state or its JSON text. Returns null if the state is invalid or belongs to another
 * session.
 */
export function restoreProjectionState(
  exported: unknown,
  expectedSessionId?: string,
): ProjectionState | null {
  const copy = parseMaybeJson(exported);
  if (!isRecord(copy) || !isFilled(copy.sessionId)) return null;
  const { sessionId } = copy;
  if (expectedSessionId !== undefined && sessionId !== expectedSessionId) return null;
  const state: Record<string, unknown> = { ...createInitialProjectionState(sessionId) };
  for (const [key, restore] of Object.entries(RESTORE_BY_KEY)) {
    const value = restore(copy[key], sessionId);
    if (value === undefined) return null;
    state[key] = value;
  }
  return state as unknown as ProjectionState;
}

/** Returns the restored value of a field, or undefined if the exported value is invalid. */
type RestoreMember = (value: unknown, sessionId: string) => unknown;

const isCount: ValueRule = (value) => isWholeNumber(value, 0);

const RESTORE_BY_KEY: Readonly<Record<Exclude<keyof ProjectionState, 'sessionId'>, RestoreMember>> = {
  nextSeq: restoreIf((value) => isWholeNumber(value, 1)),
  processedSourceSeqs: restoreMap((value) => isWholeNumber(value)),
  durableCursor: restoreIf((value) => isWholeNumber(value)),
  currentTurnNumber: restoreIf(isCount),
  currentTurnId: (value) => (isText(value) ? value : null),
  turns: (value, sessionId) => restoreList(value, (turn) => restoreTurnRecord(turn, sessionId) ?? undefined),
  promptTurnAssociations: (value) =>
    restoreList(value, (entry) =>
      isRecord(entry) && isText(entry.requestId) && isValidTurnNumber(entry.turnNumber)
        ? { requestId: entry.requestId, turnNumber: entry.turnNumber }
        : undefined,
    ),
  pendingPromptRequestIds: (value) => (isListOf(value, isText) ? [...value] : undefined),
  promptMessageTurns: restoreMap((value) => isWholeNumber(value)),
  sessionCreatedProjected: restoreIf(isBoolean),
  toolCalls: restoreMap(isText),
  liveDeltaSkipCount: restoreIf(isCount),
  ignoredKnownEventCounts: restoreMap((value) => isWholeNumber(value)),
  unknownEventCounts: restoreMap((value) => isWholeNumber(value)),
  finalTextMismatchCount: restoreIf((value) => isWholeNumber(value)),
  presentedEventCount: (value = 0) => restoreIf(isCount)(value, ''),
};

function restoreIf(isValid: ValueRule): RestoreMember {
  return (value) => (isValid(value) ? value : undefined);
}

function restoreMap(isValid: ValueRule): RestoreMember {
  return (value) =>
    isRecord(value) && Object.values(value).every(isValid) ? new Map(Object.entries(value)) : undefined;
}

function restoreList(value: unknown, restore: (entry: unknown) => unknown): unknown[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const entries = value.map(restore);
  return entries.includes(undefined) ? undefined : entries;
}

const isTimeOrNull: ValueRule = (value) => value === null || isWholeNumber(value, 0);

const TURN_FIELD_RULES: Readonly<Record<string, ValueRule>> = {
  status: (value) => value === 'running' || isOneOf(value, TURN_TERMINAL_STATUSES),
  liveDeltaText: isText,
  finalTextProjected: isBoolean,
  nextLiveDeltaReplaces: optional(isBoolean),
  liveDeltaCount: isCount,
  liveReasoningText: optional(isText),
  liveReasoningCount: optional(isCount),
  durableReasoningText: optional(isText),
  reasoningFirstAtMs: optional(isTimeOrNull),
  reasoningLastAtMs: optional(isTimeOrNull),
  reasoningUntimedTail: optional(isBoolean),
  usage: optional(
    (value) =>
      isRecord(value) && [value.promptTokens, value.completionTokens, value.totalTokens].every(isCount),
  ),
  failureCode: optional(isText),
  failureMessage: optional(isText),
};

export function restoreTurnRecord(exported: unknown, sessionId: string): TurnRecord | null {
  if (!isRecord(exported) || !isValidTurnNumber(exported.turnNumber)) return null;
  const turnId = buildTurnId(sessionId, exported.turnNumber);
  if (turnId === null || exported.turnId !== turnId) return null;
  const turn: Record<string, unknown> = { ...createTurnRecord(exported.turnNumber, turnId) };
  for (const [key, isValid] of Object.entries(TURN_FIELD_RULES)) {
    if (!isValid(exported[key])) return null;
    if (exported[key] !== undefined) turn[key] = structuredClone(exported[key]);
  }
  return turn as unknown as TurnRecord;
}
