// Models save and ask for the document at once. So what concerns one form happens in the order in which it came, and no
// document is written beside a save that has something to tell the model: the user would take old values for new ones.
import { isRecord, parseJson } from '../../../src/services/dsh/text.ts';
import type { ToolEndpointOutcome } from '../tools/toolServices.ts';

export function createPleadingSaves() {
  const lastOf = new Map<string, Promise<unknown>>();
  /** By form, how many saves had something to tell. */
  const told = new Map<string, number>();

  function inTurn<Result>(form: string, work: () => Result | Promise<Result>): Promise<Result> {
    const done = (lastOf.get(form) ?? Promise.resolve()).then(work);
    const over = () => {};
    lastOf.set(form, done.then(over, over));
    return done;
  }

  return {
    run: (form: string, save: () => Promise<ToolEndpointOutcome>): Promise<ToolEndpointOutcome> =>
      inTurn(form, async () => {
        const outcome = await save();
        if (!isAllKept(outcome)) told.set(form, (told.get(form) ?? 0) + 1);
        return outcome;
      }),

    /** The result waits for the form's saves. It says whether all that ended since now have kept what they were given. */
    watch(form: string): () => Promise<boolean> {
      const known = told.get(form);
      return () => inTurn(form, () => told.get(form) === known);
    },
  };
}

function isAllKept({ body }: ToolEndpointOutcome): boolean {
  const answer = parseJson(body);
  return isRecord(answer) && answer.status === 'saved' && answer.message === undefined;
}
