// Turns an accepted task into the tool's answer: waits for the end of the task, checks the result, and stores the
// result for the model behind a marker.
import {
  type CloudDelegateTerminalStatus,
  isTextualArtifactType,
  validateCloudDelegateTerminal,
} from '#shared/delegationQuality.ts';
import { dshCapabilityNameOf } from '#shared/routeDecision.ts';
import { isBlank } from '#shared/simpleValues.ts';
import { workflowRetryExhaustedNotices } from '#shared/workflowRisk.ts';
import { type Clock, pause } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { type FamilyEntry, MARKER_TOKENS, type MarkerTokenStore } from '../tools/markerTokenStore.ts';
import { refuseCall, registerAnswer, type ToolCall } from '../tools/toolCall.ts';
import type { ToolEndpointOutcome } from '../tools/toolServices.ts';
import { type CloudAgentArtifactSummary, isGone } from './client.ts';
import { canShowResult, type Delegation, isDeliveredDirectly } from './delegation.ts';
import { noResultReasonOf, reasonForNoEnd } from './noResultReasons.ts';
import type { OpenTasks } from './openTasks.ts';
import {
  type DelegationResult,
  formatCloudDelegateInjection,
  removedSelectionNoticeFromPreview,
} from './resultFrame.ts';
import { type FollowOptions, followTask, type TaskEnd, textOf } from './taskFollower.ts';
import type { TaskNotices } from './taskNotices.ts';
import type { TaskOutcomes } from './taskOutcomes.ts';
import type { CloudDelegateTaskRegistry } from './taskRegistry.ts';

const PREVIEW_NOTICE = '提示：以下内容可能只是云端结果的开头。请向用户说明这一点，不得当作完整结果转述。';

interface ResultRelayDeps extends Pick<FollowOptions, 'deadlineMs' | 'pollIntervalMs'> {
  readonly tasks: CloudDelegateTaskRegistry;
  readonly openTasks?: OpenTasks;
  readonly store: MarkerTokenStore<FamilyEntry<'cloudDelegate'>>;
  readonly outcomes: TaskOutcomes;
  readonly notices: TaskNotices;
  readonly randomToken: () => string;
  readonly clock: Clock;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
}

/** The tool's answer to the engine. The marker stands for the stored result. */
export const delegationAnswer = ({ taskId, terminalStatus, marker }: FamilyEntry<'cloudDelegate'>) => ({
  taskId,
  status: terminalStatus,
  marker,
});

