// Notices about what is wrong with an answer, for example if an article of law wasn't found, or if the user didn't get
// a file. Copies of the answer must contain them too: otherwise, an invented article would seem to be checked.
import type { DshTurnView } from '#shared/messageProjection.ts';
import { isFilled } from '#shared/simpleValues.ts';

export interface CheckedTurn {
  readonly view: DshTurnView | null;
  readonly files: readonly unknown[];
  readonly unsentFiles?: readonly unknown[];
}

export function warningsOf({ view, files, unsentFiles = [] }: CheckedTurn): readonly string[] {
  // If files were sent with the question, the agent knows their text without opening them.
  const hasSentFiles = files.length > unsentFiles.length;
  return [view?.citationGateNotice, hasSentFiles ? null : view?.noEvidenceNotice].filter(isFilled);
}

/** Returns the answer together with its notices, for readers outside this page. */
export const answerWithWarnings = (turn: CheckedTurn): string =>
  [turn.view?.answerText ?? '', ...warningsOf(turn).map((words) => `（${words}）`)].join('\n\n');
