// Folds the projected events of one session into a view of each turn: answer, thinking, tool calls, citations,
// questions, how it ended and what to say about it. The page shows these views.
import { turnIdOfSources } from '../citationGate/repairCalls.ts';
import { MISSING_FILES_NOTICE_START } from '../protocol/bridgeTables.ts';
import {
  type DshProjectedEventDto,
  isTurnEnd,
  type ProjectedEventType,
  type TurnEndType,
} from '../protocol/eventFields.ts';
import {
  applySessionEvent,
  artifactKeyOf,
  createInitialSessionEventState,
  isNonEmptyString,
  type TurnTerminalStatus,
} from '../protocol/index.ts';
import { isDshProjectedEventDto } from '../protocol/projectedEvents.ts';
import { type ArtifactChip, copyQuestionCard, toArtifactChip } from './cards.ts';
import { fillGapsFromRestored, readRestoredTerminal } from './restoredTerminal.ts';
import { settleRunningTraceEntries, upsertTraceEntry } from './traceTimeline.ts';
import {
  createTurn,
  type DshTurnView,
  mergeCitations,
  restoreCitations,
  type Turn,
  viewOf,
  writeThinkingText,
} from './turn.ts';
import { detectUnevidencedWorkspaceAnswer, type EvidenceSignal } from './workspaceEvidence.ts';

/** Marks finished turns from a cache, each of which gives its place to the real turn when that is replayed. */
export const DSH_RESTORED_TURN_ID_PREFIX = 'restored:';
export const DSH_NO_EVIDENCE_AUDIT_TYPE = 'no-evidence-answer-replaced';
export const DSH_NO_EVIDENCE_ANSWER_NOTICE =
  '本回答基于对话上下文生成，本轮未打开文件核对；需要精确内容可让助手读取文件后确认。';

export interface NoEvidenceAuditRecord {
  readonly type: typeof DSH_NO_EVIDENCE_AUDIT_TYPE;
  readonly turnId: string;
  readonly signals: readonly EvidenceSignal[];
}

export interface DshMessageProjectionOptions {
  readonly sessionId: string;
  /** Gives milliseconds, from which the duration of tool calls is told. */
  readonly traceClock?: () => number;
  readonly auditSink?: (record: NoEvidenceAuditRecord) => void;
  /** For delegated tasks that were first heard of in an earlier projection. */
  readonly turnOfTask?: (taskId: string) => string | undefined;
}

export type DshMessageProjection = ReturnType<typeof createDshMessageProjection>;

type TurnTextEvent = DshProjectedEventDto<
  'answer.delta' | 'answer.replace' | 'thinking.delta' | 'thinking.replace'
>;
type ToolEvent = DshProjectedEventDto<'tool.proposed' | 'tool.started' | 'tool.completed'>;

const STATUS_AFTER_END = {
  'turn.completed': 'completed',
  'turn.failed': 'failed',
  'turn.cancelled': 'cancelled',
} as const satisfies { readonly [Type in TurnEndType]: TurnTerminalStatus };

export function isRestoredTurnId(turnId: unknown): boolean {
  return typeof turnId === 'string' && turnId.startsWith(DSH_RESTORED_TURN_ID_PREFIX);
}

