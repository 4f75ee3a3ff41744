// The tool with which the local agent gives a professional task to the cloud agent and waits for the result. Each task
// costs the user points, so the same task must not be started twice.
import { workIdOfTurn } from '#shared/cloudTaskStages.ts';
import { DELEGATION_CAPABILITY_ID_PATTERN } from '#shared/protocol/bridgeTables.ts';
import { isBlank, textOrEmpty } from '#shared/simpleValues.ts';
import { type Clock, realClock, type TimerHandle } from '../../common/clock.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { type FamilyEntry, MARKER_TOKENS, type MarkerTokenStore } from '../tools/markerTokenStore.ts';
import { readToolCall, refuseCall, storedAnswer, type ToolCall } from '../tools/toolCall.ts';
import {
  askingSessionOf,
  type ToolEndpointOutcome,
  type ToolEndpointRequest,
  type TurnDelegationIntent,
} from '../tools/toolServices.ts';
import { createCallIds } from './callIds.ts';
import { CloudAgentHttpClient } from './client.ts';
import { CLOUD_DELEGATE_TOOL_ID } from './delegation.ts';
import { buildDelegateInput } from './delegationRequest.ts';
import { Delegations } from './delegations.ts';
import { createTaskSubmitter } from './handover.ts';
import { REASON_FOR_LOCAL_WORK } from './noResultReasons.ts';
import type { OpenTasks } from './openTasks.ts';
import { createTaskAccess } from './taskAccess.ts';
import { createTaskNotices, type TaskListeners, type TaskNotices } from './taskNotices.ts';
import { type CloudDelegateTaskOutcome, createTaskOutcomes } from './taskOutcomes.ts';
import { readTaskOutcome } from './taskReading.ts';
import { type CloudDelegateTaskRegistry, createCloudDelegateTaskRegistry } from './taskRegistry.ts';
import { createResultRelay, delegationAnswer } from './taskResult.ts';
import { createTurnChoices, type TurnChoices } from './turnChoices.ts';

export { CLOUD_DELEGATE_TOOL_ID };
export const CLOUD_DELEGATE_DEADLINE_MS = 390_000;
export const CLOUD_DELEGATE_POLL_INTERVAL_MS = 3_000;
const MAX_REQUEST_ID_LENGTH = 200;
const MAX_INPUT_LENGTH = 200_000;

export interface CloudAgentToolServiceDeps extends TaskListeners {
  readonly baseUrl: string;
  readonly voktTokenProvider: () => string | null;
  /** Returns the text of the files that are attached to the session's latest prompt. */
  readonly resolveAttachmentInjection?: (sessionId: string) => string | null;
  /** Returns the id of the session's running turn. Null if no running turn is known. */
  readonly runningTurnOf?: (sessionId: string) => string | null;
  /**
   * True if the user lets only his local agent read the attached files. The agent must then not send them to the cloud.
   */
  readonly areFilesForModelOnly?: (sessionId: string) => boolean;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
  readonly client?: Pick<CloudAgentHttpClient, 'delegate' | 'getTask' | 'cancelTask' | 'streamTask'>;
  readonly taskRegistry?: CloudDelegateTaskRegistry;
  /** Saves unfinished tasks. Without this, they are lost when the host ends. */
  readonly openTasks?: OpenTasks;
  readonly tokenStore?: MarkerTokenStore<FamilyEntry<'cloudDelegate'>>;
  readonly randomToken?: () => string;
  readonly clock?: Clock;
  /** `now`, `setTimer` and `clearTimer` can replace `clock`. Without `setTimer`, waiting uses the real time. */
  readonly now?: () => number;
  readonly setTimer?: (delayMs: number, handler: () => void) => TimerHandle;
  readonly clearTimer?: (handle: TimerHandle) => void;
  readonly deadlineMs?: number;
  readonly pollIntervalMs?: number;
}

