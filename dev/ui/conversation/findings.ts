// What is wrong with an answer: articles that its checks haven't found, and files that nobody got. It goes wherever the
// answer goes: without it, an invented article would look checked there, and a missing letter delivered.
import type { DshTurnView } from '../../../src/services/dsh/messageProjection.ts';
import { isFilled } from '../../../src/services/dsh/text.ts';

export interface CheckedTurn {
  readonly view: DshTurnView | null;
  readonly files: readonly unknown[];
  readonly unsentFiles?: readonly unknown[];
}

export function findingsOf({ view, files, unsentFiles = [] }: CheckedTurn): readonly string[] {
  // The agent had no need to open what came with the question.
  const hasSentFiles = files.length > unsentFiles.length;
  return [view?.citationGateNotice, hasSentFiles ? null : view?.noEvidenceNotice].filter(isFilled);
}

/** The answer for who reads it outside the window. */
export const answerWithFindings = (turn: CheckedTurn): string =>
  [turn.view?.answerText ?? '', ...findingsOf(turn).map((words) => `（${words}）`)].join('\n\n');
