// Buys a task from the cloud, once: through answers that get lost, call ids that were used for another task before, and a
// stop that comes before the cloud has accepted it. Gives back what the user has stopped.
import { createAwakeClock } from '../../common/awakeClock.ts';
import { type Clock, pause } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { refuseCall } from '../tools/toolCall.ts';
import type { ToolEndpointOutcome } from '../tools/toolServices.ts';
import { type CallNames, withNewId } from './callNames.ts';
import {
  type CloudAgentDelegateInput,
  CloudAgentError,
  type CloudAgentErrorKind,
  type CloudAgentHttpClient,
} from './client.ts';
import { type Delegation, isWanted } from './delegation.ts';
import { toDelegateRequestId } from './delegationRequest.ts';
import type { OpenTasks } from './openTasks.ts';
import type { TaskAccess } from './taskAccess.ts';
import type { TaskNotices } from './taskNotices.ts';
import type { CloudDelegateTaskRegistry } from './taskRegistry.ts';
import { reasonForRefusal } from './undoneReasons.ts';

const RETRY_LIMIT_MS = 60_000;
/** After that the user would ask for it once more, thinking that nothing is done. */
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
  /** What the cloud is asked. */
  readonly buildRequest: (delegation: Delegation) => CloudAgentDelegateInput;
  readonly callNames: CallNames;
  readonly tasks: CloudDelegateTaskRegistry;
  readonly openTasks?: OpenTasks;
  readonly notices: TaskNotices;
  readonly clock: Clock;
  readonly now: () => number;
  readonly pollIntervalMs: number;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
}

