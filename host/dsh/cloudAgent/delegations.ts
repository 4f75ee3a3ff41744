// Manages the tasks of the cloud agent: refuses duplicates, waits for results, and cancels what the user stops. A task
// goes on after its turn has ended: the user has paid for the result.
import { workIdOfTurn } from '#shared/cloudTaskStages.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { refuseCall, runOrJoinCall, type ToolCall } from '../tools/toolCall.ts';
import type { ToolEndpointOutcome } from '../tools/toolServices.ts';
import type { CallIds } from './callIds.ts';
import {
  belongsToStoppedAnswer,
  countingSessionOf,
  createDelegation,
  createResumedDelegation,
  type Delegation,
  isPendingFor,
} from './delegation.ts';
import type { createTaskSubmitter } from './handover.ts';
import { REASON_FOR_UNCONFIRMED_WORK } from './noResultReasons.ts';
import { isUnconfirmed, type OpenTask, type OpenTasks } from './openTasks.ts';
import type { TaskAccess } from './taskAccess.ts';
import type { TaskNotices } from './taskNotices.ts';
import type { CloudDelegateTaskRegistry } from './taskRegistry.ts';
import type { createResultRelay } from './taskResult.ts';

interface DelegationsDeps
  extends Pick<ReturnType<typeof createTaskSubmitter>, 'handOver' | 'cancel' | 'cancelSoon'> {
  readonly relayResult: ReturnType<typeof createResultRelay>;
  /** The signed-in user's access to his tasks. Null if nobody is signed in. */
  readonly accessNow: () => TaskAccess | null;
  readonly callIds: CallIds;
  readonly tasks: CloudDelegateTaskRegistry;
  readonly openTasks?: OpenTasks;
  readonly notices: TaskNotices;
  readonly now: () => number;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
}

export class Delegations {
  readonly #deps: DelegationsDeps;
  readonly #running = new Set<Delegation>();
  /**
   * Tasks that were cancelled, by the user or because they took too long. The host doesn't follow them again until it
   * restarts, even if the cloud didn't receive the cancellation.
   */
  readonly #stopped = new Set<Delegation>();

  constructor(deps: DelegationsDeps) {
    this.#deps = deps;
  }

  delegate(
    engineCall: ToolCall,
    capabilityId: string,
    options: Pick<Delegation, 'isFallback' | 'isChosen' | 'isAbandoned' | 'workId'>,
  ): Promise<ToolEndpointOutcome> {
    const call = this.#deps.callIds.withUniqueId(engineCall);
    // If the engine repeats a call, the call id stays the same but the request id changes. So the call id replaces the
    // request id here.
    const sharedCall = { ...call, requestId: call.callId || call.requestId };
    return runOrJoinCall(sharedCall, options.isAbandoned, async (isAbandonedByAll) => {
      const { accessNow, now } = this.#deps;
      if (this.#isAskedTwice(call, capabilityId, options)) return refuseCall(409, 'CLOUD_DELEGATE_DUPLICATE');
      const access = accessNow();
      if (!access) return refuseCall(503, 'CLOUD_DELEGATE_UNAVAILABLE');
      const startOptions = { ...options, isAbandoned: isAbandonedByAll, askedAt: now() };
      return this.#runDelegation(createDelegation(call, capabilityId, access, startOptions));
    });
  }

  /**
   * True if the turn has already requested this work and may not request it again. False for a repeated call, because
   * the cloud then returns the existing task.
   */
  #isAskedTwice(
    call: ToolCall,
    capabilityId: string,
    { isChosen, workId }: Pick<Delegation, 'isChosen' | 'workId'>,
  ): boolean {
    const { tasks, callIds, logger } = this.#deps;
    const { sessionId, callId } = call;
    if (tasks.find(sessionId, callId) !== null) return false;
    const countingSessionId = countingSessionOf(sessionId, isChosen);
    const isPending =
      [...this.#running].some((other) => isPendingFor(other, countingSessionId, capabilityId)) ||
      (!callIds.wasSent(call) && this.#isLeftUnconfirmed(workId, capabilityId));
    const gate = tasks.delegationGate(countingSessionId, capabilityId);
    if (!isPending && gate.allowed) return false;
    const reason = isPending ? 'blocked-in-flight' : gate.reason;
    logger?.warn(`cloud delegate rejected by gate (${reason}): ${capabilityId}`);
    return true;
  }

  /** True if the host gave up a request for this work, and the cloud may have accepted it all the same. */
  #isLeftUnconfirmed(workId: string | undefined, capabilityId: string): boolean {
    const access = this.#deps.accessNow();
    return (
      access !== null &&
      this.#unfollowedTasksOf(access.user).some(
        (task) => isUnconfirmed(task) && task.choiceId === workId && task.capabilityId === capabilityId,
      )
    );
  }