export function createDshMessageProjection({
  sessionId,
  traceClock = Date.now,
  auditSink,
  turnOfTask,
}: DshMessageProjectionOptions) {
  const turns: Turn[] = [];
  const artifacts = new Map<string, ArtifactChip>();
  const audits: NoEvidenceAuditRecord[] = [];
  /** In which turn each delegated task was first heard of. */
  const turnIdByTask = new Map<string, string>();
  /** Of the turns that nobody has got hold of since. */
  const viewByTurn = new WeakMap<Turn, DshTurnView>();
  let sessionEvents = createInitialSessionEventState(sessionId);
  let consumedCount = 0;

  function apply(event: unknown): boolean {
    if (!isDshProjectedEventDto(event)) return false;
    // Refused before its number is taken, so that it counts when it comes again after the turn's start.
    if (isTurnEnd(event) && turnOf(event.turnId) === undefined) return false;
    const outcome = applySessionEvent(sessionEvents, event);
    if (!outcome.accepted) return false;
    sessionEvents = outcome.state;
    consumedCount += 1;
    applyAccepted(event);
    return true;
  }

  const eventHandlers: {
    readonly [Type in ProjectedEventType]: (event: DshProjectedEventDto<Type>) => void;
  } = {
    'session.created': ignore,
    'approval.requested': ignore,
    'turn.started': handleTurnStart,
    'answer.delta': handleText,
    'answer.replace': handleText,
    'thinking.delta': handleText,
    'thinking.replace': handleText,
    'tool.proposed': upsertTool,
    'tool.started': upsertTool,
    'tool.completed': upsertTool,
    'turn.completed': handleTurnEnd,
    'turn.failed': handleTurnEnd,
    'turn.cancelled': handleTurnEnd,
    'artifact.created': ({ artifact }) => {
      const chip = toArtifactChip(artifact);
      for (const chips of [artifacts, currentTurn()?.artifacts])
        if (chips && !chips.has(artifactKeyOf(chip))) chips.set(artifactKeyOf(chip), chip);
    },
    'citations.attached': ({ taskId, citations }) => {
      const turn = turnOf(turnIdOfSources(taskId)) ?? currentTurn();
      if (turn) mergeCitations(turn, citations);
    },
    'question.requested': (event) => {
      const cards = currentTurn()?.questions;
      if (cards && !cards.has(event.questionId)) cards.set(event.questionId, copyQuestionCard(event));
    },
    'cloud.progress': (event) => {
      // A task may go on after its turn, while the next one runs.
      const turn = turnOf(turnIdByTask.get(event.taskId) ?? turnOfTask?.(event.taskId)) ?? currentTurn();
      if (!turn) return;
      turnIdByTask.set(event.taskId, turn.turnId);
      upsertTrace(turn, event);
      if (turn.status !== 'streaming') settleRunningTraceEntries(turn.traceTimeline, 'done', traceClock);
      turn.cloudStages.add(event.title);
    },
  };

  function applyAccepted<Type extends ProjectedEventType>(event: DshProjectedEventDto<Type>): void {
    eventHandlers[event.type as Type](event);
  }

  /** Whoever changes a turn gets it from here or from the next two. */
  function turnOf(turnId: unknown): Turn | undefined {
    return dropCachedView(turns.findLast((turn) => turn.turnId === turnId));
  }

  function streamingTurn(): Turn | undefined {
    return dropCachedView(turns.findLast((turn) => turn.status === 'streaming'));
  }

  /** The turn to which an event belongs that names none. */
  function currentTurn(): Turn | undefined {
    return streamingTurn() ?? dropCachedView(turns.at(-1));
  }

  function dropCachedView(turn: Turn | undefined): Turn | undefined {
    if (turn) viewByTurn.delete(turn);
    return turn;
  }

  function currentViewOf(turn: Turn): DshTurnView {
    const view = viewByTurn.get(turn) ?? viewOf(turn);
    viewByTurn.set(turn, view);
    return view;
  }

  function handleTurnStart({ turnId, startedAtMs }: DshProjectedEventDto<'turn.started'>): void {
    if (turnOf(turnId) !== undefined) return;
    const index = findIndexFor(turnId);
    const placeholder = turns[index];
    const isOwnPlaceholder = placeholder?.turnId === DSH_RESTORED_TURN_ID_PREFIX + turnId;
    turns[index] = createTurn(turnId, {
      startedAtMs: startedAtMs ?? null,
      citationGateNotice: isOwnPlaceholder ? removeMissingFileLines(placeholder.citationGateNotice) : null,
      restoredAnswerText: placeholder?.answerText ?? '',
      restoredThinkingSteps: placeholder?.restoredThinkingSteps ?? [],
      restoredStatus: isOwnPlaceholder ? placeholder.status : null,
      // Its first calls may not be told again.
      tools: new Map(isOwnPlaceholder ? placeholder.tools : []),
    });
    restoreCitations(turns[index], placeholder?.citations ?? []);
  }

  /**
   * Where a new turn goes: onto its own placeholder, else onto the one that its number points at, or behind all where
   * that lies beyond them. One without a number goes behind the last real turn, where either the next placeholder
   * stands or nothing.
   */
  function findIndexFor(turnId: string): number {
    const placeholderIndex = turns.findIndex((turn) => turn.turnId === DSH_RESTORED_TURN_ID_PREFIX + turnId);
    if (placeholderIndex !== -1) return placeholderIndex;
    const indexFromNumber = Number(/:turn:([0-9]+)$/.exec(turnId)?.[1]) - 1;
    if (indexFromNumber >= turns.length) return turns.length;
    if (isRestoredTurnId(turns[indexFromNumber]?.turnId)) return indexFromNumber;
    return turns.findLastIndex((turn) => !isRestoredTurnId(turn.turnId)) + 1;
  }

  function handleText({ type, turnId, text }: TurnTextEvent): void {
    const turn = turnOf(turnId);
    if (turn?.status !== 'streaming') return;
    if (type === 'answer.delta') turn.completeAnswerText += text;
    else if (type === 'answer.replace') turn.completeAnswerText = text;
    // After a request to stop, what the model still says is not shown.
    if (turn.cancelRequested) return;
    if (type === 'thinking.delta') writeThinkingText(turn, text, 'append');
    else if (type === 'thinking.replace') writeThinkingText(turn, text, 'replace');
    else turn.answerText = turn.completeAnswerText;
  }

  function upsertTool(event: ToolEvent): void {
    const turn = streamingTurn();
    if (!turn) return;
    const { callId, toolId } = turn.tools.get(event.callId) ?? event;
    const outcome = event.type === 'tool.completed' && (event.isError ? 'failed' : 'completed');
    turn.tools.set(callId, { callId, toolId, phase: outcome || 'running' });
    upsertTrace(turn, event);
  }

  function upsertTrace(turn: Turn, event: object): void {
    upsertTraceEntry(turn.traceTimeline, event, { sessionId, turnId: turn.turnId }, traceClock);
  }

  function handleTurnEnd(event: DshProjectedEventDto<TurnEndType>): void {
    const turn = turnOf(event.turnId);
    if (turn?.status !== 'streaming') return;
    finishTurn(turn, STATUS_AFTER_END[event.type]);
    turn.thinkingElapsedMs = event.thinkingElapsedMs ?? turn.thinkingElapsedMs;
    if (event.type === 'turn.completed' && isNonEmptyString(event.gateNotice)) {
      const isOnlyMissingFiles = removeMissingFileLines(event.gateNotice) === null;
      const earlierNotice = isOnlyMissingFiles && turn.citationGateNotice;
      turn.citationGateNotice = earlierNotice ? `${earlierNotice}\n${event.gateNotice}` : event.gateNotice;
    }
    if (event.type === 'turn.failed') {
      turn.failureCode = event.code;
      turn.failureMessage = event.message;
    }
    if (turn.answerText === '' || shouldShowRestoredAnswer(turn)) turn.answerText = turn.restoredAnswerText;
    enforceNoEvidenceConstraint(turn);
  }

  function finishTurn(turn: Turn, status: TurnTerminalStatus): void {
    turn.status = status;
    // A request to stop may have come too late.
    if (status === 'completed') turn.answerText = turn.completeAnswerText;
    else turn.citationGateNotice = null;
    settleRunningTraceEntries(turn.traceTimeline, status === 'failed' ? 'failed' : 'done', traceClock);
  }

  /** Adds a notice, once, to an answer that speaks of files which the turn has not looked at. */
  function enforceNoEvidenceConstraint(turn: Turn): void {
    if (turn.status !== 'completed' || turn.noEvidenceNotice !== null) return;
    const { turnId, answerText } = turn;
    const { violated, signals } = detectUnevidencedWorkspaceAnswer({
      answerText,
      tools: [...turn.tools.values()],
    });
    if (!violated) return;
    turn.noEvidenceNotice = DSH_NO_EVIDENCE_ANSWER_NOTICE;
    const record = { type: DSH_NO_EVIDENCE_AUDIT_TYPE, turnId, signals } as const;
    audits.push(record);
    auditSink?.(structuredClone(record));
  }

  function applyRestoredTerminal(input: unknown): boolean {
    const restored = readRestoredTerminal(input);
    if (restored === null) return false;
    const { status, index, turnId, answerText, failureCode, failureMessage } = restored;
    const turn = turnOf(turnId);
    if (turn === undefined) {
      const tools = new Map(restored.tools.map((tool) => [tool.callId, tool]));
      const addedTurn = createTurn(turnId, { status, answerText, failureCode, failureMessage, tools });
      fillGapsFromRestored(addedTurn, restored);
      turns.splice(index, 0, addedTurn);
      enforceNoEvidenceConstraint(addedTurn);
      return true;
    }
    if (turn.status !== 'streaming') return fillGapsFromRestored(turn, restored);
    finishTurn(turn, status);
    Object.assign(turn, { failureCode, failureMessage, cancelRequested: false });
    turn.answerText = answerText || turn.answerText;
    enforceNoEvidenceConstraint(turn);
    fillGapsFromRestored(turn, status === 'completed' ? restored : { ...restored, citationGateNotice: null });
    return true;
  }

  return {
    apply,
    /** Gives the number of events that were accepted. */
    applyAll: (events: readonly unknown[]): number => events.filter((event) => apply(event)).length,
    views: (): DshTurnView[] => turns.map(viewOf),
    /** For who looks at every change, and only reads: the view of a turn stays the same object until that changes. */
    currentViews: (): DshTurnView[] => turns.map(currentViewOf),
    artifacts: (): ArtifactChip[] => structuredClone([...artifacts.values()]),
    auditRecords: (): NoEvidenceAuditRecord[] => structuredClone(audits),
    streamingTurnId: (): string | null => streamingTurn()?.turnId ?? null,
    get consumedCount(): number {
      return consumedCount;
    },
    noteCancelRequested(turnId: string): void {
      const turn = turnOf(turnId);
      if (turn?.status === 'streaming') turn.cancelRequested = true;
    },
    /** For a turn whose end will not come any more. */
    forceTerminalCancelled(turnId: string): boolean {
      const turn = turnOf(turnId);
      if (turn?.status !== 'streaming') return false;
      finishTurn(turn, 'cancelled');
      return true;
    },
    applyRestoredTerminal,
    /** The first terminal stands; the result tells whether it is the given one. */
    noteDshAgentGateTerminal(turnId: string, terminal: unknown): boolean {
      const turn = turnOf(turnId);
      if (!turn || (terminal !== 'completed' && terminal !== 'partial')) return false;
      turn.gateTerminal ??= terminal;
      return turn.gateTerminal === terminal;
    },
  };
}

/**
 * What the cloud had written of an answer that was broken off isn't in the engine's record, and of a complete one only the
 * end may be told again.
 */
function shouldShowRestoredAnswer({ status, restoredStatus, restoredAnswerText, answerText }: Turn): boolean {
  if (restoredStatus === null || restoredAnswerText.length <= answerText.length) return false;
  return (
    status !== 'completed' || (restoredStatus === 'completed' && restoredAnswerText.endsWith(answerText))
  );
}

/** Every view of a turn's end tells anew which files are missing. What else was wrong with it may be told only once. */
function removeMissingFileLines(notice: string | null): string | null {
  const lines = notice?.split('\n').filter((line) => !line.startsWith(MISSING_FILES_NOTICE_START));
  return lines?.join('\n') || null;
}

function ignore(): void {}
