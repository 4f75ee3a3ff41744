// What the user's last save has brought into a file. Another program that writes without most of it doesn't know of it;
// somebody who has only corrected the text keeps most of it. Nor does a program that brings back just what stood there
// before a save, which may have only struck something out.

/** Of three letters each, with how often they come: an answer such as “是” may stand there already. */
type GroupCounts = ReadonlyMap<string, number>;
export type Group = readonly [letters: string, count: number];

const MAX_KEPT_GROUPS = 1000;
const MAX_FORMER_TEXTS = 100;
/** Enough to have all groups that a change touches. */
const CONTEXT_LENGTH = 32;

export class OwnWords {
  /** So far as they still stand there. */
  #groups: GroupCounts;
  /** The marks of the texts that his saves have replaced. */
  readonly #formerTextHashes: Set<string>;

  constructor(kept: readonly Group[] = []) {
    this.#groups = new Map(kept.filter(([, count]) => count > 0));
    this.#formerTextHashes = new Set(kept.filter(([, count]) => count === 0).map(([mark]) => mark));
  }

  /** Of a long text some are enough. The former texts are kept as groups that don't come at all. */
  toStored(): readonly Group[] {
    const former = [...this.#formerTextHashes].slice(-MAX_FORMER_TEXTS).map((mark) => [mark, 0] as const);
    return [...former, ...[...this.#groups].slice(0, MAX_KEPT_GROUPS)];
  }

  /** Whoever only takes something away has brought nothing in. */
  markSaved(before: string, text: string): void {
    this.#formerTextHashes.add(shortHashOf(before));
    // What he has put back himself is no former text any more.
    this.#formerTextHashes.delete(shortHashOf(text));
    const added = newGroupsIn(text, before);
    if (added.size > 0) this.#groups = added;
    else this.markChanged(before, text);
  }

  markChanged(before: string, text: string): void {
    this.#groups = subtractGroups(this.#groups, newGroupsIn(before, text));
  }

  /** Whether whoever wrote the next text didn't know of them. */
  areLost(text: string, next: string): boolean {
    if (this.#formerTextHashes.has(shortHashOf(next))) return true;
    const left = subtractGroups(this.#groups, newGroupsIn(text, next));
    return totalCountOf(left) * 3 < totalCountOf(this.#groups);
  }
}

/** Short, and another one for nearly every other text. */
function shortHashOf(text: string): string {
  let hash = text.length;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  return `${text.length} ${hash}`;
}

/** Of which the text has more than the other one. */
function newGroupsIn(text: string, other: string): GroupCounts {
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
  return [Math.max(0, start - CONTEXT_LENGTH), Math.max(0, end - CONTEXT_LENGTH)];
}

function subtractGroups(groups: GroupCounts, missing: GroupCounts): GroupCounts {
  const left = [...groups].map(([group, count]) => [group, count - (missing.get(group) ?? 0)] as const);
  return new Map(left.filter(([, count]) => count > 0));
}

const totalCountOf = (groups: GroupCounts): number =>
  [...groups.values()].reduce((sum, count) => sum + count, 0);
