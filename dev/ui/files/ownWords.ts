// What the user's last save has brought into a file. Another program that writes without most of it doesn't know of it;
// somebody who has only corrected the text keeps most of it.

/** Of three letters each, with how often they come: an answer such as “是” may stand there already. */
type Groups = ReadonlyMap<string, number>;
export type Group = readonly [letters: string, count: number];

const MOST_KEPT = 1000;
/** Enough to have all groups that a change touches. */
const LETTERS_AROUND = 32;

export class OwnWords {
  /** So far as they still stand there. */
  #groups: Groups;

  constructor(kept: readonly Group[] = []) {
    this.#groups = new Map(kept);
  }

  /** Of a long text some are enough. */
  toKeep(): readonly Group[] {
    return [...this.#groups].slice(0, MOST_KEPT);
  }

  /** Whoever only takes something away has brought nothing in. */
  noteSaving(before: string, text: string): void {
    const added = newGroupsIn(text, before);
    if (added.size > 0) this.#groups = added;
    else this.noteChange(before, text);
  }

  noteChange(before: string, text: string): void {
    this.#groups = without(this.#groups, newGroupsIn(before, text));
  }

  /** Whether whoever wrote the next text didn't know of them. */
  areLost(text: string, next: string): boolean {
    const left = without(this.#groups, newGroupsIn(text, next));
    return countOf(left) * 3 < countOf(this.#groups);
  }
}

/** Of which the text has more than the other one. */
function newGroupsIn(text: string, other: string): Groups {
  const [start, end] = commonEnds(text, other);
  const counts = new Map<string, number>();
  const count = (part: string, by: number) => {
    // Whatever stands between words is one sign.
    const letters = ` ${part} `.replace(/[\p{P}\s]+/gu, ' ');
    for (let at = 3; at <= letters.length; at++) {
      const group = letters.slice(at - 3, at);
      counts.set(group, (counts.get(group) ?? 0) + by);
    }
  };
  count(text.slice(start, text.length - end), 1);
  count(other.slice(start, other.length - end), -1);
  return new Map([...counts].filter(([, more]) => more > 0));
}

/** A small change in a long text takes no time. */
function commonEnds(text: string, other: string): readonly [start: number, end: number] {
  const shorter = Math.min(text.length, other.length);
  let start = 0;
  while (start < shorter && text[start] === other[start]) start++;
  let end = 0;
  while (end < shorter - start && text.at(-1 - end) === other.at(-1 - end)) end++;
  return [Math.max(0, start - LETTERS_AROUND), Math.max(0, end - LETTERS_AROUND)];
}

function without(groups: Groups, missing: Groups): Groups {
  const left = [...groups].map(([group, count]) => [group, count - (missing.get(group) ?? 0)] as const);
  return new Map(left.filter(([, count]) => count > 0));
}

const countOf = (groups: Groups): number => [...groups.values()].reduce((sum, count) => sum + count, 0);
