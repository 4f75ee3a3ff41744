// The data of one turn while its events arrive, and the copy of it that the page gets.
import { passageKey } from '../citationGate/gateCitation.ts';
import type { CitationDto } from '../protocol/projectedEvents.ts';
import type { TurnTerminalStatus } from '../protocol/vocabulary.ts';
import { sanitizeTraceText } from '../safeTraceProjection.ts';
import { cutText, isBlank } from '../simpleValues.ts';
import type { ArtifactChip, QuestionCard } from './cards.ts';
import { deriveTurnPhase, type TurnTool } from './phase.ts';
import type { TraceTimeline, TraceTimelineRow } from './traceTimeline.ts';

/** At most this many characters of the thinking are shown. A longer text is cut and ends with …. */
export const DSH_THINKING_TEXT_MAX_LENGTH = 8000;
/**
 * At most this much of the original thinking text is stored, in UTF-16 code units. The limit is higher than that for
 * the shown text, because removing paths and tokens shortens the text.
 */
export const DSH_THINKING_RAW_BUFFER_CAP = 64_000;

export type GateTerminal = 'completed' | 'partial';

interface TurnFields {
  readonly turnId: string;
  status: 'streaming' | TurnTerminalStatus;
  startedAtMs: number | null;
  answerText: string;
  thinkingElapsedMs: number | null;
  gateTerminal: GateTerminal | null;
  noEvidenceNotice: string | null;
  citationGateNotice: string | null;
  /** The answer from the cache. Shown if the engine sends no answer, or only a part of it. */
  restoredAnswerText: string;
  restoredThinkingSteps: readonly string[];
  failureCode: string | null;
  failureMessage: string | null;
  cancelRequested: boolean;
}

export interface DshTurnView extends Readonly<TurnFields> {
  readonly thinkingText: string;
  readonly tools: readonly TurnTool[];
  readonly artifacts: readonly ArtifactChip[];
  readonly questions: readonly QuestionCard[];
  readonly citations: readonly CitationDto[];
  readonly cloudStages: readonly string[];
  readonly traceTimeline: readonly TraceTimelineRow[];
  readonly phaseSummary: string;
  readonly citationsRevealed: boolean;
  readonly answerStarted: boolean;
}

export interface Turn extends TurnFields {
  readonly tools: Map<string, TurnTool>;
  readonly artifacts: Map<string, ArtifactChip>;
  readonly questions: Map<string, QuestionCard>;
  readonly cloudStages: Set<string>;
  readonly traceTimeline: TraceTimeline;
  /** Unlike `answerText`, also contains text that arrived after a request to stop. */
  completeAnswerText: string;
  /** How this turn ended according to the cache. Null if the restored answer may belong to another turn. */
  restoredStatus: TurnFields['status'] | null;
  citations: CitationDto[];
  citationKeys: Set<string>;
  /** The thinking as it arrived. It is sanitized only when `thinkingTextOf` reads it, and not with each event. */
  rawThinkingText: string;
  sanitizedThinkingText: string | null;
}

export function createTurn(turnId: string, initialFields: Partial<Turn>): Turn {
  return {
    turnId,
    status: 'streaming',
    startedAtMs: null,
    answerText: '',
    thinkingElapsedMs: null,
    gateTerminal: null,
    noEvidenceNotice: null,
    citationGateNotice: null,
    restoredAnswerText: '',
    restoredThinkingSteps: [],
    failureCode: null,
    failureMessage: null,
    cancelRequested: false,
    tools: new Map(),
    artifacts: new Map(),
    questions: new Map(),
    cloudStages: new Set(),
    traceTimeline: new Map(),
    completeAnswerText: '',
    restoredStatus: null,
    citations: [],
    citationKeys: new Set(),
    rawThinkingText: '',
    sanitizedThinkingText: null,
    ...initialFields,
  };
}

export function sanitizeDshThinkingText(text: unknown): string {
  return sanitizeTraceText(text, { maxLen: DSH_THINKING_TEXT_MAX_LENGTH, keepNumberSlashes: true });
}

export function writeThinkingText(turn: Turn, text: string, mode: 'append' | 'replace'): void {
  const previousText = mode === 'append' ? turn.rawThinkingText : '';
  turn.rawThinkingText = previousText + cutText(text, DSH_THINKING_RAW_BUFFER_CAP - previousText.length);
  turn.sanitizedThinkingText = null;
}

export function thinkingTextOf(turn: Turn): string {
  turn.sanitizedThinkingText ??= sanitizeDshThinkingText(turn.rawThinkingText);
  return turn.sanitizedThinkingText;
}

/** Appends the citations that the turn does not have yet. */
export function mergeCitations(turn: Turn, citations: readonly CitationDto[]): void {
  for (const citation of citations) {
    const key = passageKey(citation);
    if (turn.citationKeys.has(key)) continue;
    turn.citationKeys.add(key);
    turn.citations.push(structuredClone(citation));
  }
}

export function restoreCitations(turn: Turn, citations: readonly CitationDto[]): void {
  turn.citations = structuredClone([...citations]);
  turn.citationKeys = new Set(citations.map(passageKey));
}

/** Returns a copy: changing it doesn't change the turn. */
export function viewOf(turn: Turn): DshTurnView {
  const tools = [...turn.tools.values()];
  return structuredClone({
    turnId: turn.turnId,
    status: turn.status,
    startedAtMs: turn.startedAtMs,
    answerText: turn.answerText,
    thinkingText: thinkingTextOf(turn),
    thinkingElapsedMs: turn.thinkingElapsedMs,
    gateTerminal: turn.gateTerminal,
    noEvidenceNotice: turn.noEvidenceNotice,
    citationGateNotice: turn.citationGateNotice,
    restoredAnswerText: turn.restoredAnswerText,
    tools,
    artifacts: [...turn.artifacts.values()],
    questions: [...turn.questions.values()],
    citations: turn.citations,
    cloudStages: [...turn.cloudStages],
    traceTimeline: Array.from(turn.traceTimeline.values(), ({ row }) => row),
    restoredThinkingSteps: turn.restoredThinkingSteps,
    failureCode: turn.failureCode,
    failureMessage: turn.failureMessage,
    cancelRequested: turn.cancelRequested,
    phaseSummary: deriveTurnPhase({ ...turn, tools }),
    citationsRevealed: turn.status !== 'streaming',
    answerStarted: !isBlank(turn.answerText),
  });
}
