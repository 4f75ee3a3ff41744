// Reads a finished turn from the cache. Invalid fields are left out. A turn without a valid id, index or status is
// refused.
import {
  isNonEmptyString,
  isOneOf,
  isTurnTerminalStatus,
  type TurnTerminalStatus,
} from '../protocol/index.ts';
import type { CitationDto } from '../protocol/projectedEvents.ts';
import { isFilled, isRecord } from '../simpleValues.ts';
import type { TurnTool } from './phase.ts';
import {
  restoreCitations,
  sanitizeDshThinkingText,
  type Turn,
  thinkingTextOf,
  writeThinkingText,
} from './turn.ts';

/**
 * Applies after the filter in `readRestoredTerminal`, so invalid entries don't use up places: of
 * 45 steps with 5 blank ones, the 40 valid ones are all kept.
 */
const MAX_THINKING_STEPS = 40;

export interface RestoredTerminalInput {
  readonly status: TurnTerminalStatus;
  /** Place of the turn in the conversation. */
  readonly index: number;
  readonly turnId: string;
  readonly answerText?: string;
  readonly thinkingSteps?: readonly string[];
  readonly citations?: readonly CitationDto[];
  /** The tool calls show whether the turn has looked at files. If it hasn't, an answer about files gets a notice. */
  readonly tools?: readonly TurnTool[];
  readonly thinkingText?: string;
  readonly thinkingElapsedMs?: number;
  readonly citationGateNotice?: string;
  readonly failureCode?: string;
  readonly failureMessage?: string;
}

/**
 * Derived from the reader's return value, so a field added there appears here too. `NonNullable`
 * removes the null that stands for a refused turn.
 */
export type RestoredTerminal = NonNullable<ReturnType<typeof readRestoredTerminal>>;

/**
 * Gives each missing or invalid optional field a fixed empty value: '' for the answer, an empty
 * list, or null. `fillGapsFromRestored` relies on this when it tests for gaps. An elapsed time of
 * -5 becomes 0, but the text '12' becomes null, because numbers in text form aren't converted.
 */
export function readRestoredTerminal(input: unknown) {
  if (!isRecord(input)) return null;
  const { status, index, turnId, thinkingElapsedMs, citationGateNotice } = input;
  if (!isTurnTerminalStatus(status) || !isFilled(turnId)) return null;
  // 0 is a valid place. NaN and Infinity are refused along with negative numbers.
  if (!isFiniteNumber(index) || index < 0) return null;
  // Failure details are kept only for a failed turn. A message stored with any other status is
  // dropped.
  const hasFailed = status === 'failed';
  return {
    status,
    index,
    turnId,
    answerText: textOrNull(input.answerText) ?? '',
    thinkingSteps: validEntriesOf(input.thinkingSteps, isNonEmptyString).slice(0, MAX_THINKING_STEPS),
    citations: validEntriesOf(input.citations, isTitledCitation),
    tools: validEntriesOf(input.tools, isTurnTool),
    thinkingText: sanitizeDshThinkingText(input.thinkingText),
    thinkingElapsedMs: isFiniteNumber(thinkingElapsedMs) ? Math.max(0, thinkingElapsedMs) : null,
    citationGateNotice: isNonEmptyString(citationGateNotice) ? citationGateNotice : null,
    failureCode: hasFailed ? textOrNull(input.failureCode) : null,
    failureMessage: hasFailed ? textOrNull(input.failureMessage) : null,
  };
}

/** Adds data from the cache that the turn lacks. Returns true if anything was added. */
export function fillGapsFromRestored(turn: Turn, restored: RestoredTerminal): boolean {
  // All five gaps are determined before the first write. Once a field is filled, the same test
  // would give false, and the return value would no longer report the change.
  const hasNewSteps = turn.restoredThinkingSteps.length === 0 && restored.thinkingSteps.length > 0;
  const hasNewCitations = turn.citations.length === 0 && restored.citations.length > 0;
  // Compares sanitized text, so a turn whose raw thinking is sanitized down to nothing also counts
  // as having none. Testing the cached text first avoids sanitizing when there is nothing to add.
  const hasNewThinking = restored.thinkingText !== '' && thinkingTextOf(turn) === '';
  const hasNewElapsedTime = turn.thinkingElapsedMs === null && restored.thinkingElapsedMs !== null;
  const hasNewNotice = turn.citationGateNotice === null && restored.citationGateNotice !== null;
  if (hasNewSteps) turn.restoredThinkingSteps = restored.thinkingSteps;
  // Also rebuilds `citationKeys`. If only the list were assigned, `mergeCitations` would later
  // append the restored passages a second time.
  if (hasNewCitations) restoreCitations(turn, restored.citations);
  // Goes through the writer because it also resets the stored sanitized text. Otherwise
  // `thinkingTextOf` would keep returning the empty text that it has just computed.
  if (hasNewThinking) writeThinkingText(turn, restored.thinkingText, 'replace');
  if (hasNewElapsedTime) turn.thinkingElapsedMs = restored.thinkingElapsedMs;
  if (hasNewNotice) turn.citationGateNotice = restored.citationGateNotice;
  return hasNewSteps || hasNewCitations || hasNewThinking || hasNewElapsedTime || hasNewNotice;
}

function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}

function validEntriesOf<T>(list: unknown, isEntry: (entry: unknown) => entry is T): T[] {
  // Invalid entries are dropped one by one, so a single bad entry doesn't cost the whole list.
  // Anything that isn't an array counts as empty.
  return Array.isArray(list) ? list.filter(isEntry) : [];
}

function isTurnTool(value: unknown): value is TurnTool {
  return (
    isRecord(value) &&
    isFilled(value.callId) &&
    isFilled(value.toolId) &&
    isOneOf(value.phase, ['running', 'completed', 'failed'])
  );
}

function isTitledCitation(value: unknown): value is CitationDto {
  return isRecord(value) && isFilled(value.document_title);
}
