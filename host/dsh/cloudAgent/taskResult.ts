// From a task that the cloud has accepted to the tool's answer: waits for its end, judges what that is worth, and keeps
// the result for the model behind a marker.
import {
  type CloudDelegateTerminalStatus,
  isTextualArtifactType,
  validateCloudDelegateTerminal,
} from '../../../src/services/dsh/delegationQuality.ts';
import { dshCapabilityNameOf } from '../../../src/services/dsh/routeDecision.ts';
import { isBlank } from '../../../src/services/dsh/text.ts';
import { workflowRetryExhaustedNotices } from '../../../src/services/dsh/workflowRisk.ts';
import type { Clock } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { type FamilyEntry, MARKER_TOKENS, type MarkerTokenStore } from '../tools/markerTokenStore.ts';
import { refuseCall, registerAnswer } from '../tools/toolCall.ts';
import { askingSessionOf, type ToolEndpointOutcome } from '../tools/toolServices.ts';
import type { CloudAgentArtifactSummary } from './client.ts';
import type { Delegation } from './delegation.ts';
import { formatCloudDelegateInjection, removedSelectionNoticeFromPreview } from './resultFrame.ts';
import { followTask, type TaskEnd, type TaskFollowing } from './taskFollower.ts';
import type { TaskNotices } from './taskNotices.ts';
import type { TaskOutcomes } from './taskOutcomes.ts';
import type { CloudDelegateTaskRegistry } from './taskRegistry.ts';

interface ResultRelayDeps extends Pick<TaskFollowing, 'client' | 'deadlineMs' | 'pollIntervalMs'> {
  readonly tasks: CloudDelegateTaskRegistry;
  readonly store: MarkerTokenStore<FamilyEntry<'cloudDelegate'>>;
  readonly outcomes: TaskOutcomes;
  readonly notices: TaskNotices;
  readonly randomToken: () => string;
  readonly clock: Clock;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
}

/** What the engine gets for a kept result. */
export const delegationAnswer = ({ taskId, terminalStatus, marker }: FamilyEntry<'cloudDelegate'>) => ({
  taskId,
  status: terminalStatus,
  marker,
});

export function createResultRelay(deps: ResultRelayDeps) {
  const { client, tasks, store, outcomes, notices, randomToken, clock, logger, deadlineMs, pollIntervalMs } =
    deps;

  async function relayResult(
    delegation: Delegation,
    token: string,
    taskId: string,
  ): Promise<ToolEndpointOutcome> {
    const { call, capabilityId } = delegation;
    const { sessionId, requestId } = call;
    const end = await followTask({
      client,
      token,
      taskId,
      news: notices.newsOf(delegation, taskId),
      clock,
      deadlineMs,
      pollIntervalMs,
      logger,
    });
    if (end.timedOut) {
      tasks.markTerminal(taskId, 'cancelled');
      return refuseCall(504, 'CLOUD_DELEGATE_TIMEOUT');
    }
    const answerText = end.answerText || (end.answerPreview ?? end.errorMessage ?? '');
    const { status, remarks } = endTask(delegation, taskId, end, answerText);
    const artifacts = withAnswerAsFile(delegation, taskId, end.artifacts, answerText, status);
    const { citations, conversationId } = end;
    outcomes.remember({
      sessionId: askingSessionOf(sessionId),
      taskId,
      capabilityId,
      terminalStatus: status,
      answerText,
      artifacts,
      citations,
      conversationId,
    });
    notices.tellCitations(delegation, taskId, citations);

    const injection = formatCloudDelegateInjection({
      capabilityId,
      taskId,
      status,
      notices: remarks,
      answerText,
      artifacts,
    });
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
      terminalStatus: status,
      registeredAt: clock.now(),
    };
    return registerAnswer(store, entry, delegationAnswer) ?? refuseCall(503, 'CLOUD_DELEGATE_UNAVAILABLE');
  }

  /** Notes the task's end for what it is worth, which may be less than it says. */
  function endTask(
    { call, capabilityId }: Delegation,
    taskId: string,
    end: TaskEnd,
    answerText: string,
  ): { readonly status: CloudDelegateTerminalStatus; readonly remarks: readonly string[] } {
    const { status: terminalStatus, artifacts } = end;
    const verdict = validateCloudDelegateTerminal({ capabilityId, terminalStatus, answerText, artifacts });
    const { effectiveStatus: status, issues } = verdict;
    if (issues.length > 0) logger?.warn(`cloud delegate quality downgrade: ${issues.join(',')} → ${status}`);
    tasks.markTerminal(taskId, status);
    const { reason } = tasks.delegationGate(call.sessionId, capabilityId);
    const removed = removedSelectionNoticeFromPreview(end.answerPreview);
    const remarks = [
      ...verdict.notices,
      ...workflowRetryExhaustedNotices({
        terminalStatus: status,
        retryExhausted: reason === 'blocked-retry-exhausted',
      }),
      ...(removed !== null && !answerText.includes(removed) ? [removed] : []),
    ];
    return { status, remarks };
  }

  /** No answer of a turn relays what a fallback has written, so that becomes a file. */
  function withAnswerAsFile(
    { call, capabilityId, isFallback }: Delegation,
    taskId: string,
    artifacts: readonly CloudAgentArtifactSummary[],
    answerText: string,
    status: CloudDelegateTerminalStatus,
  ): readonly CloudAgentArtifactSummary[] {
    const isResult = !isBlank(answerText) && status !== 'failed' && status !== 'cancelled';
    if (!isFallback || !isResult || artifacts.some(({ artifactType }) => isTextualArtifactType(artifactType)))
      return artifacts;
    const title = dshCapabilityNameOf(capabilityId) || capabilityId;
    const answer = { artifactId: taskId, title, artifactType: 'markdown' };
    notices.tellArtifact(call.sessionId, taskId, answer);
    return [...artifacts, answer];
  }

  return relayResult;
}
