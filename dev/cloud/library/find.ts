// Finds texts by the words of a question. Chinese has no blanks between them, so pairs of characters count as words; a
// rare pair counts more than one that stands in most texts.

interface Searchable {
  readonly title: string;
  readonly text: string;
}

/** What fits much worse than the best is left out. */
const WORST_SHARE = 0.5;

/** The best first; nothing where no word of the query occurs. */
export function bestMatches<Text extends Searchable>(
  query: string,
  texts: readonly Text[],
  limit: number,
): readonly Text[] {
  const pairs = pairsOf(query);
  const weights = pairs.map((pair) => {
    const holders = texts.filter(({ title, text }) => (title + text).includes(pair)).length;
    return Math.log(1 + (texts.length - holders + 0.5) / (holders + 0.5));
  });
  const scored = texts.map((found) => {
    const scores = pairs.map((pair, index) => {
      const times = found.text.split(pair).length - 1 + 2 * (found.title.split(pair).length - 1);
      return (weights[index] * times) / (times + 1);
    });
    return { found, score: scores.reduce((sum, score) => sum + score, 0) };
  });
  const best = Math.max(...scored.map(({ score }) => score));
  return scored
    .filter(({ score }) => score > 0 && score >= best * WORST_SHARE)
    .sort((one, other) => other.score - one.score)
    .slice(0, limit)
    .map(({ found }) => found);
}

function pairsOf(query: string): string[] {
  const runs = query.match(/[\p{L}\p{N}]+/gu) ?? [];
  return [
    ...new Set(runs.flatMap((run) => [...run].slice(1).map((letter, index) => [...run][index] + letter))),
  ];
}
