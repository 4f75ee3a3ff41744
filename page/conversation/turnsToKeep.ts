// Chooses which parts of a conversation are stored. The list of the agent's steps is always left out. If the rest is
// too long for the host's cache, all questions are stored with the names of their files and sources, then as many
// answers as possible, then the texts of sources and the agent's thoughts. Newer turns come first. The engine may lose
// its own record, so this may be the only copy.
import type { DshTurnView } from '#shared/messageProjection.ts';

interface TurnToKeep {
  readonly view: DshTurnView | null;
}

/** The cache takes 5 MB, and a character has up to 3 bytes. */
const MAX_KEPT_LENGTH = 1_700_000;
/** How many characters are reserved for the texts of sources and the agent's thoughts, however long the answers are. */
const RESERVED_PASSAGES_LENGTH = 400_000;

/** Returns all turns without their steps. If they are too long for the cache, leaves out more of their contents. */
export function turnsToKeep<Turn extends TurnToKeep>(turns: readonly Turn[]): readonly Turn[] {
  const whole = turns.map(withoutSteps);
  if (lengthOf(whole) <= MAX_KEPT_LENGTH) return whole;
  const answered = whole.map(withoutPassages);
  const kept = answered.map(withoutAnswer);
  let lengthLeft = MAX_KEPT_LENGTH - RESERVED_PASSAGES_LENGTH - lengthOf(kept);
  for (const richer of [answered, whole]) {
    for (let index = turns.length - 1; index >= 0; index -= 1) {
      const added = lengthOf(richer[index]) - lengthOf(kept[index]);
      if (added > lengthLeft) continue;
      lengthLeft -= added;
      kept[index] = richer[index];
    }
    lengthLeft += RESERVED_PASSAGES_LENGTH;
  }
  return kept;
}

const lengthOf = (value: object): number => JSON.stringify(value).length;

function changeView<Turn extends TurnToKeep>(
  turn: Turn,
  change: (view: DshTurnView) => Partial<DshTurnView>,
): Turn {
  return turn.view ? { ...turn, view: { ...turn.view, ...change(turn.view) } } : turn;
}

/** Removes the steps. One completed call of each tool stays: these calls show whether the agent has looked at files. */
const withoutSteps = <Turn extends TurnToKeep>(turn: Turn): Turn =>
  changeView(turn, ({ tools }) => {
    const completedCalls = tools.filter(({ phase }) => phase === 'completed');
    return {
      tools: [...new Map(completedCalls.map((tool) => [tool.toolId, tool])).values()],
      traceTimeline: [],
      // This text isn't needed: when the turn has ended, `answerText` contains it, too.
      restoredAnswerText: '',
    };
  });

const withoutPassages = <Turn extends TurnToKeep>(turn: Turn): Turn =>
  changeView(turn, ({ citations }) => ({
    citations: citations.map(({ chunk_text: _, metadata: __, ...citation }) => citation),
    thinkingText: '',
  }));

const withoutAnswer = <Turn extends TurnToKeep>(turn: Turn): Turn =>
  changeView(turn, () => ({ answerText: '' }));