export function createTaskHandover(deps: HandoverDeps) {
  const { callNames, tasks, openTasks, notices, clock, now, logger } = deps;
  /** Those that the cloud is being asked to begin or to cancel. */
  const pending = new Set<Delegation>();

  function trackPending<T>(delegation: Delegation, answer: Promise<T>): Promise<T> {
    pending.add(delegation);
    return answer.finally(() => pending.delete(delegation));
  }

  /** Answers the id of the task that the cloud has accepted, or why there is none. */
  async function handOver(delegation: Delegation): Promise<string | ToolEndpointOutcome> {
    const request = deps.buildRequest(delegation);
    let accepted: AcceptedTask;
    try {
      accepted = await requestTask(delegation, request);
    } catch (error) {
      const kind = error instanceof CloudAgentError ? error.kind : null;
      logger?.warn(
        kind === 'version-conflict'
          ? `cloud delegate version conflict: capability=${delegation.capabilityId}`
          : 'cloud delegate request failed',
      );
      if (delegation.isFallback && isWanted(delegation))
        notices.reportUndone(delegation, reasonForRefusal(kind));
      return refuseCall(
        ...(kind ? REFUSAL_BY_ERROR_KIND[kind] : ([500, 'CLOUD_DELEGATE_INTERNAL'] as const)),
      );
    }
    handleAcceptance(delegation, accepted);
    if (delegation.isCancelled) await cancel(delegation);
    return accepted.taskId;
  }

  /** False where the cloud hasn't heard of it: the user pays, and the next run brings him the result. */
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

  /** Where the engine uses the id of an earlier call again, the cloud answers with that call's task. */
  async function requestTask(
    delegation: Delegation,
    request: CloudAgentDelegateInput,
  ): Promise<AcceptedTask> {
    const { call } = delegation;
    const isRepeated = callNames.wasSent(call);
    const accepted = await sendRequest(delegation, request);
    if (!accepted.idempotentReplay || isRepeated) return accepted;
    if (!(await isOfEarlierTurn(delegation, accepted))) return accepted;
    if (delegation.isCancelled)
      throw new CloudAgentError('unreachable', 'nobody waits for the task any more');
    notices.reportWork(delegation, false);
    delegation.call = withNewId(call);
    notices.reportWork(delegation, true);
    const requestId = toDelegateRequestId(call.sessionId, delegation.call.callId);
    return sendRequest(delegation, { ...request, requestId });
  }

  function sendRequest(delegation: Delegation, request: CloudAgentDelegateInput) {
    callNames.markSent(delegation.call);
    const onLate = () => {
      delegation.mayBeAccepted = true;
      if (!delegation.isCancelled) notices.reportWork(delegation, true);
    };
    return askUntilAnswered(delegation, request, { clock, intervalMs: deps.pollIntervalMs, onLate });
  }

  /** Whether that is the task of an earlier turn, from before the host was started or long ago. */
  async function isOfEarlierTurn(
    { access, capabilityId }: Delegation,
    { taskId, wasAskedAgain }: Awaited<ReturnType<typeof sendRequest>>,
  ): Promise<boolean> {
    const isKnown =
      tasks.findByTaskId(taskId) !== null ||
      openTasks?.undeliveredTasksOf(access.user).some((task) => task.taskId === taskId);
    return isKnown || (!wasAskedAgain && (await isOtherTask(access, taskId, capabilityId)));
  }

  function handleAcceptance(delegation: Delegation, { taskId, idempotentReplay }: AcceptedTask): void {
    const { call, askingSessionId, gateSessionId, capabilityId, access, workId } = delegation;
    const { sessionId, callId, requestId } = call;
    // Before it has its id: of several that are being asked for, a page tells by that which one it is.
    notices.reportWork(delegation, false);
    delegation.taskId = taskId;
    if (!delegation.isDeleted)
      openTasks?.add({
        taskId,
        capabilityId,
        sessionId: askingSessionId,
        user: access.user,
        choiceId: workId,
      });
    tasks.register({
      taskId,
      sessionId,
      callId,
      requestId,
      capabilityId,
      registeredAt: now(),
      countTowardsGate: gateSessionId !== null,
      gateSessionId: gateSessionId ?? sessionId,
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
    /** Whoever has signed out or quits is answered first, and isn't told what comes of it. */
    cancelSoon: (delegation: Delegation) =>
      void trackPending(
        delegation,
        pause(0, clock).then(() => cancel(delegation)),
      ),
    /** Doesn't wait for what would only be asked for again, unless it was stopped: its id is to be learned. */
    async waitForCloudAnswers(): Promise<void> {
      const isAwaited = ({ isCancelled, isAnswerLost }: Delegation) => isCancelled || !isAnswerLost;
      while ([...pending].some(isAwaited)) await pause(POLL_MS, clock);
    },
  };
}

/**
 * Where the answer gets lost, the cloud may work on the task all the same: asked under the same id it tells so, and the
 * user doesn't pay again. Fails at once where the cloud can't have got the request, or has refused it.
 */
async function askUntilAnswered(
  delegation: Delegation,
  request: CloudAgentDelegateInput,
  {
    clock: originalClock,
    intervalMs,
    onLate,
  }: { readonly clock: Clock; readonly intervalMs: number; readonly onLate: () => void },
): Promise<AcceptedTask & { readonly wasAskedAgain: boolean }> {
  const clock = createAwakeClock(originalClock);
  let isTimeUp = false;
  const timers = [
    clock.setTimeout(onLate, LATE_AFTER_MS),
    clock.setTimeout(() => {
      isTimeUp = true;
    }, RETRY_LIMIT_MS),
  ];
  try {
    for (let wasAskedAgain = false; ; wasAskedAgain = true) {
      try {
        const { access, isCancelled } = delegation;
        // Not the rest: whoever has signed out may ask the same question again, and would pay for both.
        const { delegate } = isCancelled ? access.withLastToken : access;
        return { ...(await delegate(request)), wasAskedAgain };
      } catch (error) {
        if (isTimeUp || !(error instanceof CloudAgentError)) throw error;
        // Once an answer got lost, others than the cloud may speak up: a gateway, or a sign-in that is being renewed.
        if (!error.mayBeDone && (!wasAskedAgain || error.kind === 'version-conflict')) throw error;
      }
      delegation.isAnswerLost = true;
      await pause(intervalMs, clock);
      delegation.isAnswerLost = false;
    }
  } finally {
    for (const timer of timers) clock.clearTimeout(timer);
  }
}

/** False where the cloud doesn't say so: the user would pay for the same task again. */
function isOtherTask(access: TaskAccess, taskId: string, capabilityId: string): Promise<boolean> {
  return access.withLastToken.getTask(taskId).then(
    (task) => task.isTerminal || (task.capabilityId !== '' && task.capabilityId !== capabilityId),
    () => false,
  );
}
