// The `spawn_agent` tool: the agent gives a part of a question to a sub-agent, which works in its own engine session.
// The tool returns the sub-agent's conclusion, with the source numbers that the page of the asking session uses.
import { hash, randomBytes } from 'node:crypto';
import type { SubAgentSummary } from '#shared/protocol/agentRequests.ts';
import { cutText, isBlank, textOrEmpty } from '#shared/simpleValues.ts';
import { createAwakeClock } from '../../common/awakeClock.ts';
import { type Clock, realClock } from '../../common/clock.ts';
import { dropOldest } from '../../common/dropOldest.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { idKey } from '../tools/idKey.ts';
import {
  registerRuntimeSession,
  SERVED_RUNTIME,
  unregisterRuntimeSession,
} from '../tools/runtimeSessionRegistry.ts';
import { answerCall, readToolCall, refuseCall, runOrJoinCall, type ToolCall } from '../tools/toolCall.ts';
import type { ToolEndpointOutcome, ToolEndpointRequest } from '../tools/toolServices.ts';
import type { SubAgentCitation } from './citationNumbers.ts';
import { buildSubAgentPrompt } from './subAgentPrompt.ts';
import { type SubAgentClient, type SubAgentEnd, SubAgentRun, type Timers } from './subAgentRun.ts';
import { createTurnCitations } from './turnCitations.ts';

const MAX_ACTIVE = 3;
const MAX_REQUEST_ID_LENGTH = 200;
const MAX_TEXT_LENGTH = 32_000;
const MAX_CONCLUSION_LENGTH = 65_536;
const DEADLINE_MS = 10 * 60 * 1000;
const ABANDONED_POLL_MS = 2_000;
const MAX_ENDED_TASKS = 64;
const MAX_TRACKED_SUB_SESSIONS = 512;

const EMPTY_CONCLUSION = '（子任务已结束但未返回正文。）';
const TRUNCATION_NOTE = '\n\n（结果超过长度上限，已截断）';

const STATUS_BY_REFUSAL = {
  UNAUTHENTICATED: 401,
  BAD_REQUEST: 400,
  BAD_TASK: 400,
  RECURSION_DENIED: 403,
  CAPACITY: 429,
  UNAVAILABLE: 503,
  FAILED: 500,
  TIMEOUT: 504,
  CANCELLED: 500,
} as const;

function refuse(reason: keyof typeof STATUS_BY_REFUSAL): ToolEndpointOutcome {
  return refuseCall(STATUS_BY_REFUSAL[reason], `SPAWN_AGENT_${reason}`);
}

export interface SpawnNormalizedCitations {
  readonly parentSessionId: string;
  /** The id of the tool call. It isn't unique: several sub-agents of a turn may have the same id. */
  readonly callId: string;
  readonly citations: readonly SubAgentCitation[];
}

export interface SpawnAgentServiceDeps {
  readonly sidecarClientProvider: () => SubAgentClient | null;
  readonly ensureSessionTier?: (sessionId: string) => Promise<unknown>;
  /**
   * Called when a sub-agent starts, because its files belong to the turn that is running then. The returned function is
   * called each time the sub-agent hands over files.
   */
  readonly createFilesListener?: (parentSessionId: string) => (presented: unknown) => void;
  /** Called with the sources that the page of the asking session doesn't show yet. */
  readonly onNormalizedCitations?: (found: SpawnNormalizedCitations) => void;
  /**
   * Called when a sub-agent has ended, so that data stored for its turn can be deleted. `hasConcluded` is false if the
   * sub-agent failed or was cancelled.
   */
  readonly onSubSessionSettled?: (subSessionId: string, hasConcluded: boolean) => void;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
  readonly randomToken?: () => string;
  readonly clock?: Clock;
  /** `now` and `scheduleTimer` can replace `clock`. `scheduleTimer` returns a function that cancels the timer. */
  readonly now?: () => number;
  readonly scheduleTimer?: (delayMs: number, run: () => void) => () => void;
  readonly deadlineMs?: number;
  readonly abandonedPollMs?: number;
}

interface Task {
  readonly taskId: string;
  readonly parentSessionId: string;
  readonly callId: string;
  readonly calledAt: number;
  /** Empty until the engine has created the session. */
  subSessionId: string;
  cancelRequested: boolean;
  /**
   * True if the turn that started this task ended while the task was running. The page then doesn't get the task's
   * sources, because the next turn numbers its own sources from 1.
   */
  isTurnOver: boolean;
  state: SubAgentSummary['state'];
  run: SubAgentRun | null;
}

/** The answer of a finished call. If the engine repeats the call in the same turn, it gets this answer again. */
interface KnownAnswer {
  readonly task: Task;
  readonly answer: ToolEndpointOutcome;
}

