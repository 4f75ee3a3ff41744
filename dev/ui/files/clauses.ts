// Whether another program knows what was written here: one that holds an earlier state writes without most of the new
// clauses, somebody who polishes the text keeps most of them.

/** As many as the text has more of than the other one: an answer such as “是” may stand there often. */
export const newClausesIn = (text: string, other: string): readonly string[] =>
  without(clausesOf(text), clausesOf(other));

/** Of those that still stand in the text. */
export function areMostMissing(clauses: readonly string[], text: string, other: string): boolean {
  const countIn = (others: readonly string[]) => clauses.length - without(clauses, others).length;
  return clauses.length > 0 && countIn(newClausesIn(text, other)) * 2 > countIn(clausesOf(text));
}

/** Whole ones: 同意 also stands in 不同意调解. */
const clausesOf = (text: string): readonly string[] =>
  text
    .split(/[，。；？！\n]/)
    .map((clause) => clause.trim())
    .filter(Boolean);

function without(clauses: readonly string[], others: readonly string[]): readonly string[] {
  const counts = new Map<string, number>();
  for (const clause of others) counts.set(clause, (counts.get(clause) ?? 0) + 1);
  return clauses.filter((clause) => {
    const count = counts.get(clause) ?? 0;
    counts.set(clause, count - 1);
    return count <= 0;
  });
}
