// What is kept of a conversation. Its steps aren't: only who follows it is shown them. Where it is longer than the host's
// cache takes, every question with its files and the titles of its sources stays, then the newest answers, then the newest
// passages and thoughts. What the engine doesn't tell any more is nowhere else.
import type { DshTurnView } from '../../../src/services/dsh/messageProjection.ts';

interface AnsweredTurn {
  readonly view: DshTurnView | null;
}

/** The cache takes 5 MB, and a character has up to 3 bytes. */
const MAX_KEPT_LENGTH = 1_700_000;
/** However long the answers are. */
const MAX_PASSAGES_LENGTH = 400_000;

export function turnsToKeep<Turn extends AnsweredTurn>(turns: readonly Turn[]): readonly Turn[] {
  const whole = turns.map(withoutSteps);
  if (lengthOf(whole) <= MAX_KEPT_LENGTH) return whole;
  const answered = whole.map(withoutPassages);
  const kept = answered.map(withoutAnswer);
  let lengthLeft = MAX_KEPT_LENGTH - MAX_PASSAGES_LENGTH - lengthOf(kept);
  for (const richer of [answered, whole]) {
    for (let index = turns.length - 1; index >= 0; index -= 1) {
      const added = lengthOf(richer[index]) - lengthOf(kept[index]);
      if (added > lengthLeft) continue;
      lengthLeft -= added;
      kept[index] = richer[index];
    }
    lengthLeft += MAX_PASSAGES_LENGTH;
  }
  return kept;
}

const lengthOf = (value: object): number => JSON.stringify(value).length;

function changeView<Turn extends AnsweredTurn>(
  turn: Turn,
  change: (view: DshTurnView) => Partial<DshTurnView>,
): Turn {
  return turn.view ? { ...turn, view: { ...turn.view, ...change(turn.view) } } : turn;
}

/** Of the tools, one of each kind tells whether the answer has looked at files. */
const withoutSteps = <Turn extends AnsweredTurn>(turn: Turn): Turn =>
  changeView(turn, ({ tools }) => {
    const completed = tools.filter(({ phase }) => phase === 'completed');
    return {
      tools: [...new Map(completed.map((tool) => [tool.toolId, tool])).values()],
      traceTimeline: [],
      // The answer holds it, once there is one.
      restoredAnswerText: '',
    };
  });

const withoutPassages = <Turn extends AnsweredTurn>(turn: Turn): Turn =>
  changeView(turn, ({ citations }) => ({
    citations: citations.map(({ chunk_text: _, metadata: __, ...citation }) => citation),
    thinkingText: '',
  }));

const withoutAnswer = <Turn extends AnsweredTurn>(turn: Turn): Turn =>
  changeView(turn, () => ({ answerText: '' }));
