// Chooses the id under which a tool call is sent to the cloud agent. If an id was sent before, the cloud returns the
// existing task. So a call gets a new id if the engine has used its id for another task.
import { hash } from 'node:crypto';
import { textOrEmpty } from '#shared/simpleValues.ts';
import { idKey } from '../tools/idKey.ts';
import type { ToolCall } from '../tools/toolCall.ts';
import { createTurnNotes } from '../tools/turnNotes.ts';

export type CallIds = ReturnType<typeof createCallIds>;

export function createCallIds(now: () => number) {
  /** The calls that were sent to the cloud in the running turn of each session. `callId` is the id that was sent. */
  const sentCalls = createTurnNotes<{ readonly fingerprint: string; readonly callId: string }>(now);
  /** All ids sent since the host started. The cloud remembers them after the turn has ended. */
  const usedIds = new Set<string>();
  const keyOf = ({ sessionId, callId }: ToolCall) => idKey(sessionId, callId);

  function wasSent({ sessionId, callId }: ToolCall): boolean {
    return sentCalls.of(sessionId).some((sent) => sent.callId === callId);
  }

  return {
    wasSent,
    markSent(call: ToolCall): void {
      usedIds.add(keyOf(call));
      sentCalls.add(call.sessionId, { fingerprint: fingerprintOf(call), callId: call.callId });
    },
    /**
     * Replaces the call's id if another task has used it before. A repeated call gets the same id as the first time.
     */
    withUniqueId(call: ToolCall): ToolCall {
      const fingerprint = fingerprintOf(call);
      const sentCall = sentCalls.of(call.sessionId).findLast((other) => other.fingerprint === fingerprint);
      if (sentCall) return { ...call, callId: sentCall.callId };
      return usedIds.has(keyOf(call)) ? withNewId(call) : call;
    },
    clearTurnTerminal: (sessionId: string, endedAt: number) => sentCalls.clear(sessionId, endedAt),
  };
}

/** Equal fingerprints mean that the engine has repeated the call. */
function fingerprintOf({ input: { callId, capabilityId, input } }: ToolCall): string {
  return hash('sha256', idKey(textOrEmpty(callId), textOrEmpty(capabilityId), textOrEmpty(input)));
}

/** Puts a random part before the call's id. It must come first, because a long request id is cut off at its end. */
export function withNewId(call: ToolCall): ToolCall {
  return { ...call, callId: `${crypto.randomUUID()}-${call.callId}` };
}
