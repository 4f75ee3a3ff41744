// Starts tasks at the cloud agent and cancels them. The user pays for each task, so a task must not be started twice,
// even if the cloud's response is lost.
import { createAwakeClock } from '../../common/awakeClock.ts';
import { type Clock, pause } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { refuseCall } from '../tools/toolCall.ts';
import type { ToolEndpointOutcome } from '../tools/toolServices.ts';
import { type CallIds, withNewId } from './callIds.ts';
import {
  type CloudAgentDelegateInput,
  CloudAgentError,
  type CloudAgentErrorKind,
  type CloudAgentHttpClient,
} from './client.ts';
import { canShowResult, type Delegation } from './delegation.ts';
import { toDelegateRequestId } from './delegationRequest.ts';
import { reasonForFailedRequest } from './noResultReasons.ts';
import type { OpenTasks } from './openTasks.ts';
import type { TaskAccess } from './taskAccess.ts';
import type { TaskNotices } from './taskNotices.ts';
import type { CloudDelegateTaskRegistry } from './taskRegistry.ts';

const RETRY_LIMIT_MS = 60_000;
/**
 * If the cloud takes longer than this to accept a task, the page shows the task as running. Otherwise the user might
 * think that nothing happens, and ask again.
 */
const LATE_AFTER_MS = 500;
const POLL_MS = 50;

const REFUSAL_BY_ERROR_KIND: Readonly<Record<CloudAgentErrorKind, readonly [status: number, code: string]>> =
  {
    'version-conflict': [409, 'CLOUD_DELEGATE_VERSION_CONFLICT'],
    unreachable: [503, 'CLOUD_DELEGATE_UNAVAILABLE'],
    'auth-required': [502, 'CLOUD_DELEGATE_DELEGATE_FAILED'],
    'not-found': [502, 'CLOUD_DELEGATE_DELEGATE_FAILED'],
    'server-error': [502, 'CLOUD_DELEGATE_DELEGATE_FAILED'],
    'bad-response': [502, 'CLOUD_DELEGATE_DELEGATE_FAILED'],
  };

type AcceptedTask = Awaited<ReturnType<CloudAgentHttpClient['delegate']>>;

interface HandoverDeps {
  readonly buildRequest: (delegation: Delegation) => CloudAgentDelegateInput;
  readonly callIds: CallIds;
  readonly tasks: CloudDelegateTaskRegistry;
  readonly openTasks?: OpenTasks;
  readonly notices: TaskNotices;
  readonly clock: Clock;
  readonly now: () => number;
  readonly pollIntervalMs: number;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
}

