// Builds a view of each turn from the events of one session: its answer, thinking, tool calls, citations and questions,
// and how it ended. The page shows these views.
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

/**
 * The ids of turns from the cache begin with this text. When the engine sends a turn again, the turn replaces its
 * cached copy.
 */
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
  /** Returns the current time in milliseconds. Used to measure how long tool calls and cloud tasks take. */
  readonly traceClock?: () => number;
  readonly auditSink?: (record: NoEvidenceAuditRecord) => void;
  /**
   * Returns the id of the turn to which a cloud task belongs. Needed for tasks that began before this projection was
   * created.
   */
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
  const turnIdByTask = new Map<string, string>();
  /** Cached views. The functions that look up a turn remove its view, because their callers may change the turn. */
  const viewByTurn = new WeakMap<Turn, DshTurnView>();
  let sessionEvents = createInitialSessionEventState(sessionId);
  let consumedCount = 0;

  function apply(event: unknown): boolean {
    if (!isDshProjectedEventDto(event)) return false;
    // Refuse the end of an unknown turn before the event's number is marked as used: the same event may arrive again
    // after the turn's start.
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
      // A cloud task may continue after its turn has ended, while the next turn runs.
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

  /** To change a turn, get it from this function or one of the next two: they remove its cached view. */
  function turnOf(turnId: unknown): Turn | undefined {
    return dropCachedView(turns.findLast((turn) => turn.turnId === turnId));
  }

  function streamingTurn(): Turn | undefined {
    return dropCachedView(turns.findLast((turn) => turn.status === 'streaming'));
  }

  /** Returns the turn for events without a turn's id: the running turn, or else the last one. */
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
    const index = findIndexForNewTurn(turnId);
    const placeholder = turns[index];
    const isOwnPlaceholder = placeholder?.turnId === DSH_RESTORED_TURN_ID_PREFIX + turnId;
    turns[index] = createTurn(turnId, {
      startedAtMs: startedAtMs ?? null,
      citationGateNotice: isOwnPlaceholder ? removeMissingFileLines(placeholder.citationGateNotice) : null,
      restoredAnswerText: placeholder?.answerText ?? '',
      restoredThinkingSteps: placeholder?.restoredThinkingSteps ?? [],
      restoredStatus: isOwnPlaceholder ? placeholder.status : null,
      // Keep the cached tool calls: the engine may send only the end of the turn again, without its first calls.
      tools: new Map(isOwnPlaceholder ? placeholder.tools : []),
    });
    restoreCitations(turns[index], placeholder?.citations ?? []);
  }

  /**
   * Finds the position for a new turn, which may replace a placeholder (a turn from the cache). Tried in this order:
   * 1. its own placeholder;
   * 2. the placeholder at the position in its id ("s:turn:3" is the third), or the end if there are fewer turns;
   * 3. the position after the last real turn.
   */
  function findIndexForNewTurn(turnId: string): number {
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
    // Hide text that arrives after a request to stop. If the turn still completes, `finishTurn` shows the whole answer.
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
    // If a request to stop came too late, show the text that was hidden since then.
    if (status === 'completed') turn.answerText = turn.completeAnswerText;
    else turn.citationGateNotice = null;
    settleRunningTraceEntries(turn.traceTimeline, status === 'failed' ? 'failed' : 'done', traceClock);
  }

  /** Adds a notice to a completed answer that talks about files although the turn hasn't looked at any. */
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
    /** Returns how many events were accepted. */
    applyAll: (events: readonly unknown[]): number => events.filter((event) => apply(event)).length,
    views: (): DshTurnView[] => turns.map(viewOf),
    /**
     * Like `views`, but copies only turns that may have changed since the last call. Callers must not modify the
     * result.
     */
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
    /** Marks a running turn as cancelled, without an event from the engine. Returns false if the turn isn't running. */
    forceTerminalCancelled(turnId: string): boolean {
      const turn = turnOf(turnId);
      if (turn?.status !== 'streaming') return false;
      finishTurn(turn, 'cancelled');
      return true;
    },
    applyRestoredTerminal,
    /**
     * Saves the result of the citation check. A later result doesn't replace it. Returns true if the saved result is
     * `terminal`.
     */
    noteDshAgentGateTerminal(turnId: string, terminal: unknown): boolean {
      const turn = turnOf(turnId);
      if (!turn || (terminal !== 'completed' && terminal !== 'partial')) return false;
      turn.gateTerminal ??= terminal;
      return turn.gateTerminal === terminal;
    },
  };
}

/**
 * True if the cached answer is more complete than the answer from the engine. For a turn that was stopped or failed,
 * the engine's record may lack text that the cloud wrote. For a completed turn, the engine may send only the end of the
 * answer again.
 */
function shouldShowRestoredAnswer({ status, restoredStatus, restoredAnswerText, answerText }: Turn): boolean {
  if (restoredStatus === null || restoredAnswerText.length <= answerText.length) return false;
  return (
    status !== 'completed' || (restoredStatus === 'completed' && restoredAnswerText.endsWith(answerText))
  );
}

/**
 * Removes the lines about missing files: the host checks again for these files whenever it sends the end of the turn.
 * Other lines may be sent only once, so they stay.
 */
function removeMissingFileLines(notice: string | null): string | null {
  const lines = notice?.split('\n').filter((line) => !line.startsWith(MISSING_FILES_NOTICE_START));
  return lines?.join('\n') || null;
}

function ignore(): void {}
