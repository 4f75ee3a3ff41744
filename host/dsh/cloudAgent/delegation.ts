// One request of a task, from the moment at which it passes the gate until its result is there.
import type { ToolCall } from '../tools/toolCall.ts';

export interface Delegation {
  readonly call: ToolCall;
  readonly capabilityId: string;
  /** The user's own choice, delegated after the turn because the model did not. */
  readonly isFallback: boolean;
  isAccepted: boolean;
  isCancelled: boolean;
  isTurnOver: boolean;
}

/** Whether the same is being asked for and the cloud hasn't answered yet; afterwards the gate knows of it. */
export function isAskingFor(other: Delegation, sessionId: string, capabilityId: string): boolean {
  const isSame = other.call.sessionId === sessionId && other.capabilityId === capabilityId;
  return isSame && !other.isAccepted && !other.isFallback && !other.isTurnOver;
}
