// By which id a delegated call goes here and at the cloud, which gives the same task for the same id. Mostly it is the
// engine's own. But in a later turn the engine may use an id again, for another task; and that turn may begin before the
// end of the last one is known here, and while its request is still on the way.
import { hash } from 'node:crypto';
import { textOrEmpty } from '../../../src/services/dsh/text.ts';
import { idKey } from '../tools/idKey.ts';
import type { ToolCall } from '../tools/toolCall.ts';
import { createTurnNotes } from '../tools/turnNotes.ts';

export type CallNames = ReturnType<typeof createCallNames>;

export function createCallNames(now: () => number) {
  /** The running turns' calls for which the cloud was asked: what the engine gave, and the id that they go by. */
  const sentCalls = createTurnNotes<{ readonly fingerprint: string; readonly callId: string }>(now);
  /** Those of all turns: the cloud forgets none. */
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
    /** The call under its id. */
    withUniqueId(call: ToolCall): ToolCall {
      const fingerprint = fingerprintOf(call);
      const sent = sentCalls.of(call.sessionId).findLast((other) => other.fingerprint === fingerprint);
      if (sent) return { ...call, callId: sent.callId };
      return usedIds.has(keyOf(call)) ? withNewId(call) : call;
    },
    clearTurnTerminal: (sessionId: string, endedAt: number) => sentCalls.clear(sessionId, endedAt),
  };
}

/** The same for a call that the engine repeats. */
function fingerprintOf({ input: { callId, capabilityId, input } }: ToolCall): string {
  return hash('sha256', idKey(textOrEmpty(callId), textOrEmpty(capabilityId), textOrEmpty(input)));
}

/** Begins with what is new: a long id is cut at its end. */
export function withNewId(call: ToolCall): ToolCall {
  return { ...call, callId: `${crypto.randomUUID()}-${call.callId}` };
}