export function createCloudAgentToolService(deps: CloudAgentToolServiceDeps) {
  const { openTasks, logger, clock = clockOf(deps) } = deps;
  const { now = clock.now, pollIntervalMs = CLOUD_DELEGATE_POLL_INTERVAL_MS } = deps;
  const client = deps.client ?? new CloudAgentHttpClient({ baseUrl: deps.baseUrl, logger, clock });
  const accessNow = () => createTaskAccess(client, deps.voktTokenProvider);
  const store = deps.tokenStore ?? MARKER_TOKENS.cloudDelegate.getSharedStore();
  const outcomes = createTaskOutcomes(now);
  const choices = createTurnChoices(now);
  const notices = createTaskNotices(deps);
  const tasks = deps.taskRegistry ?? createCloudDelegateTaskRegistry({ now, logger });
  const callIds = createCallIds(now);
  const sharedDeps = { tasks, openTasks, callIds, notices, clock, now, pollIntervalMs, logger };
  const { waitForCloudResponses, ...handover } = createTaskSubmitter({
    ...sharedDeps,
    buildRequest: (delegation) => buildDelegateInput(delegation, choices, deps.resolveAttachmentInjection),
  });
  const relayResult = createResultRelay({
    ...sharedDeps,
    store,
    outcomes,
    randomToken: deps.randomToken ?? MARKER_TOKENS.cloudDelegate.createToken,
    deadlineMs: deps.deadlineMs ?? CLOUD_DELEGATE_DEADLINE_MS,
  });
  const delegations = new Delegations({ ...sharedDeps, ...handover, relayResult, accessNow });

  return {
    ...createDelegateHandlers(deps, { store, choices, delegations, notices }),
    activeTaskCount: (sessionId: string, taskId?: string) => delegations.activeCount(sessionId, taskId),
    listRunningWork: () => delegations.listRunningWork(),
    findTaskOutcome(sessionId: string, taskId: string): CloudDelegateTaskOutcome | null {
      const { user } = accessNow() ?? {};
      return user === undefined ? null : outcomes.find(user, sessionId, taskId);
    },
    readTaskOutcome: async (taskId: string, artifactId: string) => {
      const access = accessNow();
      return access && readTaskOutcome(access, { taskId, artifactId }, { clock, pollIntervalMs });
    },
    /** Called when a page has opened the conversation. */
    followOpenTasks: (sessionId: string): void =>
      delegations.followOpenTasks(sessionId, deps.runningTurnOf?.(sessionId)),

    noteTurnDelegationIntent: choices.setIntent,
    clearTurnDelegationIntent: choices.clearIntent,
    noteTurnLocalToolIntent: (intent: { readonly sessionId: string; readonly toolId: string }): void =>
      choices.setLocalTool(askingSessionOf(intent.sessionId), intent.toolId),
    clearTurnLocalToolIntent: choices.clearLocalTool,

    /** Cancels the tasks of an answer that the user has stopped. The answer's turn may already have ended. */
    cancelSessionDelegations: (sessionId: string, stoppedAt = now()) =>
      delegations.cancelTasksOfAnswer(sessionId, stoppedAt),
    waitForCloudResponses,
    handleFailedSubAgent: (subSessionId: string): void => openTasks?.forgetRelayedTo(subSessionId),
    clearTurnTerminal(sessionId: string, endedAt = Number.POSITIVE_INFINITY): void {
      store.clearTurnTerminal(sessionId, endedAt);
      choices.clearTurnTerminal(sessionId, endedAt);
      delegations.endTurn(sessionId, endedAt);
    },
    /** Called when the user deletes the conversation. */
    clearSession(sessionId: string): void {
      delegations.clearSession(sessionId);
      choices.clearTurnTerminal(sessionId, Number.POSITIVE_INFINITY);
      store.clearSession(sessionId);
      outcomes.clearSession(sessionId);
    },
    disposeAll(): void {
      delegations.disposeAll();
      choices.disposeAll();
      store.disposeAll();
      outcomes.clear();
    },
  };
}

/**
 * Handles the engine's calls of the tool. If the user chose work that the model didn't request, the host makes the call
 * itself after the turn.
 */