export function createTaskSubmitter(deps: HandoverDeps) {
  const { callIds, tasks, openTasks, notices, clock, now, logger } = deps;
  /** Tasks for which the cloud hasn't yet answered a request to start or cancel them. */
  const pending = new Set<Delegation>();

  function trackPending<T>(delegation: Delegation, response: Promise<T>): Promise<T> {
    pending.add(delegation);
    return response.finally(() => pending.delete(delegation));
  }

  /** Returns the id of the accepted task, or an error response for the engine. */
  async function handOver(delegation: Delegation): Promise<string | ToolEndpointOutcome> {
    const request = deps.buildRequest(delegation);
    const { isFallback, workId, capabilityId } = delegation;
    // If the host ends before the cloud has answered, the next run tells the user.
    if (workId) saveOpenTask(delegation, workId);
    let accepted: AcceptedTask;
    try {
      accepted = await requestTask(delegation, request);
    } catch (error) {
      const kind = error instanceof CloudAgentError ? error.kind : null;
      logger?.warn(
        kind === 'version-conflict'
          ? `cloud delegate version conflict: capability=${capabilityId}`
          : 'cloud delegate request failed',
      );
      const mayBeDone = error instanceof CloudAgentError && error.mayBeDone;
      // If the model has requested the task, its answer mentions the failure. The user learns after the turn that the
      // cloud may be working on the task all the same.
      const isSettled = isFallback
        ? canShowResult(delegation) && notices.reportNoResult(delegation, reasonForFailedRequest(error))
        : delegation.isCancelled || !mayBeDone;
      if (isSettled)
        openTasks?.removeWhere((task) => task.taskId === workId && task.capabilityId === capabilityId);
      return refuseCall(
        ...(kind ? REFUSAL_BY_ERROR_KIND[kind] : ([500, 'CLOUD_DELEGATE_INTERNAL'] as const)),
      );
    }
    handleAcceptance(delegation, accepted);
    if (delegation.isCancelled) await cancel(delegation);
    return accepted.taskId;
  }

  function saveOpenTask(
    { capabilityId, askingSessionId: sessionId, access, workId: choiceId }: Delegation,
    taskId: string,
  ): void {
    openTasks?.add({ taskId, capabilityId, sessionId, user: access.user, choiceId });
  }

  /**
   * Returns false if the request fails. The task then stays in `openTasks`, so that the next run of the host can fetch
   * the result that the user has paid for.
   */
  async function cancel({ access, taskId }: Delegation): Promise<boolean> {
    if (taskId === null) return false;
    try {
      await access.withLastToken.cancelTask(taskId);
    } catch {
      return false;
    }
    openTasks?.removeWhere((task) => task.taskId === taskId);
    return true;
  }

  /**
   * If the engine reuses the id of an earlier call, the cloud returns that call's task. The request is then sent again
   * with a new id.
   */
  async function requestTask(
    delegation: Delegation,
    request: CloudAgentDelegateInput,
  ): Promise<AcceptedTask> {
    const { call } = delegation;
    const isRepeated = callIds.wasSent(call);
    const accepted = await sendRequest(delegation, request);
    if (!accepted.idempotentReplay || isRepeated) return accepted;
    if (!(await isEarlierTask(delegation, accepted))) return accepted;
    if (delegation.isCancelled)
      throw new CloudAgentError('unreachable', 'nobody waits for the task any more');
    notices.reportWork(delegation, false);
    delegation.call = withNewId(call);
    notices.reportWork(delegation, true);
    const requestId = toDelegateRequestId(call.sessionId, delegation.call.callId);
    return sendRequest(delegation, { ...request, requestId });
  }

  function sendRequest(delegation: Delegation, request: CloudAgentDelegateInput) {
    callIds.markSent(delegation.call);
    const onLate = () => {
      delegation.mayBeAccepted = true;
      if (!delegation.isCancelled) notices.reportWork(delegation, true);
    };
    return delegateWithRetry(delegation, request, { clock, intervalMs: deps.pollIntervalMs, onLate });
  }

  /** True if the cloud has returned a task of an earlier turn instead of starting a new one. */
  async function isEarlierTask(
    { access, capabilityId }: Delegation,
    { taskId, wasRetried }: Awaited<ReturnType<typeof sendRequest>>,
  ): Promise<boolean> {
    const isKnown =
      tasks.findByTaskId(taskId) !== null ||
      openTasks?.undeliveredTasksOf(access.user).some((task) => task.taskId === taskId);
    return isKnown || (!wasRetried && (await isOtherTask(access, taskId, capabilityId)));
  }

  function handleAcceptance(delegation: Delegation, { taskId, idempotentReplay }: AcceptedTask): void {
    const { call, countingSessionId, capabilityId } = delegation;
    const { sessionId, callId, requestId } = call;
    // The page may know the task by its call id. Report the end under that id, before the task gets its final id.
    notices.reportWork(delegation, false);
    delegation.taskId = taskId;
    if (!delegation.isDeleted) saveOpenTask(delegation, taskId);
    tasks.register({
      taskId,
      sessionId,
      callId,
      requestId,
      capabilityId,
      registeredAt: now(),
      countTowardsGate: countingSessionId !== null,
      countingSessionId: countingSessionId ?? sessionId,
    });
    logger?.info(
      `cloud delegate accepted: task=${taskId} capability=${capabilityId} replay=${idempotentReplay}`,
    );
    if (delegation.isCancelled) tasks.markTerminal(taskId, 'cancelled');
    else notices.reportWork(delegation, true);
  }

  return {
    handOver: (delegation: Delegation) => trackPending(delegation, handOver(delegation)),
    cancel: (delegation: Delegation) => trackPending(delegation, cancel(delegation)),
    /** Cancels the task in the background: the caller needn't wait for the cloud's answer. */
    cancelSoon: (delegation: Delegation) =>
      void trackPending(
        delegation,
        pause(0, clock).then(() => cancel(delegation)),
      ),
    /**
     * Waits until the cloud has answered all requests to start or cancel tasks. Doesn't wait for a request that has to
     * be repeated, unless its task was cancelled: the cancellation needs the task's id.
     */
    async waitForCloudResponses(): Promise<void> {
      const isAwaited = ({ isCancelled, isRetryPending }: Delegation) => isCancelled || !isRetryPending;
      while ([...pending].some(isAwaited)) await pause(POLL_MS, clock);
    },
  };
}

