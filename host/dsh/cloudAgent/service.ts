// The tool with which the local agent hands a professional task to the cloud agent and waits for its result. Each task
// costs the user points, so nothing is asked for twice.
import { chosenWorkId } from '../../../src/services/dsh/cloudTaskStages.ts';
import { DELEGATION_CAPABILITY_ID_PATTERN } from '../../../src/services/dsh/protocol/bridgeTables.ts';
import { isBlank, textOrEmpty } from '../../../src/services/dsh/text.ts';
import { type Clock, realClock, type TimerHandle } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { type FamilyEntry, MARKER_TOKENS, type MarkerTokenStore } from '../tools/markerTokenStore.ts';
import { joinCall, readToolCall, refuseCall, storedAnswer, type ToolCall } from '../tools/toolCall.ts';
import {
  askingSessionOf,
  type ToolEndpointOutcome,
  type ToolEndpointRequest,
} from '../tools/toolServices.ts';
import { createCallNames, withNewId } from './callNames.ts';
import {
  type CloudAgentDelegateInput,
  CloudAgentError,
  type CloudAgentErrorKind,
  CloudAgentHttpClient,
} from './client.ts';
import { type Delegation, isAskingFor, isStoppedAt, newDelegation } from './delegation.ts';
import { buildDelegation, toDelegateRequestId } from './delegationRequest.ts';
import type { OpenTask, OpenTasks } from './openTasks.ts';
import { createTaskAccess, type TaskAccess } from './taskAccess.ts';
import { createTaskNotices, type TaskListeners } from './taskNotices.ts';
import { type CloudDelegateTaskOutcome, createTaskOutcomes } from './taskOutcomes.ts';
import { readTaskOutcome } from './taskReading.ts';
import { type CloudDelegateTaskRegistry, createCloudDelegateTaskRegistry } from './taskRegistry.ts';
import { askUntilAnswered } from './taskRequest.ts';
import { createResultRelay, delegationAnswer } from './taskResult.ts';
import { createTurnChoices } from './turnChoices.ts';
import { REASON_FOR_LOCAL_WORK, reasonForRefusal } from './undoneReasons.ts';

export const CLOUD_DELEGATE_TOOL_ID = 'cloud_delegate';
export const CLOUD_DELEGATE_DEADLINE_MS = 390_000;
export const CLOUD_DELEGATE_POLL_INTERVAL_MS = 3_000;
const MAX_REQUEST_ID_LENGTH = 200;
const MAX_INPUT_LENGTH = 200_000;

export interface CloudAgentToolServiceDeps extends TaskListeners {
  readonly baseUrl: string;
  readonly voktTokenProvider: () => string | null;
  /** The framed text of the files that are attached to the session's latest prompt. */
  readonly resolveAttachmentInjection?: (sessionId: string) => string | null;
  /** Whether it may go no further than to the model. */
  readonly isForModelOnly?: (sessionId: string) => boolean;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
  readonly client?: Pick<CloudAgentHttpClient, 'delegate' | 'getTask' | 'cancelTask' | 'streamTask'>;
  readonly taskRegistry?: CloudDelegateTaskRegistry;
  /** Without it, what is not finished when the host ends is lost. */
  readonly openTasks?: OpenTasks;
  readonly tokenStore?: MarkerTokenStore<FamilyEntry<'cloudDelegate'>>;
  readonly randomToken?: () => string;
  readonly clock?: Clock;
  /** In place of a clock. Without `setTimer`, `now` only dates things, and waiting goes by the real time. */
  readonly now?: () => number;
  readonly setTimer?: (delayMs: number, handler: () => void) => TimerHandle;
  readonly clearTimer?: (handle: TimerHandle) => void;
  readonly deadlineMs?: number;
  readonly pollIntervalMs?: number;
}

const REFUSALS: Readonly<Record<CloudAgentErrorKind, readonly [status: number, code: string]>> = {
  'version-conflict': [409, 'CLOUD_DELEGATE_VERSION_CONFLICT'],
  unreachable: [503, 'CLOUD_DELEGATE_UNAVAILABLE'],
  'auth-required': [502, 'CLOUD_DELEGATE_DELEGATE_FAILED'],
  'not-found': [502, 'CLOUD_DELEGATE_DELEGATE_FAILED'],
  'server-error': [502, 'CLOUD_DELEGATE_DELEGATE_FAILED'],
  'bad-response': [502, 'CLOUD_DELEGATE_DELEGATE_FAILED'],
};

