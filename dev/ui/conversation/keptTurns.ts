// What is kept of a conversation that is longer than the host's cache takes: every question with its files and the titles
// of its sources, then the newest passages of these, then the newest answers. The engine has the others.
import type { DshTurnView } from '../../../src/services/dsh/messageProjection.ts';

interface AnsweredTurn {
  readonly view: DshTurnView | null;
}

/** The cache takes 5 MB, and a character has up to 3 bytes. */
const KEPT_LENGTH = 1_700_000;

export function turnsToKeep<Turn extends AnsweredTurn>(turns: readonly Turn[]): readonly Turn[] {
  const whole = turns.map(withoutRepetition);
  if (lengthOf(whole) <= KEPT_LENGTH) return whole;
  const withPassages = whole.map(withoutAnswer);
  const kept = withPassages.map(withoutPassages);
  let left = KEPT_LENGTH - lengthOf(kept);
  for (const richer of [withPassages, whole])
    for (let index = turns.length - 1; index >= 0; index -= 1) {
      left -= lengthOf(richer[index]) - lengthOf(kept[index]);
      if (left < 0) return kept;
      kept[index] = richer[index];
    }
  return kept;
}

const lengthOf = (value: object): number => JSON.stringify(value).length;

/** A turn that the engine has told again holds its answer twice. */
function withoutRepetition<Turn extends AnsweredTurn>(turn: Turn): Turn {
  return turn.view?.answerText ? { ...turn, view: { ...turn.view, restoredAnswerText: '' } } : turn;
}

function withoutAnswer<Turn extends AnsweredTurn>(turn: Turn): Turn {
  const { view } = turn;
  return view
    ? { ...turn, view: { ...view, answerText: '', restoredAnswerText: '', thinkingText: '' } }
    : turn;
}

function withoutPassages<Turn extends AnsweredTurn>(turn: Turn): Turn {
  const { view } = turn;
  if (!view) return turn;
  const citations = view.citations.map(({ chunk_text: _, metadata: __, ...citation }) => citation);
  return { ...turn, view: { ...view, citations } };
}
