// The object that all functions of a session's projector share. It holds the session's state, collects the events that
// an input produces, and ignores inputs that were already processed.
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import type { MorvelinEventType } from '#shared/protocol/index.ts';
import { lengthBeforeUnfinishedMarker, replaceMarkersByNames } from '#shared/resourceMarker.ts';
import { cutText } from '#shared/simpleValues.ts';
import type { DshWireDurableEvent } from './adapter.ts';
import { allocatedSeqFor, allocateSeq, recordAllocation } from './eventNumbers.ts';
import type {
  ProjectedEvent,
  ProjectedEventFields,
  ProjectionBatch,
  ProjectionLogEntry,
  SkippedReason,
} from './projectedEvents.ts';
import type { ProjectionState, TurnRecord } from './state.ts';

export class SessionFold {
  readonly state: ProjectionState;
  /**
   * The last part of the current turn's reasoning, which the engine hasn't stored yet. Only this part is compared with
   * new text. Comparing the whole reasoning each time would be slow in a turn with many attempts.
   */
  unconfirmedReasoning: string;
  /** The delegated task that has written the shown answer, with its turn. Null if the model has written the answer. */
  delegatedAnswer: { readonly turnId: string; readonly taskId: string } | null = null;
  /** The current turn's answer, as the page shows it. */
  shownAnswer: string;
  /** The end of the live text, if it isn't shown yet because it may be the beginning of a marker. */
  heldBackText: TextChange = NO_TEXT;
  /**
   * The model's main text in the current turn, such as a legal opinion. Much shorter texts after it don't replace it.
   * Empty if the text may be out of date, because the model has continued to work.
   */
  opinion = '';
  hasTextAfterOpinion = false;
  /** The ids of the running calls that write a file. */
  readonly writingCalls = new Set<string>();
  readonly #writeLog: (entry: ProjectionLogEntry) => void;
  #events: ProjectedEvent[] = [];

  constructor(state: ProjectionState, writeLog: (entry: ProjectionLogEntry) => void) {
    this.state = state;
    this.#writeLog = writeLog;
    const { liveReasoningText = '', durableReasoningText = '' } = this.currentTurn() ?? {};
    this.shownAnswer = this.currentTurn()?.liveDeltaText ?? '';
    this.unconfirmedReasoning = liveReasoningText.slice(durableReasoningText.length);
  }

  currentTurn(): TurnRecord | null {
    return this.state.currentTurnId === null ? null : (this.state.turns.at(-1) ?? null);
  }

  runningTurn(): TurnRecord | null {
    const turn = this.currentTurn();
    return turn?.status === 'running' ? turn : null;
  }

  /**
   * Processes an input unless it was processed before. `sourceKey` identifies the input. If `produce` skips the input,
   * the input isn't remembered and may come again.
   */
  processOnce(sourceKey: string, produce: () => SkippedReason | undefined): ProjectionBatch {
    const firstSeq = allocatedSeqFor(this.state, sourceKey);
    if (firstSeq !== undefined) return { events: [], duplicateSourceKey: { sourceKey, firstSeq } };
    const batch = this.collectEvents(produce);
    if (batch.skippedReason === undefined)
      recordAllocation(this.state, sourceKey, batch.events[0]?.seq ?? -1);
    return batch;
  }

  collectEvents(produce: () => SkippedReason | undefined): ProjectionBatch {
    const events: ProjectedEvent[] = [];
    this.#events = events;
    const skippedReason = produce();
    return skippedReason === undefined ? { events } : { events, skippedReason };
  }

  log(
    level: ProjectionLogEntry['level'],
    code: string,
    message: string,
    source?: DshWireDurableEvent,
    sourceKey?: string,
  ): void {
    this.#writeLog({
      level,
      code,
      message,
      ...(source && { sourceSeq: source.seq, sourceType: source.type }),
      ...(sourceKey && { sourceKey }),
    });
  }

  emit<Type extends MorvelinEventType>(type: Type, fields: ProjectedEventFields[Type]): void {
    const { seq } = allocateSeq(this.state);
    this.#events.push({ seq, type, sessionId: this.state.sessionId, ...fields } as ProjectedEvent);
  }

  /**
   * Shows live text of the answer, with file names instead of markers. The beginning of a marker is held back until the
   * rest arrives.
   */
  emitLiveAnswer(mode: TextChange['mode'], turnId: string, text: string): void {
    const pendingChange =
      mode === 'replace' ? { mode, text } : { ...this.heldBackText, text: this.heldBackText.text + text };
    const length = lengthBeforeUnfinishedMarker(pendingChange.text);
    if (length > 0)
      this.emitText(
        'answer',
        pendingChange.mode,
        turnId,
        replaceMarkersByNames(pendingChange.text.slice(0, length)),
      );
    this.heldBackText = {
      mode: length > 0 ? 'delta' : pendingChange.mode,
      text: pendingChange.text.slice(length),
    };
  }

  /** Sends a long text in several events, because the page refuses events with too much text. */
  emitText(kind: 'answer' | 'thinking', mode: 'delta' | 'replace', turnId: string, text: string): void {
    if (kind === 'answer') this.shownAnswer = mode === 'delta' ? this.shownAnswer + text : text;
    let piece = cutText(text, DSH_BRIDGE_LIMITS.maxProjectedEventTextLength);
    this.emit(`${kind}.${mode}`, { turnId, text: piece });
    for (let sentLength = piece.length; sentLength < text.length; sentLength += piece.length) {
      piece = cutText(text.slice(sentLength), DSH_BRIDGE_LIMITS.maxProjectedEventTextLength);
      this.emit(`${kind}.delta`, { turnId, text: piece });
    }
  }
}

export interface TextChange {
  readonly mode: 'delta' | 'replace';
  readonly text: string;
}

export const NO_TEXT: TextChange = { mode: 'delta', text: '' };

/**
 * Returns what to send so that the page shows `whole`: the missing end, or the whole text as a replacement. Returns
 * null if the texts are equal.
 */
export function findTextChange(shown: string, whole: string): TextChange | null {
  if (whole === shown) return null;
  return whole.startsWith(shown)
    ? { mode: 'delta', text: whole.slice(shown.length) }
    : { mode: 'replace', text: whole };
}

export function incrementCount(counts: Map<string, number>, label: string): void {
  counts.set(label, (counts.get(label) ?? 0) + 1);
}
