// What all inputs of a session's projector work on: its state, the numbered events of the input in hand, and
// the rule that a source counts once.
import { DSH_BRIDGE_LIMITS } from '../../../src/services/dsh/protocol/bridgeTables.ts';
import type { MorvelinEventType } from '../../../src/services/dsh/protocol/index.ts';
import {
  lengthBeforeUnfinishedMarker,
  replaceMarkersByNames,
} from '../../../src/services/dsh/resourceMarker.ts';
import { cutText } from '../../../src/services/dsh/text.ts';
import type { DshWireDurableEvent } from './adapter.ts';
import { allocatedSeqFor, allocateSeq, recordAllocation } from './allocator.ts';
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
   * The end of the current turn's reasoning that no durable attempt has confirmed. Comparing only this keeps
   * a turn of many attempts linear.
   */
  unconfirmedReasoning: string;
  /** The delegated task that wrote the shown answer last, with its turn; null when the model did. */
  delegatedAnswer: { readonly turnId: string; readonly taskId: string } | null = null;
  /** The current turn's answer as it is shown. */
  shownAnswer: string;
  /** Live text that is to follow there, but may be the beginning of a marker. */
  heldBackText: TextChange = NO_TEXT;
  /** The model's own text that counts in the current turn: later ones only speak about it. Empty once it works on. */
  opinion = '';
  /** Whether the model has said anything after the opinion. */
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

  /** Processes a source unless it was processed before. A source that is skipped may come again. */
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

  /** Where the model quotes a file's marker, the answer shows the file's name, once the marker is whole. */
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

  /** The page takes no event with a longer text, so a long one goes out in pieces that join to the whole. */
  emitText(kind: 'answer' | 'thinking', mode: 'delta' | 'replace', turnId: string, text: string): void {
    if (kind === 'answer') this.shownAnswer = mode === 'delta' ? this.shownAnswer + text : text;
    let piece = cutText(text, DSH_BRIDGE_LIMITS.maxProjectedEventTextLength);
    this.emit(`${kind}.${mode}`, { turnId, text: piece });
    for (let sent = piece.length; sent < text.length; sent += piece.length) {
      piece = cutText(text.slice(sent), DSH_BRIDGE_LIMITS.maxProjectedEventTextLength);
      this.emit(`${kind}.delta`, { turnId, text: piece });
    }
  }
}

export interface TextChange {
  readonly mode: 'delta' | 'replace';
  readonly text: string;
}

export const NO_TEXT: TextChange = { mode: 'delta', text: '' };

/** What brings a shown text to the whole one: nothing, the rest of it, or all of it anew. */
export function findTextChange(shown: string, whole: string): TextChange | null {
  if (whole === shown) return null;
  return whole.startsWith(shown)
    ? { mode: 'delta', text: whole.slice(shown.length) }
    : { mode: 'replace', text: whole };
}

export function incrementCount(counts: Map<string, number>, label: string): void {
  counts.set(label, (counts.get(label) ?? 0) + 1);
}