function createDelegateHandlers(
  { runningTurnOf, areFilesForModelOnly, openTasks, logger }: CloudAgentToolServiceDeps,
  {
    store,
    choices,
    delegations,
    notices,
  }: {
    readonly store: MarkerTokenStore<FamilyEntry<'cloudDelegate'>>;
    readonly choices: TurnChoices;
    readonly delegations: Delegations;
    readonly notices: TaskNotices;
  },
) {
  /** Don't `await` anything before the request is built: the turn's choices may be deleted right after this call. */
  async function handleCloudDelegate(request: ToolEndpointRequest): Promise<ToolEndpointOutcome> {
    const call = readDelegateCall(request);
    if ('status' in call) return call;
    const capabilityId = textOrEmpty(call.input.capabilityId);
    const isFallback = call.input.autoFallback === true;
    // What the user chose for a turn also applies to the sub-agents that work for it.
    const askingSessionId = askingSessionOf(call.sessionId);
    const isChosen = isFallback || choices.isChosen(askingSessionId, capabilityId);
    // If the files must not reach the cloud, the task must not either: its text may quote them.
    const isWithheld = !isChosen && areFilesForModelOnly?.(askingSessionId);
    const localWork = choices.localToolOf(askingSessionId) ?? (isWithheld ? 'attached files' : undefined);
    if (localWork !== undefined) {
      logger?.warn(`cloud delegate rejected: local tool active (${localWork})`);
      return refuseCall(409, 'CLOUD_DELEGATE_LOCAL_TOOL_ACTIVE');
    }
    if (!isFallback) choices.recordAttempt(askingSessionId);
    const storedResult = storedAnswer(store, call, delegationAnswer);
    if (storedResult) return storedResult;
    const turnId = runningTurnOf?.(askingSessionId);
    const workId = (isFallback ? call.callId : turnId && workIdOfTurn(turnId)) || undefined;
    const { isAbandoned } = request;
    return delegations.delegate(call, capabilityId, { isFallback, isChosen, isAbandoned, workId });
  }

  /**
   * At the end of a turn, starts the work that the user chose if the model didn't request it. Doesn't wait for the
   * result.
   */
  function autoDelegateOnTurnTerminal({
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
    const { capabilityId, attachmentRefs = [] } = intent;
    logger?.info(
      `cloud delegate auto fallback: terminal=${terminal} capability=${capabilityId} ` +
        `attachments=${attachmentRefs.length} (no tool call this turn)`,
    );
    const wasDoneLocally = choices.localToolOf(sessionId) !== undefined;
    handleCloudDelegate({ authOk: true, body: buildFallbackCall(intent, turnKey) }).then(
      ({ status }) => {
        if (status !== 200) logger?.warn(`cloud delegate auto fallback rejected: status=${status}`);
        const call = { callId: workIdOfTurn(turnKey) };
        const work = { askingSessionId: sessionId, taskId: null, call, capabilityId };
        if (wasDoneLocally) notices.reportNoResult(work, REASON_FOR_LOCAL_WORK);
      },
      () => {},
    );
  }

  return { handleCloudDelegate, autoDelegateOnTurnTerminal };
}

/** Returns the call, or an error response if the request isn't valid. */
function readDelegateCall({ authOk, body }: ToolEndpointRequest): ToolCall | ToolEndpointOutcome {
  if (!authOk) return refuseCall(401, 'CLOUD_DELEGATE_UNAUTHENTICATED');
  const call = readToolCall(body, {
    toolId: CLOUD_DELEGATE_TOOL_ID,
    maxRequestIdLength: MAX_REQUEST_ID_LENGTH,
  });
  if (!call) return refuseCall(400, 'CLOUD_DELEGATE_BAD_REQUEST');
  if (!DELEGATION_CAPABILITY_ID_PATTERN.test(textOrEmpty(call.input.capabilityId)))
    return refuseCall(400, 'CLOUD_DELEGATE_BAD_CAPABILITY');
  const input = textOrEmpty(call.input.input);
  const isValid = !isBlank(input) && input.length <= MAX_INPUT_LENGTH;
  return isValid ? call : refuseCall(400, 'CLOUD_DELEGATE_BAD_INPUT');
}

/** Builds the request for work that the user chose but the model didn't request. */
function buildFallbackCall(intent: TurnDelegationIntent, turnKey: string): string {
  const { sessionId, capabilityId, question, selectionSnapshot, attachmentRefs = [] } = intent;
  return JSON.stringify({
    toolId: CLOUD_DELEGATE_TOOL_ID,
    requestId: `autoturn-${turnKey}`,
    sessionId,
    callId: workIdOfTurn(turnKey),
    capabilityId,
    input: question,
    ...(selectionSnapshot ? { selectionSnapshot } : {}),
    ...(attachmentRefs.length > 0 ? { attachmentRefs } : {}),
    autoFallback: true,
  });
}

function clockOf({ now, setTimer, clearTimer }: CloudAgentToolServiceDeps): Clock {
  if (!setTimer) return realClock;
  return {
    now: now ?? realClock.now,
    setTimeout: (handler, delayMs) => setTimer(delayMs, handler),
    clearTimeout: clearTimer ?? realClock.clearTimeout,
  };
}
