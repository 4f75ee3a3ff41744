// Folds everything that happens in one engine session into product events, numbered without gaps from 1. Each
// source counts once, however often it is delivered. Synchronous; no timers, no input or output.
import type { ResourceBinding } from '../../../src/services/dsh/protocol/index.ts';
import { parseWireSnapshot } from './adapter.ts';
import {
  applyDelegationDelta,
  applyLiveDeltaFrame,
  applyLiveReasoningFrame,
  type DelegationDelta,
  reconcileLiveBaseline,
} from './answerAndThinking.ts';
import { applyDurableEvent } from './durableEvents.ts';
import * as hostInputs from './hostInputs.ts';
import type { ProjectionBatch, ProjectionLogEntry } from './projectedEvents.ts';
import { SessionFold } from './sessionFold.ts';
import {
  createInitialProjectionState,
  exportProjectionState,
  type ProjectionState,
  restoreProjectionState,
} from './state.ts';
import { isValidSessionIdForTurnId, isValidTurnNumber } from './turnId.ts';

export interface EventProjectorOptions {
  /** Must be usable in turn ids. */
  readonly sessionId: string;
  readonly logger?: { log(entry: ProjectionLogEntry): void };
  /** An exported state to continue from. */
  readonly restoredState?: unknown;
}

export function createEventProjector({ sessionId, logger, restoredState }: EventProjectorOptions) {
  if (!isValidSessionIdForTurnId(sessionId))
    throw new Error(`event projection: invalid sessionId ${JSON.stringify(sessionId)}`);
  const log = (entry: ProjectionLogEntry) => logger?.log(entry);
  const fold = new SessionFold(restoreOrCreateState(sessionId, restoredState, log), log);

  return {
    sessionId,
    applyDurableEvent: (raw: unknown) => applyDurableEvent(fold, raw),
    applySnapshot: (raw: unknown) => applySnapshot(fold, raw),
    applyLiveDeltaFrame: (frame: unknown) => applyLiveDeltaFrame(fold, frame),
    applyDelegationDelta: (delta: DelegationDelta) => applyDelegationDelta(fold, delta),
    applyLiveReasoningFrame: (frame: unknown) => applyLiveReasoningFrame(fold, frame),
    reconcileLiveBaseline: (entries: readonly unknown[]) => reconcileLiveBaseline(fold, entries),
    noteSessionCreated: () => hostInputs.noteSessionCreated(fold),
    notePromptSubmitted: (requestId: string) => hostInputs.notePromptSubmitted(fold, requestId),
    applyResourceBinding: (binding: ResourceBinding, capabilityVersion: string) =>
      hostInputs.applyResourceBinding(fold, binding, capabilityVersion),
    applyResourceUnbinding: (bindingId: string, capabilityVersion: string) =>
      hostInputs.applyResourceUnbinding(fold, bindingId, capabilityVersion),
    applyApprovalRequest: (input: hostInputs.ApprovalRequestInput) =>
      hostInputs.applyApprovalRequest(fold, input),
    applyUserQuestionRequest: (input: hostInputs.UserQuestionRequestInput) =>
      hostInputs.applyUserQuestionRequest(fold, input),
    applyArtifactCreated: (artifact: unknown) => hostInputs.applyArtifactCreated(fold, artifact),
    applyCloudDelegateCitations: (input: hostInputs.CloudDelegateCitationsInput) =>
      hostInputs.applyCloudDelegateCitations(fold, input),
    applyCloudDelegateProgress: (input: hostInputs.CloudDelegateProgressInput) =>
      hostInputs.applyCloudDelegateProgress(fold, input),
    applySyntheticTurnFailure: (input: hostInputs.SyntheticTurnFailureInput) =>
      hostInputs.applySyntheticTurnFailure(fold, input),
    /** Gives the next turn that starts this number, as long as no turn was seen. */
    numberTurnsFrom(turnNumber: number): void {
      if (fold.state.turns.length === 0 && isValidTurnNumber(turnNumber))
        fold.state.currentTurnNumber = turnNumber - 1;
    },
    currentRunningTurn(): { readonly turnNumber: number; readonly turnId: string } | null {
      const turn = fold.runningTurn();
      return turn && { turnNumber: turn.turnNumber, turnId: turn.turnId };
    },
    /** Copies of the turns alone; the whole state of a long session takes much longer to copy. */
    getTurns: () => structuredClone(fold.state.turns),
    getState: () => exportProjectionState(fold.state),
    exportState: () => JSON.stringify(exportProjectionState(fold.state)),
  };
}

function restoreOrCreateState(
  sessionId: string,
  restoredState: unknown,
  log: (entry: ProjectionLogEntry) => void,
): ProjectionState {
  const restored = restoredState === undefined ? null : restoreProjectionState(restoredState, sessionId);
  if (restored === null && restoredState !== undefined) {
    const message = 'restored state rejected; falling back to cold rebuild';
    log({ level: 'warn', code: 'projection-state-restore-failed', message });
  }
  return restored ?? createInitialProjectionState(sessionId);
}

/** The records of a snapshot only. Its live baseline is read as live frames are. */
function applySnapshot(fold: SessionFold, raw: unknown): ProjectionBatch {
  const snapshot = parseWireSnapshot(raw);
  if (snapshot === null) {
    fold.log('warn', 'snapshot-unparsable', 'snapshot dropped: bad shape');
    return { events: [], skippedReason: 'unparsable-snapshot' };
  }
  return { events: snapshot.records.flatMap((record) => applyDurableEvent(fold, record).events) };
}
