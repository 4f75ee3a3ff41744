// Converts what happens in one engine session into events for the page, and numbers them from 1 without gaps. A stored
// event that the engine sends again is ignored. Everything here is synchronous and uses neither timers nor files.
import type { ResourceBinding } from '#shared/protocol/index.ts';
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
  /** `createEventProjector` throws if no turn id can be built from this id. */
  readonly sessionId: string;
  readonly logger?: { log(entry: ProjectionLogEntry): void };
  /** An exported state to continue from. If the state is invalid, the projector starts with an empty one. */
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
    /** Sets the number of the next turn. Does nothing if a turn has already started. */
    numberTurnsFrom(turnNumber: number): void {
      if (fold.state.turns.length === 0 && isValidTurnNumber(turnNumber))
        fold.state.currentTurnNumber = turnNumber - 1;
    },
    currentRunningTurn(): { readonly turnNumber: number; readonly turnId: string } | null {
      const turn = fold.runningTurn();
      return turn && { turnNumber: turn.turnNumber, turnId: turn.turnId };
    },
    /** Returns copies of the turns. This is much faster than `getState`, which copies the whole state. */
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

/** Applies the stored events of a snapshot, but not the text that the model was writing when the snapshot was taken. */
function applySnapshot(fold: SessionFold, raw: unknown): ProjectionBatch {
  const snapshot = parseWireSnapshot(raw);
  if (snapshot === null) {
    fold.log('warn', 'snapshot-unparsable', 'snapshot dropped: bad shape');
    return { events: [], skippedReason: 'unparsable-snapshot' };
  }
  return { events: snapshot.records.flatMap((record) => applyDurableEvent(fold, record).events) };
}
