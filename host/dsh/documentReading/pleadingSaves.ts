// Models save and ask for the document at once. So what concerns one form happens in the order in which it came, and no
// document is written before the model has read what a save has to tell: the user would take old values for new ones.
import { isRecord, parseJson } from '../../../src/services/dsh/text.ts';
import { idKey } from '../tools/idKey.ts';
import type { ToolCall } from '../tools/toolCall.ts';
import type { ToolEndpointOutcome } from '../tools/toolServices.ts';

export function createPleadingSaves() {
  const lastWorkByForm = new Map<string, Promise<unknown>>();
  /** By form and session, the last save with something to tell that the session's model hasn't read yet. */
  const unreadCallIds = new Map<string, string>();

  function runSerially<Result>(form: string, work: () => Result | Promise<Result>): Promise<Result> {
    const done = (lastWorkByForm.get(form) ?? Promise.resolve()).then(work);
    const ignoreResult = () => {};
    lastWorkByForm.set(form, done.then(ignoreResult, ignoreResult));
    return done;
  }

  return {
    runSave: (form: string, { sessionId, callId }: ToolCall, save: () => Promise<ToolEndpointOutcome>) =>
      runSerially(form, async () => {
        const outcome = await save();
        if (!isFullySaved(outcome)) unreadCallIds.set(idKey(form, sessionId), callId);
        return outcome;
      }),

    /** Waits for the form's saves. Once this was false, the next call to the model counts, whatever ids it holds. */
    areAnswersRead: (form: string, { sessionId }: ToolCall): Promise<boolean> =>
      runSerially(form, () => {
        const saveKey = idKey(form, sessionId);
        const isUnread = unreadCallIds.has(saveKey);
        if (isUnread) unreadCallIds.set(saveKey, '');
        return !isUnread;
      }),

    /** A call to the model names no session, but holds the ids of the tool calls whose answers it brings. */
    noteModelCall(body: Buffer): void {
      for (const [saveKey, callId] of unreadCallIds) if (body.includes(callId)) unreadCallIds.delete(saveKey);
    },
  };
}

function isFullySaved({ body }: ToolEndpointOutcome): boolean {
  const answer = parseJson(body);
  return isRecord(answer) && answer.status === 'saved' && answer.message === undefined;
}