/**
 * Repeats the request if the response is lost. The user doesn't pay twice, because the cloud recognises the request id.
 * If no tool call waits for the result, the request is repeated for as long as there is no network. Throws at once if
 * the cloud refuses the first request. The error's `mayBeDone` is true if the cloud may have accepted the task.
 */
async function delegateWithRetry(
  delegation: Delegation,
  request: CloudAgentDelegateInput,
  {
    clock: originalClock,
    intervalMs,
    onLate,
  }: { readonly clock: Clock; readonly intervalMs: number; readonly onLate: () => void },
): Promise<AcceptedTask & { readonly wasRetried: boolean }> {
  const clock = createAwakeClock(originalClock);
  const lateTimer = clock.setTimeout(onLate, LATE_AFTER_MS);
  let isTimeUp = false;
  const startTimeLimit = () =>
    clock.setTimeout(() => {
      isTimeUp = true;
    }, RETRY_LIMIT_MS);
  let limitTimer = startTimeLimit();
  /** True if the cloud may have received an earlier request, although its response was lost. */
  let mayBeKnown = false;
  try {
    while (true) {
      try {
        const { access, isCancelled } = delegation;
        // While the user is signed out, only requests for cancelled tasks are repeated, because the cancellation needs
        // the task's id. Other requests fail: the user may ask the same question again, and would pay twice.
        const { delegate } = isCancelled ? access.withLastToken : access;
        return { ...(await delegate(request)), wasRetried: mayBeKnown };
      } catch (error) {
        if (!(error instanceof CloudAgentError)) throw error;
        const { kind, message } = error;
        mayBeKnown ||= error.mayBeDone;
        if (kind === 'unreachable' && delegation.isFallback && !delegation.isCancelled) {
          // There is no network. The time limit is only for other errors, so it starts again.
          clock.clearTimeout(limitTimer);
          isTimeUp = false;
          limitTimer = startTimeLimit();
        } else if (isTimeUp || !mayBeKnown || kind === 'version-conflict')
          // After a lost response, only a version conflict proves that the cloud refused the task. Other errors may
          // come from a gateway, or from a sign-in that is being renewed.
          throw new CloudAgentError(kind, message, { mayBeDone: mayBeKnown && kind !== 'version-conflict' });
      }
      delegation.isRetryPending = true;
      await pause(intervalMs, clock);
      delegation.isRetryPending = false;
      // A cancelled task is requested again only to learn its id, and a deleted text is never sent again.
      if (delegation.isDeleted || (delegation.isCancelled && !mayBeKnown))
        throw new CloudAgentError('unreachable', 'nobody waits for the task any more');
    }
  } finally {
    for (const timer of [lateTimer, limitTimer]) clock.clearTimeout(timer);
  }
}

/**
 * True if the task has ended or does other work. False if the cloud doesn't answer: a new request might make the user
 * pay twice.
 */
function isOtherTask(access: TaskAccess, taskId: string, capabilityId: string): Promise<boolean> {
  return access.withLastToken.getTask(taskId).then(
    (task) => task.isTerminal || (task.capabilityId !== '' && task.capabilityId !== capabilityId),
    () => false,
  );
}
