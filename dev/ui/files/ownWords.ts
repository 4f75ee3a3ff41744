// What the user's last save has brought into a file. Another program that writes without most of it doesn't know of it;
// somebody who has only corrected the text keeps most of it. Nor does a program that brings back just what stood there
// before a save, which may have only struck something out.

/** Of three letters each, with how often they come: an answer such as “是” may stand there already. */
type Groups = ReadonlyMap<string, number>;
export type Group = readonly [letters: string, count: number];

const MOST_KEPT = 1000;
const MOST_FORMER = 100;
/** Enough to have all groups that a change touches. */
const LETTERS_AROUND = 32;

export class OwnWords {
  /** So far as they still stand there. */
  #groups: Groups;
  /** The marks of the texts that his saves have replaced. */
  readonly #former: Set<string>;

  constructor(kept: readonly Group[] = []) {
    this.#groups = new Map(kept.filter(([, count]) => count > 0));
    this.#former = new Set(kept.filter(([, count]) => count === 0).map(([mark]) => mark));
  }

  /** Of a long text some are enough. The former texts are kept as groups that don't come at all. */
  toKeep(): readonly Group[] {
    const former = [...this.#former].slice(-MOST_FORMER).map((mark) => [mark, 0] as const);
    return [...former, ...[...this.#groups].slice(0, MOST_KEPT)];
  }

  /** Whoever only takes something away has brought nothing in. */
  noteSaving(before: string, text: string): void {
    this.#former.add(markOf(before));
    // What he has put back himself is no former text any more.
    this.#former.delete(markOf(text));
    const added = newGroupsIn(text, before);
    if (added.size > 0) this.#groups = added;
    else this.noteChange(before, text);
  }

  noteChange(before: string, text: string): void {
    this.#groups = without(this.#groups, newGroupsIn(before, text));
  }

  /** Whether whoever wrote the next text didn't know of them. */
  areLost(text: string, next: string): boolean {
    if (this.#former.has(markOf(next))) return true;
    const left = without(this.#groups, newGroupsIn(text, next));
    return countOf(left) * 3 < countOf(this.#groups);
  }
}

/** Short, and another one for nearly every other text. */
function markOf(text: string): string {
  let hash = text.length;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  return `${text.length} ${hash}`;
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