export function createResultRelay(deps: ResultRelayDeps) {
  const { tasks, openTasks, store, outcomes, notices, randomToken, clock, logger } = deps;
  const { deadlineMs, pollIntervalMs } = deps;

  async function relayResult(delegation: Delegation, taskId: string): Promise<ToolEndpointOutcome> {
    const { call, askingSessionId, capabilityId, access, askedAt } = delegation;
    const follow = () =>
      followTask({
        access,
        taskId,
        shouldStopIfNotFound: delegation.isResumed,
        handlers: notices.createTaskHandlers(delegation, taskId),
        clock,
        deadlineMs,
        shouldGiveUp: () => cancelLateTask(delegation, taskId),
        pollIntervalMs,
        logger,
      });
    let end = await follow();
    // Without the text, the user would get nothing for his points. But if the cloud has lost the text, the user must be
    // able to repeat his question: he can't while the host tries.
    const lastAttemptAt = clock.now() + deadlineMs;
    while (
      isTextMissing(end) &&
      isDeliveredDirectly(delegation) &&
      canShowResult(delegation) &&
      clock.now() < lastAttemptAt
    ) {
      await pause(pollIntervalMs, clock);
      end = await follow();
    }
    const { knownFrom } = end;
    markIfAbandoned(delegation);
    if (knownFrom === 'not-found') openTasks?.removeWhere((task) => task.taskId === taskId);
    if (knownFrom === 'not-found' || knownFrom === 'deadline') {
      tasks.markTerminal(taskId, 'cancelled');
      const isReported =
        isDeliveredDirectly(delegation) &&
        canShowResult(delegation) &&
        notices.reportNoResult(delegation, reasonForNoEnd(knownFrom));
      if (isReported) {
        openTasks?.markReported(taskId);
        // If the host followed the task again, the user couldn't repeat the question until the task's end.
        delegation.isCancelled = true;
      }
      return refuseCall(504, 'CLOUD_DELEGATE_TIMEOUT');
    }
    const answerText = textOf(end);
    const { status, remarks } = checkAndMarkEnded(delegation, taskId, end, answerText);
    if (!canShowResult(delegation)) return refuseCall(503, 'CLOUD_DELEGATE_UNAVAILABLE');
    const artifacts = deliverAnswerAsFile(delegation, taskId, end, answerText, status);
    const { citations, conversationId } = end;
    outcomes.remember({
      user: access.user,
      sessionId: askingSessionId,
      taskId,
      capabilityId,
      terminalStatus: status,
      answerText,
      isPreview: knownFrom !== 'events',
      artifacts,
      citations,
      conversationId,
    });
    notices.reportCitations(delegation, taskId, citations);
    const isRelayed = !isDeliveredDirectly(delegation);
    const noResultReason = isRelayed ? null : noResultReasonOf(status, end, artifacts);
    const isReasonReported = noResultReason === null || notices.reportNoResult(delegation, noResultReason);
    const isReported = notices.reportUnseenFiles(delegation, taskId) && isReasonReported;
    const hasArrived = isReported && knownFrom === 'events';
    if (isReported && !isRelayed) openTasks?.markReported(taskId);
    if (hasArrived && !isRelayed) openTasks?.removeWhere((task) => task.taskId === taskId);

    const result = { capabilityId, taskId, status, notices: remarks, answerText, artifacts };
    const answer = keepForModel(call, result);
    if (answer.status === 200 && hasArrived && delegation.turnEndedAt === null)
      openTasks?.markRelayed(taskId, {
        sessionId: askingSessionId,
        receiverSessionId: call.sessionId,
        askedAt,
      });
    return answer;
  }

  function markIfAbandoned(delegation: Delegation): void {
    if (delegation.isAbandoned?.()) delegation.turnEndedAt ??= clock.now();
  }

  /**
   * Cancels a task that takes too long. Returns false if the host should go on waiting: the user has paid for the
   * result, and the cloud hasn't confirmed the cancellation, for example because there is no network.
   */
  async function cancelLateTask(delegation: Delegation, taskId: string): Promise<boolean> {
    logger?.warn(`cloud delegate deadline exceeded; cancelling (task=${taskId})`);
    const isCancelled = delegation.access.cancelTask(taskId).then(
      // If the task has already ended, its result will still arrive.
      ({ alreadyTerminal }) => !alreadyTerminal,
      isGone,
    );
    markIfAbandoned(delegation);
    // If the model waits for the result, it must get an answer now. The task is followed again after the turn.
    return !isDeliveredDirectly(delegation) || !canShowResult(delegation) || isCancelled;
  }

  /** Stores the result for the model. The engine gets only the marker. */
  function keepForModel({ sessionId, requestId }: ToolCall, result: DelegationResult): ToolEndpointOutcome {
    const { taskId, capabilityId, status: terminalStatus } = result;
    const injection = formatCloudDelegateInjection(result);
    let marker: string;
    try {
      marker = MARKER_TOKENS.cloudDelegate.formatMarker(randomToken());
    } catch {
      return refuseCall(500, 'CLOUD_DELEGATE_INTERNAL');
    }
    const entry = {
      sessionId,
      requestId,
      marker,
      injection,
      taskId,
      capabilityId,
      terminalStatus,
      registeredAt: clock.now(),
    };
    return registerAnswer(store, entry, delegationAnswer) ?? refuseCall(503, 'CLOUD_DELEGATE_UNAVAILABLE');
  }

  /**
   * Checks the result and marks the task as ended. The returned status may be worse than the cloud's: a completed task
   * without any result becomes `partial`.
   */
  function checkAndMarkEnded(
    { call, isChosen, countingSessionId, capabilityId }: Delegation,
    taskId: string,
    end: TaskEnd,
    answerText: string,
  ): { readonly status: CloudDelegateTerminalStatus; readonly remarks: readonly string[] } {
    const { status: terminalStatus, artifacts } = end;
    const verdict = validateCloudDelegateTerminal({ capabilityId, terminalStatus, answerText, artifacts });
    const { effectiveStatus: status, issues } = verdict;
    if (issues.length > 0) logger?.warn(`cloud delegate quality downgrade: ${issues.join(',')} → ${status}`);
    // If the user chose the work and input is missing, count the task as failed: the model may then try once more, with
    // the missing input.
    tasks.markTerminal(taskId, status, isChosen && status === 'needs_input' ? 'failed' : status);
    const { reason } = tasks.delegationGate(countingSessionId ?? call.sessionId, capabilityId);
    const removedNotice = removedSelectionNoticeFromPreview(end.answerPreview);
    const remarks = [
      ...verdict.notices,
      ...workflowRetryExhaustedNotices({
        terminalStatus: status,
        retryExhausted: reason === 'blocked-retry-exhausted',
      }),
      ...(removedNotice !== null && !answerText.includes(removedNotice) ? [removedNotice] : []),
      ...(isResultText(status, answerText) && end.knownFrom !== 'events' ? [PREVIEW_NOTICE] : []),
    ];
    return { status, remarks };
  }

  /** If no answer of the model will include the result, the user gets the text as a file, provided it is complete. */
  function deliverAnswerAsFile(
    delegation: Delegation,
    taskId: string,
    { artifacts, knownFrom }: TaskEnd,
    answerText: string,
    status: CloudDelegateTerminalStatus,
  ): readonly CloudAgentArtifactSummary[] {
    if (!isDeliveredDirectly(delegation) || !isResultText(status, answerText) || knownFrom !== 'events')
      return artifacts;
    const artifactsWithAnswer = withAnswerFile(taskId, delegation.capabilityId, artifacts);
    for (const answerFile of artifactsWithAnswer.slice(artifacts.length))
      notices.reportArtifact(delegation, taskId, answerFile);
    return artifactsWithAnswer;
  }

  return relayResult;
}

/** True if the task has brought only a text, and the host couldn't read the whole text. */
const isTextMissing = ({ status, knownFrom, artifacts }: TaskEnd): boolean =>
  knownFrom === 'status' && (status === 'completed' || status === 'partial') && artifacts.length === 0;

const isResultText = (status: CloudDelegateTerminalStatus, answerText: string): boolean =>
  !isBlank(answerText) && (status === 'completed' || status === 'partial');

/** Adds the task's answer as a file, unless one of the files already contains the answer. */
export function withAnswerFile(
  taskId: string,
  capabilityId: string,
  artifacts: readonly CloudAgentArtifactSummary[],
): readonly CloudAgentArtifactSummary[] {
  if (artifacts.some(({ artifactType }) => isTextualArtifactType(artifactType))) return artifacts;
  const title = dshCapabilityNameOf(capabilityId) || capabilityId;
  return [...artifacts, { artifactId: taskId, title, artifactType: 'markdown' }];
}
