// Explains to the user how an answer has ended.
import { DSH_RUNTIME_FAILURE_COPY } from '#shared/runtimeFailureCopy.ts';
import { wordsForTurnFailure } from '../common/errorTexts.ts';
import type { ShownTurn } from './question.ts';

const { userCopy: INTERRUPTED } = DSH_RUNTIME_FAILURE_COPY['turn-interrupted'];

/** Returns why an answer is missing or incomplete. Empty if the answer is complete or still being written. */
export function explainIncompleteAnswer({
  view,
  isWaiting,
  isStopped,
  files,
  unsentFiles = [],
}: ShownTurn): string {
  if (!view) return isWaiting ? '' : INTERRUPTED;
  // The engine also reports turns as cancelled that were interrupted by a power cut or a restart.
  if (view.status === 'cancelled') return isStopped ? view.phaseSummary : INTERRUPTED;
  if (view.status !== 'failed') return '';
  const words = wordsForTurnFailure(view);
  const isFileRead = view.failureCode === 'needs-authorization' && files.length > unsentFiles.length;
  return isFileRead ? `附上的文件已发给助手。${words}` : words;
}
