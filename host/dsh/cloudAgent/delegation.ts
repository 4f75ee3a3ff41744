// A `Delegation` is the host's record of one task for the cloud agent, from the request until the result.
import type { ToolCall } from '../tools/toolCall.ts';
import { askingSessionOf } from '../tools/toolServices.ts';
import type { CloudAgentArtifactSummary } from './client.ts';
import type { OpenTask } from './openTasks.ts';
import type { TaskAccess } from './taskAccess.ts';

export const CLOUD_DELEGATE_TOOL_ID = 'cloud_delegate';

export interface Delegation {
  /** The call's `callId` may differ from the engine's id, because the cloud needs a unique id. */
  call: ToolCall;
  /** The user's own conversation, even if one of its sub-agents requested the task. */
  readonly askingSessionId: string;
  readonly capabilityId: string;
  access: TaskAccess;
  readonly askedAt: number;
  /** True if no tool call waits for the result: the host started the task itself after the turn, or resumed it. */
  readonly isFallback: boolean;
  /** True if the user himself chose this kind of work for his question. Resumed tasks count as chosen. */
  readonly isChosen: boolean;
  /** The session whose running turn counts this task towards its limit. Null if no running turn does. */
  countingSessionId: string | null;
  /** Identifies the question that the task belongs to. `workIdOfTurn` creates this id. */
  readonly workId?: string;
  /** Returns true once the engine has stopped waiting: the turn's answer then won't include the result. */
  readonly isAbandoned?: () => boolean;
  /** True if the task was accepted earlier, and the host has started to follow it again. */
  readonly isResumed: boolean;
  /** Null until the cloud has accepted the task. */
  taskId: string | null;
  /** True once the cloud's response to the request is late or lost. The cloud may already be working on the task. */
  mayBeAccepted: boolean;
  /** True while the host waits before it repeats a request whose response was lost. */
  isRetryPending: boolean;
  isCancelled: boolean;
  /** True if the user has deleted the conversation. */
  isDeleted: boolean;
  /** The time from which the turn's answer can't include the result any more. Null while it still can. */
  turnEndedAt: number | null;
  /** Files that no page has shown yet. */
  unseenFiles: readonly CloudAgentArtifactSummary[];
}

export function createDelegation(
  call: ToolCall,
  capabilityId: string,
  access: TaskAccess,
  options: Pick<Delegation, 'isFallback' | 'isChosen' | 'isAbandoned' | 'askedAt' | 'workId'>,
): Delegation {
  return {
    call,
    askingSessionId: askingSessionOf(call.sessionId),
    capabilityId,
    access,
    ...options,
    countingSessionId: options.isFallback ? null : countingSessionOf(call.sessionId, options.isChosen),
    isResumed: false,
    taskId: null,
    mayBeAccepted: false,
    isRetryPending: false,
    isCancelled: false,
    isDeleted: false,
    turnEndedAt: options.isFallback ? options.askedAt : null,
    unseenFiles: [],
  };
}

/** Treats the resumed task like work that the user chose and that the host started after the turn. */
export function createResumedDelegation(task: OpenTask, access: TaskAccess, askedAt: number): Delegation {
  const { taskId, capabilityId, sessionId, choiceId: workId } = task;
  const callId = `resumed-${crypto.randomUUID()}`;
  const call = { toolId: CLOUD_DELEGATE_TOOL_ID, sessionId, requestId: callId, callId, input: {} };
  const options = { isFallback: true, isChosen: true, askedAt, workId };
  const delegation = createDelegation(call, capabilityId, access, options);
  return { ...delegation, isResumed: true, taskId };
}

/** Whether the result may be shown. False if the conversation was deleted or its user is no longer signed in. */
export function canShowResult({ isDeleted, access }: Delegation): boolean {
  return !isDeleted && access.isSignedIn();
}

/**
 * Returns the session whose turn counts the task. Work that the user chose counts for his own conversation, so that
 * sub-agents can't start it a second time.
 */
export function countingSessionOf(sessionId: string, isChosen: boolean): string {
  return isChosen ? askingSessionOf(sessionId) : sessionId;
}

/**
 * True if `other` requests the same work and the cloud hasn't accepted it yet. Accepted tasks are counted in the task
 * registry.
 */
export function isPendingFor(other: Delegation, countingSessionId: string, capabilityId: string): boolean {
  const isSame = other.countingSessionId === countingSessionId && other.capabilityId === capabilityId;
  return isSame && other.taskId === null;
}

/** True if the host has to show the result itself, because no answer of the model will include it. */
export function isDeliveredDirectly({ turnEndedAt, isCancelled }: Delegation): boolean {
  return turnEndedAt !== null && !isCancelled;
}

/** True if the task belongs to the answer that the user stopped at `stoppedAt`. Tasks of earlier answers go on. */
export function belongsToStoppedAnswer({ isFallback, turnEndedAt }: Delegation, stoppedAt: number): boolean {
  return !isFallback && (turnEndedAt === null || turnEndedAt >= stoppedAt);
}
