// One task for the cloud, from the moment at which its request passes the gate until its result is there.
import type { ToolCall } from '../tools/toolCall.ts';
import { askingSessionOf } from '../tools/toolServices.ts';
import type { CloudAgentArtifactSummary } from './client.ts';
import type { OpenTask } from './openTasks.ts';
import type { TaskAccess } from './taskAccess.ts';

export const CLOUD_DELEGATE_TOOL_ID = 'cloud_delegate';

export interface Delegation {
  /** Its id is the one that the call goes by, which needn't be the engine's. */
  call: ToolCall;
  /** Where the user has asked: a sub-agent's session works for another. */
  readonly askingSessionId: string;
  readonly capabilityId: string;
  access: TaskAccess;
  readonly askedAt: number;
  /** The user's own choice, delegated after the turn because the model did not. */
  readonly isFallback: boolean;
  /** By the user, for his question. */
  readonly isChosen: boolean;
  /** The session in whose running turn it counts as bought; null where it counts in none, or that turn is over. */
  gateSessionId: string | null;
  /** Names the question for which it is done, as `workIdOfTurn` does. */
  readonly workId?: string;
  /** Whether the engine has given the call up: the answer of its turn won't tell the result. */
  readonly isAbandoned?: () => boolean;
  /** Accepted long ago, and followed again for the user. */
  readonly isResumed: boolean;
  /** Null until the cloud has accepted it. */
  taskId: string | null;
  /** The cloud may have it, but its answer is late, or got lost and is being asked for. */
  mayBeAccepted: boolean;
  /** The cloud's answer got lost, and it hasn't been asked again yet. */
  isAnswerLost: boolean;
  isCancelled: boolean;
  /** With its conversation. */
  isDeleted: boolean;
  /** Null while the turn runs that has asked for it, and whose answer will tell the result. */
  turnEndedAt: number | null;
  /** Files that came while no page was there to show them. */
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
    gateSessionId: options.isFallback ? null : gateSessionOf(call.sessionId, options.isChosen),
    isResumed: false,
    taskId: null,
    mayBeAccepted: false,
    isAnswerLost: false,
    isCancelled: false,
    isDeleted: false,
    turnEndedAt: options.isFallback ? options.askedAt : null,
    unseenFiles: [],
  };
}

/** As if it were a fallback that has just been accepted. */
export function createResumedDelegation(task: OpenTask, access: TaskAccess, askedAt: number): Delegation {
  const { taskId, capabilityId, sessionId, choiceId: workId } = task;
  const callId = `resumed-${crypto.randomUUID()}`;
  const call = { toolId: CLOUD_DELEGATE_TOOL_ID, sessionId, requestId: callId, callId, input: {} };
  const options = { isFallback: true, isChosen: true, askedAt, workId };
  const delegation = createDelegation(call, capabilityId, access, options);
  return { ...delegation, isResumed: true, taskId };
}

/** False once nobody is there for whom to do it. */
export function isWanted({ isDeleted, access }: Delegation): boolean {
  return !isDeleted && access.isSignedIn();
}

/** What the user has chosen is bought once for his question, whoever asks. */
export function gateSessionOf(sessionId: string, isChosen: boolean): string {
  return isChosen ? askingSessionOf(sessionId) : sessionId;
}

/** Whether the same is being asked for and the cloud hasn't answered yet; afterwards the gate knows of it. */
export function isPendingFor(other: Delegation, gateSessionId: string, capabilityId: string): boolean {
  const isSame = other.gateSessionId === gateSessionId && other.capabilityId === capabilityId;
  return isSame && other.taskId === null;
}

/** No answer of a turn will relay what comes of it, and the user still wants it. */
export function isDeliveredDirectly({ turnEndedAt, isCancelled }: Delegation): boolean {
  return turnEndedAt !== null && !isCancelled;
}

/** Whether it was asked for by the answer that the user stopped then. What comes after an answer he still wants. */
export function isStoppedWithAnswer({ isFallback, turnEndedAt }: Delegation, stoppedAt: number): boolean {
  return !isFallback && (turnEndedAt === null || turnEndedAt >= stoppedAt);
}
