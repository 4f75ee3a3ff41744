// Combines the questions with the engine's turns into the list that the page shows.
import {
  type DshTurnView,
  isRestoredTurnId,
  DSH_RESTORED_TURN_ID_PREFIX as RESTORED_PREFIX,
} from '#shared/messageProjection.ts';
import type { Question, ShownTurn } from './question.ts';

/** Returns the turns in the engine's order. A question without a turn keeps its place among the other questions. */
export function buildShownTurns(
  questions: readonly Question[],
  views: readonly DshTurnView[],
  shownBefore: readonly ShownTurn[],
): readonly ShownTurn[] {
  const shownViewByTurn = new Map(shownBefore.map(({ turnId, view }) => [turnId, view]));
  const viewOf = new Map(
    views.map((view) => {
      const turnId = view.turnId.replace(RESTORED_PREFIX, '');
      return [turnId, moreCompleteView(view, shownViewByTurn.get(turnId))];
    }),
  );
  const indexByTurn = new Map(questions.map(({ turnId }, place) => [turnId, place]));
  const shown: ShownTurn[] = [];
  let next = 0;
  const showUnanswered = (end: number) => {
    for (; next < end; next += 1) {
      const question = questions[next];
      if (!viewOf.has(question.turnId ?? '')) shown.push({ ...question, view: null });
    }
  };
  for (const [turnId, view] of viewOf) {
    const place = indexByTurn.get(turnId) ?? -1;
    showUnanswered(place);
    const question = questions[place] ?? { text: '', files: [], isWaiting: false };
    shown.push({ ...question, turnId, view });
  }
  showUnanswered(questions.length);
  return shown.map((turn, index) => {
    const isAskedAgain =
      hasFailed(turn) && shown.some((later, place) => place > index && isSameQuestion(later, turn));
    return reuseIfUnchanged({ ...turn, isAskedAgain }, shownBefore[index]);
  });
}

/**
 * Returns the new view of a turn, or the view that is already shown if it is more complete. The engine may send a
 * finished turn again from its beginning, and the user must not lose the text that he is reading.
 */
function moreCompleteView(view: DshTurnView, drawn: DshTurnView | null | undefined): DshTurnView {
  if (!drawn || drawn.status === 'streaming') return view;
  // If the shown turn has failed, the engine may still be writing its answer. Any other finished turn is only being
  // sent again.
  const isBehind =
    view.status === 'streaming'
      ? drawn.status !== 'failed' || view.answerText.length < drawn.answerText.length
      : isRestoredTurnId(view.turnId) && !isRestoredTurnId(drawn.turnId);
  return isBehind ? drawn : view;
}

const hasFailed = ({ view, isWaiting }: ShownTurn): boolean =>
  view ? view.status === 'failed' || view.status === 'cancelled' : !isWaiting;

function isSameQuestion(one: ShownTurn, other: ShownTurn): boolean {
  const filesAndChoices = ({ files, choices }: ShownTurn) =>
    JSON.stringify([files.map(({ id }) => id), { ...choices }]);
  // A question that is asked again with the button below its answer keeps `sentAs`, but may have other files.
  if (one.sentAs && one.sentAs === other.sentAs) return true;
  return one.text !== '' && one.text === other.text && filesAndChoices(one) === filesAndChoices(other);
}

/** Returns the previous object if the turn hasn't changed. Then the turn isn't drawn again. */
function reuseIfUnchanged(turn: ShownTurn, previousTurn: ShownTurn | undefined): ShownTurn {
  if (!previousTurn) return turn;
  const fields = Object.entries(previousTurn);
  const isSame =
    fields.length === Object.keys(turn).length &&
    fields.every(([name, value]) => turn[name as keyof ShownTurn] === value);
  return isSame ? previousTurn : turn;
}
