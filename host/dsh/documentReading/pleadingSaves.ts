// Runs the saves of a court form one after the other. Models often save values and request the document at the same
// time, so the document waits for the saves. If a save had an error or a message, the model must read it before the
// document is created. Otherwise the user would get a document with old values.
import { isRecord, parseJson } from '#shared/simpleValues.ts';
import { idKey } from '../tools/idKey.ts';
import type { ToolCall } from '../tools/toolCall.ts';
import type { ToolEndpointOutcome } from '../tools/toolServices.ts';

export function createPleadingSaves() {
  const lastWorkByForm = new Map<string, Promise<unknown>>();
  /** The ids of calls whose error or message the model hasn't read yet, by form and session. */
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

    /**
     * Waits for the form's running saves. Returns false if the model hasn't read their errors or messages yet. In this
     * case, they count as read after the next request to the model.
     */
    checkAnswersRead: (form: string, { sessionId }: ToolCall): Promise<boolean> =>
      runSerially(form, () => {
        const saveKey = idKey(form, sessionId);
        const isUnread = unreadCallIds.has(saveKey);
        if (isUnread) unreadCallIds.set(saveKey, '');
        return !isUnread;
      }),

    /**
     * Marks the answers in this request as read by the model. The request doesn't name its session, but contains the
     * ids of the tool calls that it answers.
     */
    markAnswersRead(body: Buffer): void {
      for (const [saveKey, callId] of unreadCallIds) if (body.includes(callId)) unreadCallIds.delete(saveKey);
    },
  };
}

function isFullySaved({ body }: ToolEndpointOutcome): boolean {
  const answer = parseJson(body);
  return isRecord(answer) && answer.status === 'saved' && answer.message === undefined;
}
