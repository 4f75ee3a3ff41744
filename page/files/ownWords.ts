// Finds out whether another program has overwritten the user's changes to a file by mistake. This is assumed if more
// than two thirds of the words are gone that the user's last save added, or if the file contains exactly a text from
// before a save. In all other cases, somebody has edited the text on purpose.

/** How often each group of three characters occurs. A short addition such as “是” may also occur elsewhere. */
type GroupCounts = ReadonlyMap<string, number>;
export type CountedGroup = readonly [letters: string, count: number];

const MAX_KEPT_GROUPS = 1000;
const MAX_FORMER_TEXTS = 100;
/** How many unchanged characters around a change are also compared, so that no group is cut at the edge. */
const CONTEXT_LENGTH = 32;

export class OwnWords {
  /** The groups that the user has added and that are still in the file. */
  #groups: GroupCounts;
  /** Hashes of the texts that the user's saves have replaced. */
  readonly #formerTextHashes: Set<string>;

  constructor(kept: readonly CountedGroup[] = []) {
    this.#groups = new Map(kept.filter(([, count]) => count > 0));
    this.#formerTextHashes = new Set(kept.filter(([, count]) => count === 0).map(([hash]) => hash));
  }

  /**
   * Returns the data for the cache. The hashes are stored as groups with the count 0. Of a long text, only some groups
   * are stored, which is enough.
   */
  toStored(): readonly CountedGroup[] {
    const hashesAsGroups = [...this.#formerTextHashes]
      .slice(-MAX_FORMER_TEXTS)
      .map((hash) => [hash, 0] as const);
    return [...hashesAsGroups, ...[...this.#groups].slice(0, MAX_KEPT_GROUPS)];
  }

  /** Call this after each save. If the user has only deleted something, the words of earlier saves stay remembered. */
  markSaved(before: string, text: string): void {
    this.#formerTextHashes.add(shortHashOf(before));
    // If the user has brought back an earlier text himself, that text is the current one again.
    this.#formerTextHashes.delete(shortHashOf(text));
    const added = newGroupsIn(text, before);
    if (added.size > 0) this.#groups = added;
    else this.forgetRemoved(before, text);
  }

  forgetRemoved(before: string, text: string): void {
    this.#groups = subtractGroups(this.#groups, newGroupsIn(before, text));
  }

  /** True if another program has overwritten the user's words when it changed the text to `next`. */
  areLost(text: string, next: string): boolean {
    if (this.#formerTextHashes.has(shortHashOf(next))) return true;
    const remaining = subtractGroups(this.#groups, newGroupsIn(text, next));
    return totalCountOf(remaining) * 3 < totalCountOf(this.#groups);
  }
}

/** Returns a short hash. Two different texts hardly ever have the same one. */
function shortHashOf(text: string): string {
  let hash = text.length;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  return `${text.length} ${hash}`;
}

/** Returns the groups that occur more often in the text than in the other text. */
function newGroupsIn(text: string, other: string): GroupCounts {
  const [start, end] = commonEnds(text, other);
  const counts = new Map<string, number>();
  const countGroups = (part: string, by: number) => {
    // Punctuation and spaces between two words count as a single space.
    const letters = ` ${part} `.replace(/[\p{P}\s]+/gu, ' ');
    for (let at = 3; at <= letters.length; at++) {
      const group = letters.slice(at - 3, at);
      counts.set(group, (counts.get(group) ?? 0) + by);
    }
  };
  countGroups(text.slice(start, text.length - end), 1);
  countGroups(other.slice(start, other.length - end), -1);
  return new Map([...counts].filter(([, more]) => more > 0));
}

/**
 * Returns how many characters at the start and at the end needn't be compared, because they are the same in both texts.
 * This makes a small change in a long text fast.
 */
function commonEnds(text: string, other: string): readonly [start: number, end: number] {
  const shorter = Math.min(text.length, other.length);
  let start = 0;
  while (start < shorter && text[start] === other[start]) start++;
  let end = 0;
  while (end < shorter - start && text.at(-1 - end) === other.at(-1 - end)) end++;
  return [Math.max(0, start - CONTEXT_LENGTH), Math.max(0, end - CONTEXT_LENGTH)];
}

function subtractGroups(groups: GroupCounts, missing: GroupCounts): GroupCounts {
  const remaining = [...groups].map(([group, count]) => [group, count - (missing.get(group) ?? 0)] as const);
  return new Map(remaining.filter(([, count]) => count > 0));
}

const totalCountOf = (groups: GroupCounts): number =>
  [...groups.values()].reduce((sum, count) => sum + count, 0);
