// Creates events for what the host itself adds to a session, such as requests for permission, questions, files and the
// progress of cloud tasks. Invalid and repeated inputs produce no event.
import { maxCloudStageTitleLength } from '#shared/cloudTaskStages.ts';
import {
  artifactKeyOf,
  isArtifactRef,
  isId,
  isNonEmptyString,
  isResourceBinding,
  type ResourceBinding,
} from '#shared/protocol/index.ts';
import { cutText, isFilled, isWholeNumber, textOrEmpty } from '#shared/simpleValues.ts';
import { readTitledCitations } from './citations.ts';
import { removeUndefined } from './projectedEventDto.ts';
import type { ProjectedEventFields, ProjectionBatch, SkippedReason } from './projectedEvents.ts';
import type { SessionFold } from './sessionFold.ts';
import { failTurn } from './state.ts';

/**
 * Has the same fields as the emitted event, so a field added to the event also becomes part of the
 * input.
 */
export type ApprovalRequestInput = ProjectedEventFields['approval.requested'];

/**
 * The questions are typed as unknown because their content isn't checked here, only that the list
 * has entries.
 */
export interface UserQuestionRequestInput {
  readonly questionId: string;
  readonly questions: readonly unknown[];
}

export interface CloudDelegateCitationsInput {
  readonly taskId: string;
  readonly citations: readonly unknown[];
}

export interface CloudDelegateProgressInput {
  readonly taskId: string;
  readonly stage: string;
  readonly title?: string;
  readonly capabilityId?: string;
}

export interface SyntheticTurnFailureInput {
  readonly turnId: string;
  readonly code: string;
  readonly message: string;
}

/**
 * Shown when a progress report brings no usable title, so that the page has some text for the
 * stage.
 */
const DEFAULT_PROGRESS_TITLE = '正在处理…';

/**
 * Called before `processOnce`, so a rejected input doesn't use up its key. A corrected input with
 * the same id can still be accepted.
 */
function skip(skippedReason: SkippedReason): ProjectionBatch {
  return { events: [], skippedReason };
}

/**
 * The key is constant, so a session gets this event at most once, however often the host reports
 * it.
 */
export function noteSessionCreated(fold: SessionFold): ProjectionBatch {
  return fold.processOnce('receipt:session-created', () => {
    fold.state.sessionCreatedProjected = true;
    fold.emit('session.created', {});
  });
}

/** Remembers the prompt. Each turn that starts is assigned to the oldest prompt that has no turn yet. */
export function notePromptSubmitted(fold: SessionFold, requestId: string): ProjectionBatch {
  const { pendingPromptRequestIds, promptTurnAssociations } = fold.state;
  if (!isFilled(requestId)) return skip('invalid-request-id');
  // Both lists must be searched, because `handleTurnStart` moves an id from the waiting list to
  // the associations. Checking only the waiting list would accept a prompt again once its turn has
  // started.
  const isKnown =
    pendingPromptRequestIds.includes(requestId) ||
    promptTurnAssociations.some((association) => association.requestId === requestId);
  if (isKnown) return skip('duplicate-request-id');
  pendingPromptRequestIds.push(requestId);
  // The batch is empty but has no `skippedReason`, which tells the caller that the prompt was
  // accepted. The visible event follows when the turn starts.
  return { events: [] };
}

export function applyResourceBinding(
  fold: SessionFold,
  binding: ResourceBinding,
  capabilityVersion: string,
): ProjectionBatch {
  if (!isResourceBinding(binding)) return skip('invalid-binding');
  if (!isFilled(capabilityVersion)) return skip('invalid-capability-version');
  // The version is part of the key, so the same binding is reported again when it is bound with
  // another capability version.
  return fold.processOnce(`binding:bound:${binding.bindingId}:${capabilityVersion}`, () => {
    fold.emit('resource.bound', { binding, capabilityVersion });
  });
}

export function applyResourceUnbinding(
  fold: SessionFold,
  bindingId: string,
  capabilityVersion: string,
): ProjectionBatch {
  if (!isFilled(bindingId) || bindingId.includes(' ')) return skip('invalid-binding-id');
  if (!isFilled(capabilityVersion)) return skip('invalid-capability-version');
  // The key has its own prefix. Otherwise, unbinding would look like a repetition of the binding
  // with the same id and version.
  return fold.processOnce(`binding:unbound:${bindingId}:${capabilityVersion}`, () => {
    fold.emit('resource.unbound', { bindingId, capabilityVersion });
  });
}

