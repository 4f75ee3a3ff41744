// Models save and ask for the document at once. So what concerns one form happens in the order in which it came, and no
// document is written before the model has read what a save has to tell: the user would take old values for new ones.
import { isRecord, parseJson } from '../../../src/services/dsh/text.ts';
import { idKey } from '../tools/idKey.ts';
import type { ToolCall } from '../tools/toolCall.ts';
import type { ToolEndpointOutcome } from '../tools/toolServices.ts';

export function createPleadingSaves() {
  const lastOf = new Map<string, Promise<unknown>>();
  /** By form and session, the last save with something to tell that the session's model hasn't read yet. */
  const unread = new Map<string, string>();

  function inTurn<Result>(form: string, work: () => Result | Promise<Result>): Promise<Result> {
    const done = (lastOf.get(form) ?? Promise.resolve()).then(work);
    const over = () => {};
    lastOf.set(form, done.then(over, over));
    return done;
  }

  return {
    run: (form: string, { sessionId, callId }: ToolCall, save: () => Promise<ToolEndpointOutcome>) =>
      inTurn(form, async () => {
        const outcome = await save();
        if (!isAllKept(outcome)) unread.set(idKey(form, sessionId), callId);
        return outcome;
      }),

    /** Waits for the form's saves. Once this was false, the next call to the model counts, whatever ids it holds. */
    areRead: (form: string, { sessionId }: ToolCall): Promise<boolean> =>
      inTurn(form, () => {
        const own = idKey(form, sessionId);
        const isUnread = unread.has(own);
        if (isUnread) unread.set(own, '');
        return !isUnread;
      }),

    /** A call to the model names no session, but holds the ids of the tool calls whose answers it brings. */
    noteModelCall(body: Buffer): void {
      for (const [own, callId] of unread) if (body.includes(callId)) unread.delete(own);
    },
  };
}

function isAllKept({ body }: ToolEndpointOutcome): boolean {
  const answer = parseJson(body);
  return isRecord(answer) && answer.status === 'saved' && answer.message === undefined;
}
