// Finds the texts that fit a question best. Chinese has no spaces between words, so any two neighbouring characters
// count as a word. Rare pairs of characters count more than frequent ones.

interface Searchable {
  readonly title: string;
  readonly text: string;
}

/** Texts are left out if their score is less than this share of the best score. */
const MIN_SHARE_OF_BEST = 0.5;

/** Returns the texts that match the query, the best first. */
export function bestMatches<Text extends Searchable>(
  query: string,
  texts: readonly Text[],
  limit: number,
): readonly Text[] {
  const characterPairs = characterPairsOf(query);
  const weights = characterPairs.map((pair) => {
    const matchingTextCount = texts.filter(({ title, text }) => (title + text).includes(pair)).length;
    return Math.log(1 + (texts.length - matchingTextCount + 0.5) / (matchingTextCount + 0.5));
  });
  const scored = texts.map((candidate) => {
    const scores = characterPairs.map((pair, index) => {
      const occurrences =
        candidate.text.split(pair).length - 1 + 2 * (candidate.title.split(pair).length - 1);
      return (weights[index] * occurrences) / (occurrences + 1);
    });
    return { candidate, score: scores.reduce((sum, score) => sum + score, 0) };
  });
  const bestScore = Math.max(...scored.map(({ score }) => score));
  return scored
    .filter(({ score }) => score > 0 && score >= bestScore * MIN_SHARE_OF_BEST)
    .sort((one, other) => other.score - one.score)
    .slice(0, limit)
    .map(({ candidate }) => candidate);
}

function characterPairsOf(query: string): string[] {
  const runs = query.match(/[\p{L}\p{N}]+/gu) ?? [];
  return [
    ...new Set(runs.flatMap((run) => [...run].slice(1).map((letter, index) => [...run][index] + letter))),
  ];
}