type AcceptedTask = Awaited<ReturnType<CloudAgentHttpClient['delegate']>>;

export function createCloudAgentToolService(deps: CloudAgentToolServiceDeps) {
  const { openTasks, logger, clock = clockOf(deps) } = deps;
  const { now = clock.now } = deps;
  const { pollIntervalMs = CLOUD_DELEGATE_POLL_INTERVAL_MS } = deps;
  const client = deps.client ?? new CloudAgentHttpClient({ baseUrl: deps.baseUrl, logger, clock });
  const tasks = deps.taskRegistry ?? createCloudDelegateTaskRegistry({ now, logger });
  const store = deps.tokenStore ?? MARKER_TOKENS.cloudDelegate.getSharedStore();
  const outcomes = createTaskOutcomes(now);
  const notices = createTaskNotices(deps);
  const accessNow = () => createTaskAccess(client, deps.voktTokenProvider);
  const relayResult = createResultRelay({
    tasks,
    openTasks,
    isWanted,
    store,
    outcomes,
    notices,
    randomToken: deps.randomToken ?? MARKER_TOKENS.cloudDelegate.createToken,
    clock,
    logger,
    deadlineMs: deps.deadlineMs ?? CLOUD_DELEGATE_DEADLINE_MS,
    pollIntervalMs,
  });
  const running = new Set<Delegation>();
  const choices = createTurnChoices(now);
  const callNames = createCallNames(now);

  /** False once nobody is there for whom to do it. */
  function isWanted(delegation: Delegation): boolean {
    return running.has(delegation) && delegation.access.isSignedIn();
  }

  /** No step may wait before the client's request is out: what the turn was given is dropped right afterwards. */
  async function handleCloudDelegate({
    authOk,
    body,
    isAbandoned,
  }: ToolEndpointRequest): Promise<ToolEndpointOutcome> {
    if (!authOk) return refuseCall(401, 'CLOUD_DELEGATE_UNAUTHENTICATED');
    const call = readToolCall(body, {
      toolId: CLOUD_DELEGATE_TOOL_ID,
      maxRequestIdLength: MAX_REQUEST_ID_LENGTH,
    });
    if (!call) return refuseCall(400, 'CLOUD_DELEGATE_BAD_REQUEST');
    const { sessionId, requestId, input: given } = call;
    const capabilityId = textOrEmpty(given.capabilityId);
    if (!DELEGATION_CAPABILITY_ID_PATTERN.test(capabilityId))
      return refuseCall(400, 'CLOUD_DELEGATE_BAD_CAPABILITY');
    const input = textOrEmpty(given.input);
    if (isBlank(input) || input.length > MAX_INPUT_LENGTH) return refuseCall(400, 'CLOUD_DELEGATE_BAD_INPUT');
    // A sub-agent works within the turn that made it: what is said there holds for it too.
    const askingSessionId = askingSessionOf(sessionId);
    const isFallback = given.autoFallback === true;
    // The task itself may quote the files.
    const isWithheld =
      !isFallback &&
      !choices.isChosen(askingSessionId, capabilityId) &&
      deps.isForModelOnly?.(askingSessionId);
    const localWork = choices.localToolOf(askingSessionId) ?? (isWithheld ? 'attached files' : undefined);
    if (localWork !== undefined) {
      logger?.warn(`cloud delegate rejected: local tool active (${localWork})`);
      return refuseCall(409, 'CLOUD_DELEGATE_LOCAL_TOOL_ACTIVE');
    }
    if (!isFallback) choices.noteAttempt(askingSessionId);
    const known = storedAnswer(store, call, delegationAnswer);
    if (known) return known;
    const own = callNames.named(call);
    // The engine repeats a call under the same id of its own.
    return joinCall({ ...own, requestId: own.callId || requestId }, isAbandoned, (allGone) =>
      delegate(own, capabilityId, { isFallback, isAbandoned: allGone }),
    );
  }

  async function delegate(
    call: ToolCall,
    capabilityId: string,
    { isFallback, isAbandoned }: Pick<Delegation, 'isFallback' | 'isAbandoned'>,
  ): Promise<ToolEndpointOutcome> {
    const { sessionId, callId } = call;
    if (tasks.find(sessionId, callId) === null) {
      const isAsked = [...running].some((other) => isAskingFor(other, sessionId, capabilityId));
      const gate = tasks.delegationGate(sessionId, capabilityId);
      if (isAsked || !gate.allowed) {
        const reason = isAsked ? 'blocked-in-flight' : gate.reason;
        logger?.warn(`cloud delegate rejected by gate (${reason}): ${capabilityId}`);
        return refuseCall(409, 'CLOUD_DELEGATE_DUPLICATE');
      }
    }
    const access = accessNow();
    if (!access) return refuseCall(503, 'CLOUD_DELEGATE_UNAVAILABLE');
    const delegation = newDelegation(call, capabilityId, access, {
      isFallback,
      isAbandoned,
      askedAt: now(),
    });
    running.add(delegation);
    try {
      const taskId = await handOver(delegation);
      return typeof taskId === 'string' ? await relayResult(delegation, taskId) : taskId;
    } finally {
      end(delegation);
    }
  }

  function end(delegation: Delegation): void {
    running.delete(delegation);
    notices.tellWork(delegation, false);
  }

  /** Answers the task's id, or why there is none. */
  async function handOver(delegation: Delegation): Promise<string | ToolEndpointOutcome> {
    const { call, askingSessionId, capabilityId, isFallback } = delegation;
    const { sessionId, input: given } = call;
    const request = buildDelegation({
      sessionId,
      callId: call.callId,
      capabilityId,
      input: textOrEmpty(given.input),
      selectionSnapshot: given.selectionSnapshot,
      attachmentRefs: given.attachmentRefs,
      intentRefs: choices.attachmentsOf(askingSessionId),
      isChosen: isFallback || choices.isChosen(askingSessionId, capabilityId),
      resolveAttachmentInjection: deps.resolveAttachmentInjection,
    });
    let accepted: AcceptedTask;
    try {
      accepted = await askCloud(delegation, request);
    } catch (error) {
      const kind = error instanceof CloudAgentError ? error.kind : null;
      logger?.warn(
        kind === 'version-conflict'
          ? `cloud delegate version conflict: capability=${capabilityId}`
          : 'cloud delegate request failed',
      );
      if (isFallback && isWanted(delegation)) notices.tellUndone(delegation, reasonForRefusal(kind));
      return refuseCall(...(kind ? REFUSALS[kind] : ([500, 'CLOUD_DELEGATE_INTERNAL'] as const)));
    }
    noteAccepted(delegation, accepted);
    return accepted.taskId;
  }

  async function askCloud(delegation: Delegation, request: CloudAgentDelegateInput): Promise<AcceptedTask> {
    const { call, askingSessionId, access, capabilityId } = delegation;
    const isRepeated = callNames.wasSent(call);
    callNames.noteSent(call);
    const onLate = () => {
      delegation.isUncertain = true;
      if (!delegation.isCancelled) notices.tellWork(delegation, true);
    };
    const patience = { clock, intervalMs: pollIntervalMs, onLate };
    const accepted = await askUntilAnswered(access, request, patience);
    const { taskId, idempotentReplay, wasAskedAgain } = accepted;
    if (!idempotentReplay || isRepeated) return accepted;
    const isKnown =
      tasks.findByTaskId(taskId) !== null ||
      openTasks?.leftIn(askingSessionId, access.user).some((task) => task.taskId === taskId);
    if (!isKnown && (wasAskedAgain || !(await isAnother(access, taskId, capabilityId)))) return accepted;
    // That is the task of an earlier turn, from before the host was started or long ago.
    if (delegation.isCancelled)
      throw new CloudAgentError('unreachable', 'nobody waits for the task any more');
    notices.tellWork(delegation, false);
    delegation.call = withNewId(call);
    notices.tellWork(delegation, true);
    callNames.noteSent(delegation.call);
    const requestId = toDelegateRequestId(call.sessionId, delegation.call.callId);
    return askUntilAnswered(access, { ...request, requestId }, patience);
  }

  function noteAccepted(delegation: Delegation, { taskId, idempotentReplay }: AcceptedTask): void {
    const { call, askingSessionId, capabilityId, access, choiceId } = delegation;
    const { sessionId, callId, requestId } = call;
    // Before it has its id: of several that are being asked for, a page tells by that which one it is.
    notices.tellWork(delegation, false);
    delegation.taskId = taskId;
    if (!delegation.isCancelled)
      openTasks?.note({ taskId, capabilityId, sessionId: askingSessionId, user: access.user, choiceId });
    tasks.register({
      taskId,
      sessionId,
      callId,
      requestId,
      capabilityId,
      registeredAt: now(),
      countTowardsGate: delegation.turnEndedAt === null,
    });
    logger?.info(
      `cloud delegate accepted: task=${taskId} capability=${capabilityId} replay=${idempotentReplay}`,
    );
    if (delegation.isCancelled) {
      tasks.markTerminal(taskId, 'cancelled');
      access.cancelTask(taskId).catch(() => {});
    } else notices.tellWork(delegation, true);
  }

  /** As if it were a fallback that has just been accepted. */
  async function resume(task: OpenTask, access: TaskAccess): Promise<void> {
    const { taskId, capabilityId, sessionId, choiceId } = task;
    const callId = `resumed-${crypto.randomUUID()}`;
    const call = { toolId: CLOUD_DELEGATE_TOOL_ID, sessionId, requestId: callId, callId, input: {} };
    const registeredAt = now();
    const delegation: Delegation = {
      ...newDelegation(call, capabilityId, access, { isFallback: true, askedAt: registeredAt }),
      isResumed: true,
      choiceId,
      taskId,
    };
    tasks.register({ ...call, taskId, capabilityId, registeredAt, countTowardsGate: false });
    running.add(delegation);
    await relayResult(delegation, taskId).finally(() => end(delegation));
  }

  /** The user would have to pay again for what the turn's answer hasn't told him: that is followed on. */
  function clearTurnTerminal(sessionId: string, endedAt = Number.POSITIVE_INFINITY): void {
    openTasks?.endTurn(sessionId, endedAt, false);
    tasks.clearTurnTerminal(sessionId, endedAt);
    store.clearTurnTerminal(sessionId, endedAt);
    callNames.clearTurnTerminal(sessionId, endedAt);
    choices.clearTurnTerminal(sessionId, endedAt);
    for (const delegation of running)
      if (delegation.call.sessionId === sessionId && delegation.askedAt <= endedAt)
        delegation.turnEndedAt ??= Math.min(endedAt, now());
    followOpenTasks(sessionId);
  }

  function followOpenTasks(sessionId: string): void {
    const access = accessNow();
    if (!access) return;
    const followed = new Set([...running].map(({ taskId }) => taskId));
    for (const task of openTasks?.leftIn(sessionId, access.user) ?? [])
      if (!followed.has(task.taskId)) void resume(task, access);
    const tellAll = () => {
      for (const delegation of running) {
        const isOwn = delegation.askingSessionId === sessionId && delegation.access.user === access.user;
        if (isOwn && !delegation.isCancelled) notices.tellWork(delegation, true);
      }
    };
    // Where a turn has ended, the page is to hear of that first: the work isn't the running answer's.
    queueMicrotask(tellAll);
  }

  /** Answers how many tasks the cloud has cancelled. */
  async function cancelDelegations(
    sessionId: string,
    isMeant: (delegation: Delegation) => boolean,
  ): Promise<number> {
    tasks.clearTurnTerminal(sessionId);
    const cancelled = [...running].filter(
      (one) => one.askingSessionId === sessionId && !one.isCancelled && isMeant(one),
    );
    for (const delegation of cancelled) {
      delegation.isCancelled = true;
      notices.tellWork(delegation, false);
    }
    // What the cloud hasn't accepted yet is cancelled once it has.
    const active = cancelled.flatMap(({ taskId }) => taskId ?? []);
    openTasks?.strike(({ taskId }) => active.includes(taskId));
    for (const taskId of active) tasks.markTerminal(taskId, 'cancelled');
    const token = deps.voktTokenProvider();
    if (active.length === 0 || !token) return 0;
    let count = 0;
    for (const taskId of active) {
      await client.cancelTask(token, taskId).then(
        () => {
          count += 1;
        },
        () => {},
      );
    }
    logger?.info(
      `cloud delegate cancel cascade: session=${sessionId} requested=${active.length} ok=${count}`,
    );
    return count;
  }

  return {
    handleCloudDelegate,
    /** With those of its sub-agents, whose files are shown where the user has asked. */
    activeTaskCount: (sessionId: string, taskId?: string): number =>
      [...running].filter(
        ({ askingSessionId, call, taskId: id }) =>
          askingSessionId === sessionId &&
          (taskId === undefined || id === taskId) &&
          tasks.find(call.sessionId, call.callId)?.status === 'running',
      ).length,
    findTaskOutcome(sessionId: string, taskId: string): CloudDelegateTaskOutcome | null {
      const { user } = accessNow() ?? {};
      return user === undefined ? null : outcomes.find(user, sessionId, taskId);
    },
    readTaskOutcome: async (taskId: string, artifactId: string) => {
      const access = accessNow();
      return access && readTaskOutcome(access, { taskId, artifactId }, { clock, pollIntervalMs });
    },
    /** For a page that has come: tasks of the conversation that nobody follows are followed to their end. */
    followOpenTasks,

    noteTurnDelegationIntent: choices.noteIntent,
    clearTurnDelegationIntent: choices.clearIntent,
    noteTurnLocalToolIntent: (intent: { readonly sessionId: string; readonly toolId: string }): void =>
      choices.noteLocalTool(askingSessionOf(intent.sessionId), intent.toolId),
    clearTurnLocalToolIntent: choices.clearLocalTool,

    /** Never fails, and doesn't wait for the task. */
    autoDelegateOnTurnTerminal({
      sessionId,
      turnKey,
      terminal,
      endedAt = Number.POSITIVE_INFINITY,
    }: {
      readonly sessionId: string;
      readonly turnKey: string;
      readonly terminal: 'completed' | 'failed';
      readonly endedAt?: number;
    }): void {
      openTasks?.endTurn(sessionId, endedAt, terminal === 'completed');
      const intent = choices.takeUndelegated(sessionId, turnKey, endedAt);
      if (!intent) return;
      const { capabilityId, question, selectionSnapshot, attachmentRefs = [] } = intent;
      logger?.info(
        `cloud delegate auto fallback: terminal=${terminal} capability=${capabilityId} ` +
          `attachments=${attachmentRefs.length} (no tool call this turn)`,
      );
      const callId = chosenWorkId(turnKey);
      const body = JSON.stringify({
        toolId: CLOUD_DELEGATE_TOOL_ID,
        requestId: `autoturn-${turnKey}`,
        sessionId,
        callId,
        capabilityId,
        input: question,
        ...(selectionSnapshot ? { selectionSnapshot } : {}),
        ...(attachmentRefs.length > 0 ? { attachmentRefs } : {}),
        autoFallback: true,
      });
      const wasDoneHere = choices.localToolOf(sessionId) !== undefined;
      handleCloudDelegate({ authOk: true, body }).then(
        ({ status }) => {
          if (status !== 200) logger?.warn(`cloud delegate auto fallback rejected: status=${status}`);
          if (wasDoneHere)
            notices.tellUndone(
              { askingSessionId: sessionId, taskId: null, call: { callId }, capabilityId },
              REASON_FOR_LOCAL_WORK,
            );
        },
        () => {},
      );
    },

    /** For an answer that the user has stopped, the end of which may be known already. */
    cancelSessionDelegations: (sessionId: string, stoppedAt = now()) =>
      cancelDelegations(sessionId, (delegation) => isStoppedAt(delegation, stoppedAt)),
    noteNothingConcluded: (subSessionId: string): void => openTasks?.forgetRelayedTo(subSessionId),
    clearTurnTerminal,
    /** For a conversation that the user deletes. */
    clearSession(sessionId: string): void {
      // What earlier runs of the host have left is cancelled with the rest.
      followOpenTasks(sessionId);
      void cancelDelegations(sessionId, () => true);
      for (const delegation of running)
        if ([delegation.askingSessionId, delegation.call.sessionId].includes(sessionId))
          running.delete(delegation);
      openTasks?.strike((task) => task.sessionId === sessionId);
      clearTurnTerminal(sessionId);
      tasks.clearSession(sessionId);
      store.clearSession(sessionId);
      outcomes.clearSession(sessionId);
    },
    disposeAll(): void {
      tasks.disposeAll();
      store.disposeAll();
      outcomes.clear();
      for (const delegation of running) delegation.turnEndedAt ??= now();
      choices.disposeAll();
    },
  };
}

function clockOf({ now, setTimer, clearTimer }: CloudAgentToolServiceDeps): Clock {
  if (!setTimer) return realClock;
  return {
    now: now ?? realClock.now,
    setTimeout: (handler, delayMs) => setTimer(delayMs, handler),
    clearTimeout: clearTimer ?? realClock.clearTimeout,
  };
}

/** False where the cloud doesn't say so: the user would pay for the same task again. */
function isAnother(access: TaskAccess, taskId: string, capabilityId: string): Promise<boolean> {
  return access.getTask(taskId).then(
    (task) => task.isTerminal || (task.capabilityId !== '' && task.capabilityId !== capabilityId),
    () => false,
  );
}