export function createSpawnAgentToolService(deps: SpawnAgentServiceDeps) {
  const { logger, now = realClock.now, scheduleTimer } = deps;
  const { clock = { ...realClock, now }, randomToken = () => randomBytes(12).toString('hex') } = deps;
  const turnCitations = createTurnCitations(clock.now);
  const tasks = new Map<string, Task>();
  const answerByCall = new Map<string, KnownAnswer>();
  const subSessionIds = new Set<string>();

  const runningTasks = () => [...tasks.values()].filter(({ state }) => state === 'running');
  const tasksOf = (parentSessionId: string) =>
    [...tasks.values()].filter((task) => task.parentSessionId === parentSessionId);

  async function handleSpawnAgent({
    authOk,
    body,
    isAbandoned,
  }: ToolEndpointRequest): Promise<ToolEndpointOutcome> {
    if (!authOk) return refuse('UNAUTHENTICATED');
    const call = readToolCall(body, { maxRequestIdLength: MAX_REQUEST_ID_LENGTH });
    if (!call) return refuse('BAD_REQUEST');
    const taskText = textOrEmpty(call.input.task);
    const context = textOrEmpty(call.input.context);
    if (isBlank(taskText) || taskText.length > MAX_TEXT_LENGTH || context.length > MAX_TEXT_LENGTH)
      return refuse('BAD_TASK');
    const { sessionId, requestId } = call;
    const prompt = buildSubAgentPrompt(taskText, context);
    if (subSessionIds.has(sessionId)) {
      logger?.warn(`spawn agent recursion denied: parent=${sessionId}`);
      return refuse('RECURSION_DENIED');
    }
    const knownAnswer = answerByCall.get(answerKey(call, prompt));
    if (knownAnswer) return knownAnswer.answer;
    // A sub-agent of an earlier turn may still be running with this request id. The new call must not get its answer.
    const earlierTasks = tasksOf(sessionId).filter(
      ({ callId, isTurnOver }) => isTurnOver && callId === requestId,
    );
    const sharedRequestId = idKey(answerKey(call, prompt), `${earlierTasks.length}`);
    return runOrJoinCall(
      { toolId: 'spawn_agent', sessionId, requestId: sharedRequestId },
      isAbandoned,
      (isAbandonedByAll) => spawn(call, prompt, isAbandonedByAll),
    );
  }

  async function spawn(
    call: ToolCall,
    prompt: string,
    isAbandonedByAll: () => boolean,
  ): Promise<ToolEndpointOutcome> {
    const activeTaskCount = runningTasks().length;
    if (activeTaskCount >= MAX_ACTIVE) {
      logger?.warn(`spawn agent capacity reached: active=${activeTaskCount}`);
      return refuse('CAPACITY');
    }
    const client = deps.sidecarClientProvider();
    if (!client) return refuse('UNAVAILABLE');
    const task: Task = {
      taskId: randomToken(),
      parentSessionId: call.sessionId,
      callId: call.requestId,
      calledAt: clock.now(),
      subSessionId: '',
      cancelRequested: false,
      isTurnOver: false,
      state: 'running',
      run: null,
    };
    tasks.set(task.taskId, task);
    const answer = await runSubAgent(task, client, prompt, isAbandonedByAll);
    // If the sub-agent was stopped because no caller waited any more, don't store the error: a repeated call then
    // starts a new sub-agent.
    if (!task.isTurnOver && (answer.status === 200 || !isAbandonedByAll())) {
      answerByCall.set(answerKey(call, prompt), { task, answer });
      dropOldest(answerByCall, MAX_ENDED_TASKS);
    }
    return answer;
  }

  async function runSubAgent(
    task: Task,
    client: SubAgentClient,
    prompt: string,
    isAbandoned: () => boolean,
  ): Promise<ToolEndpointOutcome> {
    const { taskId, parentSessionId } = task;
    const onFilesPresented = deps.createFilesListener?.(parentSessionId);
    const createdSession = await client.sessionCreate({ askingSessionId: parentSessionId }).catch(() => null);
    if (!createdSession?.sessionId || task.cancelRequested) {
      tasks.delete(taskId);
      return refuse(createdSession?.sessionId ? 'CANCELLED' : 'UNAVAILABLE');
    }
    const { sessionId } = createdSession;
    task.subSessionId = sessionId;
    subSessionIds.add(sessionId);
    dropOldest(subSessionIds, MAX_TRACKED_SUB_SESSIONS);
    registerRuntimeSession(sessionId, SERVED_RUNTIME);
    logger?.info(`spawn agent accepted: task=${taskId} parent=${parentSessionId} sub=${sessionId}`);
    task.run = new SubAgentRun({
      client,
      sessionId,
      requestId: `spawn-${taskId}`,
      prompt,
      timers: scheduleTimer ? timersOf(scheduleTimer) : createAwakeClock(clock),
      deadlineMs: deps.deadlineMs ?? DEADLINE_MS,
      abandonedPollMs: deps.abandonedPollMs ?? ABANDONED_POLL_MS,
      isAbandoned,
      ensurePermissions: deps.ensureSessionTier,
      onFilesPresented,
    });
    return finishTask(task, await task.run.outcome);
  }

  function finishTask(task: Task, end: SubAgentEnd): ToolEndpointOutcome {
    const { taskId, parentSessionId, subSessionId, callId } = task;
    task.state = end.state;
    task.run = null;
    const finalText = end.state === 'completed' ? end.finalText : null;
    const { text, added: citations } = turnCitations.renumberConclusion(
      parentSessionId,
      subSessionId,
      finalText,
    );
    if (citations.length > 0 && !task.isTurnOver) {
      turnCitations.notePanelCitations(parentSessionId, citations);
      deps.onNormalizedCitations?.({ parentSessionId, callId, citations });
    }
    unregisterRuntimeSession(subSessionId);
    deps.onSubSessionSettled?.(subSessionId, end.state === 'completed');
    const settledTasks = [...tasks.values()].filter(({ state }) => state !== 'running');
    for (const old of settledTasks.slice(0, -MAX_ENDED_TASKS)) tasks.delete(old.taskId);
    logger?.info(`spawn agent task ${end.state}: task=${taskId} parent=${parentSessionId}`);

    if (end.state === 'cancelled') return refuse('CANCELLED');
    if (end.state === 'failed') {
      if (end.timedOut) logger?.warn(`spawn agent deadline exceeded: task=${taskId}`);
      return refuse(end.timedOut ? 'TIMEOUT' : 'FAILED');
    }
    const conclusion = truncateConclusion(text ?? EMPTY_CONCLUSION);
    return answerCall({ taskId, status: 'completed', conclusion });
  }

  /**
   * Deletes the answers and the source numbers of the turn that ended at `endedAt`. Sub-agents that are still running
   * continue as long as a caller waits for them.
   */
  function clearTurnTerminal(parentSessionId: string, endedAt = Number.POSITIVE_INFINITY): void {
    turnCitations.clearShownCitations(parentSessionId, endedAt);
    const isOfEndedTurn = (task: Task) =>
      task.parentSessionId === parentSessionId && task.calledAt <= endedAt;
    for (const [key, { task }] of answerByCall) if (isOfEndedTurn(task)) answerByCall.delete(key);
    for (const task of runningTasks().filter(isOfEndedTurn)) task.isTurnOver = true;
  }

  /** Cancels the session's sub-agents. Returns how many were running. */
  async function cancelByParentSession(parentSessionId: string): Promise<number> {
    const tasksToCancel = tasksOf(parentSessionId).filter(({ state }) => state === 'running');
    const cancellations = tasksToCancel.map((task) => {
      task.cancelRequested = true;
      return task.run?.cancel();
    });
    turnCitations.clearShownCitations(parentSessionId);
    await Promise.all(cancellations);
    if (tasksToCancel.length > 0)
      logger?.info(`spawn agent cancelled ${tasksToCancel.length} task(s) of parent=${parentSessionId}`);
    return tasksToCancel.length;
  }

  return {
    handleSpawnAgent,
    cancelByParentSession,
    clearSession: cancelByParentSession,
    clearTurnTerminal,
    parentOf: (subSessionId: string): string | null =>
      subSessionId === ''
        ? null
        : ([...tasks.values()].find((task) => task.subSessionId === subSessionId)?.parentSessionId ?? null),
    runsOf: (parentSessionId: string): SubAgentSummary[] =>
      tasksOf(parentSessionId).map(({ callId, subSessionId, state }) => ({ callId, subSessionId, state })),
    hasRunningFor: (parentSessionId: string): boolean =>
      tasksOf(parentSessionId).some(({ state }) => state === 'running'),
    activeCount: (): number => runningTasks().length,

    notePanelCitations: turnCitations.notePanelCitations,
    recordSubCitations(subSessionId: string, callId: string, citations: readonly unknown[]): void {
      const isRunning = runningTasks().some((task) => task.subSessionId === subSessionId);
      if (subSessionId !== '' && isRunning) turnCitations.recordSubCitations(subSessionId, callId, citations);
    },
    /** Forgets which sources the page shows in the running turn. */
    resetCitationWindow: turnCitations.clearShownCitations,
  };
}

function timersOf(schedule: NonNullable<SpawnAgentServiceDeps['scheduleTimer']>): Timers {
  return {
    setTimeout: (run, delayMs) => schedule(delayMs, run),
    clearTimeout: (cancel) => (cancel as () => void)(),
  };
}

/**
 * Builds the key under which the answer to a call is stored. The key contains the prompt, because the next turn may use
 * the same request id before the host knows that the last turn has ended.
 */
function answerKey({ sessionId, requestId }: ToolCall, prompt: string): string {
  return idKey(sessionId, requestId, hash('sha256', prompt));
}

function truncateConclusion(conclusion: string): string {
  const cut = cutText(conclusion, MAX_CONCLUSION_LENGTH);
  return cut.length < conclusion.length ? cut + TRUNCATION_NOTE : cut;
}