export function applyApprovalRequest(fold: SessionFold, input: ApprovalRequestInput): ProjectionBatch {
  const { approvalId, risk, summary, expiresAt, operation, target, rememberable } = input;
  // Only these three fields are required. An invalid optional field doesn't reject the request:
  // with an `expiresAt` of 12.5, the request is still shown, but without an expiry time.
  if (!isId(approvalId) || !isNonEmptyString(risk) || !isNonEmptyString(summary))
    return skip('invalid-approval-request');
  // `satisfies` makes the compiler demand an entry for each input field, so a new field can't be
  // dropped unnoticed. Entries that are undefined are removed before the event is emitted.
  const fields = {
    approvalId,
    risk,
    summary,
    expiresAt: isWholeNumber(expiresAt) ? expiresAt : undefined,
    operation: isNonEmptyString(operation) ? operation : undefined,
    target: isNonEmptyString(target) ? target : undefined,
    rememberable: typeof rememberable === 'boolean' ? rememberable : undefined,
  } satisfies Record<keyof ApprovalRequestInput, unknown>;
  // Only the id counts. A second request with the same id produces no event, even if its summary
  // or risk differs.
  return fold.processOnce(`approval:${approvalId}`, () => {
    fold.emit('approval.requested', removeUndefined(fields));
  });
}

export function applyUserQuestionRequest(
  fold: SessionFold,
  { questionId, questions }: UserQuestionRequestInput,
): ProjectionBatch {
  // An empty list is rejected, since the user would have nothing to answer.
  if (!isId(questionId) || !Array.isArray(questions) || questions.length === 0)
    return skip('invalid-question-request');
  return fold.processOnce(`question:${questionId}`, () => {
    fold.emit('question.requested', { questionId, questions });
  });
}

export function applyArtifactCreated(fold: SessionFold, artifact: unknown): ProjectionBatch {
  if (!isArtifactRef(artifact)) return skip('invalid-artifact-ref');
  // A new version of the same artifact gets a new key and thus its own event. An artifact without
  // a version uses an empty last part.
  return fold.processOnce(`artifact:${artifactKeyOf(artifact)}:${artifact.version ?? ''}`, () => {
    fold.emit('artifact.created', { artifact });
  });
}

export function applyCloudDelegateCitations(
  fold: SessionFold,
  { taskId, citations }: CloudDelegateCitationsInput,
): ProjectionBatch {
  if (!isId(taskId)) return skip('invalid-citations-task-id');
  const validCitations = readTitledCitations(citations);
  // Citations without a title have already been removed. If none is left, the key stays unused, so
  // a later delivery with titles for the same task still gets through.
  if (validCitations.length === 0) return skip('empty-citations');
  // `taskId` may be the id of a tool call. The engine may use that id again in a later turn, with other citations.
  return fold.processOnce(`citations:${taskId}:${fold.state.currentTurnId}`, () => {
    fold.emit('citations.attached', { taskId, citations: validCitations });
  });
}

export function applyCloudDelegateProgress(
  fold: SessionFold,
  { taskId, stage, title, capabilityId }: CloudDelegateProgressInput,
): ProjectionBatch {
  if (!isId(taskId) || !isId(stage)) return skip('invalid-progress-shape');
  const capability = textOrEmpty(capabilityId).trim();
  // Each stage of a task is reported once. A later report for the same stage is dropped even if
  // its title has changed.
  return fold.processOnce(`progress:${taskId}:${stage}`, () => {
    // The length limit depends on the stage. An unusable capability id is left out and doesn't
    // stop the progress report.
    fold.emit('cloud.progress', {
      taskId,
      stage,
      title: isNonEmptyString(title)
        ? cutText(title.trim(), maxCloudStageTitleLength(stage))
        : DEFAULT_PROGRESS_TITLE,
      ...(isId(capability) ? { capabilityId: capability } : {}),
    });
  });
}

/** Marks a running turn as failed, even if a newer turn has already started. */
export function applySyntheticTurnFailure(
  fold: SessionFold,
  { turnId, code, message }: SyntheticTurnFailureInput,
): ProjectionBatch {
  if (!isId(turnId) || !isNonEmptyString(code) || !isNonEmptyString(message))
    return skip('invalid-synthetic-turn-failure');
  // Searches all turns by id instead of taking the current one, because the failure may concern an
  // older turn that never ended.
  const turn = fold.state.turns.find((candidate) => candidate.turnId === turnId);
  if (turn === undefined) return skip('synthetic-turn-failure-unknown-turn');
  // A turn that has already ended keeps its result, so a late failure can't overwrite a completed
  // or cancelled turn.
  if (turn.status !== 'running') return skip('synthetic-turn-failure-turn-terminal');
  return fold.processOnce(`synthetic:turn-failed:${turnId}`, () => {
    // Changes the record together with the event. If the engine's `turn/end` for this turn arrives
    // later, `handleTurnEnd` sees that the turn is no longer running and ignores it.
    failTurn(turn, code, message);
    fold.emit('turn.failed', { turnId, code, message });
  });
}