  async #runDelegation(delegation: Delegation): Promise<ToolEndpointOutcome> {
    const { handOver, relayResult, notices } = this.#deps;
    this.#running.add(delegation);
    try {
      const task = delegation.taskId ?? (await handOver(delegation));
      return typeof task === 'string' ? await relayResult(delegation, task) : task;
    } finally {
      this.#running.delete(delegation);
      if (delegation.isCancelled) this.#stopped.add(delegation);
      notices.reportWork(delegation, false);
    }
  }

  /** Resumes the conversation's tasks that the host isn't following, and tells the page which tasks are running. */
  followOpenTasks(sessionId: string, runningTurnId: string | null = null): void {
    const { accessNow, notices } = this.#deps;
    const access = accessNow();
    if (!access) return;
    for (const task of this.#unfollowedTasksOf(access.user)) {
      if (task.sessionId !== sessionId) continue;
      if (!isUnconfirmed(task)) this.#resume(task, access);
      // While the turn is running, the entry stays, so that the model can't request the same work again.
      else if (task.choiceId !== workIdOfTurn(runningTurnId ?? '')) this.#reportUnconfirmed(task);
    }
    const reportRunning = () => {
      for (const delegation of this.#running) {
        const isOwn = delegation.askingSessionId === sessionId && delegation.access.user === access.user;
        if (isOwn && !delegation.isCancelled) notices.reportWork(delegation, true);
      }
    };
    // If a turn has just ended, the page must learn this first. Otherwise it would show the tasks in that turn's
    // answer.
    queueMicrotask(reportRunning);
  }

  /**
   * Returns the tasks whose results the user still lacks, except tasks that the host is requesting or following, and
   * cancelled tasks.
   */
  #unfollowedTasksOf(user: string): readonly OpenTask[] {
    const knownTaskIds = new Set(
      [...this.#running, ...this.#stopped].map(({ taskId, workId }) => taskId ?? workId),
    );
    return (this.#deps.openTasks?.undeliveredTasksOf(user) ?? []).filter(
      ({ taskId }) => !knownTaskIds.has(taskId),
    );
  }

  /**
   * Tells the user that the cloud hasn't confirmed the task, because the host ended, the user signed out, or the network
   * failed while the model was waiting.
   */
  #reportUnconfirmed({ taskId, capabilityId, sessionId }: OpenTask): void {
    const { notices, openTasks } = this.#deps;
    const work = { askingSessionId: sessionId, taskId, call: { callId: taskId }, capabilityId };
    if (notices.reportNoResult(work, REASON_FOR_UNCONFIRMED_WORK))
      openTasks?.removeWhere((task) => task.taskId === taskId);
  }

  #resume(task: OpenTask, access: TaskAccess): void {
    const { taskId, capabilityId } = task;
    const delegation = createResumedDelegation(task, access, this.#deps.now());
    const { call, askedAt: registeredAt } = delegation;
    this.#deps.tasks.register({ ...call, taskId, capabilityId, registeredAt, countTowardsGate: false });
    void this.#runDelegation(delegation);
  }

  /**
   * Lists the signed-in user's unfinished work: the id of each question, or of the session if the question is unknown.
   * Includes requests that the cloud hasn't accepted yet, and tasks from earlier runs of the host.
   */
  listRunningWork(): readonly string[] {
    const { accessNow, openTasks } = this.#deps;
    const { user } = accessNow() ?? {};
    if (user === undefined) return [];
    const runningDelegations = [...this.#running].filter(
      ({ access, isCancelled }) => access.user === user && !isCancelled,
    );
    const unfollowedTasks = this.#unfollowedTasksOf(user).filter(
      (task) => !isUnconfirmed(task) && !openTasks?.wasReported(task),
    );
    return [
      ...runningDelegations.map(({ askingSessionId, workId }) => workId ?? askingSessionId),
      ...unfollowedTasks.map(({ sessionId, choiceId }) => choiceId ?? sessionId),
    ];
  }

  /** Counts the conversation's running tasks, including those of its sub-agents. */
  activeCount(sessionId: string, taskId?: string): number {
    return [...this.#running].filter(
      ({ askingSessionId, call, taskId: id }) =>
        askingSessionId === sessionId &&
        (taskId === undefined || id === taskId) &&
        this.#deps.tasks.find(call.sessionId, call.callId)?.status === 'running',
    ).length;
  }

  /** Tasks whose results aren't in the turn's answer are still followed, because the user has paid for them. */
  endTurn(sessionId: string, endedAt: number): void {
    const { callIds, tasks, openTasks, now } = this.#deps;
    openTasks?.endTurn(sessionId, endedAt, false);
    tasks.clearTurnTerminal(sessionId, endedAt);
    callIds.clearTurnTerminal(sessionId, endedAt);
    for (const delegation of this.#running) {
      if (delegation.askedAt > endedAt) continue;
      if (delegation.call.sessionId === sessionId) delegation.turnEndedAt ??= Math.min(endedAt, now());
      if (delegation.countingSessionId === sessionId) delegation.countingSessionId = null;
    }
    this.followOpenTasks(sessionId);
  }

  /** Cancels the tasks of the answer that the user stopped at `stoppedAt`. Returns how many cancellations succeeded. */
  cancelTasksOfAnswer(sessionId: string, stoppedAt: number): Promise<number> {
    return this.#cancel(sessionId, (delegation) => belongsToStoppedAnswer(delegation, stoppedAt));
  }

  async #cancel(sessionId: string, matches: (delegation: Delegation) => boolean): Promise<number> {
    const { cancel, cancelSoon, accessNow, tasks, notices, logger } = this.#deps;
    tasks.clearTurnTerminal(sessionId);
    const cancelledDelegations = [...this.#running].filter(
      (one) => one.askingSessionId === sessionId && !one.isCancelled && matches(one),
    );
    const access = accessNow();
    for (const delegation of cancelledDelegations) {
      delegation.isCancelled = true;
      // Keep the current token for the cancellation: the user may sign out before the request is sent.
      if (access?.user === delegation.access.user) delegation.access = access;
      if (delegation.taskId !== null) tasks.markTerminal(delegation.taskId, 'cancelled');
      notices.reportWork(delegation, false);
    }
    // Tasks that the cloud hasn't accepted yet are cancelled as soon as they are accepted.
    const acceptedDelegations = cancelledDelegations.filter(({ taskId }) => taskId !== null);
    if (acceptedDelegations.length === 0) return 0;
    if (!access) {
      acceptedDelegations.forEach(cancelSoon);
      return 0;
    }
    let count = 0;
    for (const delegation of acceptedDelegations) if (await cancel(delegation)) count += 1;
    logger?.info(
      `cloud delegate cancel cascade: session=${sessionId} requested=${acceptedDelegations.length} ok=${count}`,
    );
    return count;
  }

  /** Called when the user deletes the conversation. */
  clearSession(sessionId: string): void {
    const { tasks, openTasks } = this.#deps;
    // Resume tasks from earlier runs of the host first, so that they are cancelled too.
    this.followOpenTasks(sessionId);
    void this.#cancel(sessionId, () => true);
    for (const delegation of this.#running)
      if ([delegation.askingSessionId, delegation.call.sessionId].includes(sessionId)) {
        delegation.isDeleted = true;
        this.#running.delete(delegation);
      }
    openTasks?.removeWhere((task) => task.sessionId === sessionId);
    this.endTurn(sessionId, Number.POSITIVE_INFINITY);
    tasks.clearSession(sessionId);
  }

  disposeAll(): void {
    const { tasks, now } = this.#deps;
    tasks.disposeAll();
    for (const delegation of this.#running) {
      delegation.turnEndedAt ??= now();
      delegation.countingSessionId = null;
    }
  }
}
