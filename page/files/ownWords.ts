// Finds out whether another program has overwritten the user's changes to a file by mistake. This is assumed if more
// than two thirds of the words are gone that the user's last save added, or if the file contains exactly a text from
// before a save. In all other cases, somebody has edited the text on purpose.
import { countEqual } from '../common/countEqual.ts';

/** How often each trigram (three characters) occurs. A short addition such as “是” may also occur elsewhere. */
type TrigramCounts = ReadonlyMap<string, number>;
export type CountedTrigram = readonly [letters: string, count: number];

const MAX_KEPT_TRIGRAMS = 1000;
const MAX_FORMER_TEXTS = 100;
/** How many unchanged characters around a change are also compared, so that no trigram is cut at the edge. */
const CONTEXT_LENGTH = 32;

export class OwnWords {
  /** The trigrams that the user has added and that are still in the file. */
  #trigrams: TrigramCounts;
  /** Hashes of the texts that the user's saves have replaced. */
  readonly #formerTextHashes: Set<string>;

  constructor(kept: readonly CountedTrigram[] = []) {
    this.#trigrams = new Map(kept.filter(([, count]) => count > 0));
    this.#formerTextHashes = new Set(kept.filter(([, count]) => count === 0).map(([hash]) => hash));
  }

  /**
   * Returns the data for the cache. The hashes are stored as trigrams with the count 0. Of a long text, only some trigrams
   * are stored, which is enough.
   */
  toStored(): readonly CountedTrigram[] {
    const hashesAsTrigrams = [...this.#formerTextHashes]
      .slice(-MAX_FORMER_TEXTS)
      .map((hash) => [hash, 0] as const);
    return [...hashesAsTrigrams, ...[...this.#trigrams].slice(0, MAX_KEPT_TRIGRAMS)];
  }

  /**
   * Call this after each save, so that the words it added are remembered. If it only deleted text, the remaining words
   * of earlier saves are kept.
   */
  markSaved(before: string, text: string): void {
    this.#formerTextHashes.add(shortHashOf(before));
    // If the user has brought back an earlier text himself, that text is the current one again.
    this.#formerTextHashes.delete(shortHashOf(text));
    const added = newTrigramsIn(text, before);
    if (added.size > 0) this.#trigrams = added;
    else this.forgetRemoved(before, text);
  }

  forgetRemoved(before: string, text: string): void {
    this.#trigrams = subtractTrigrams(this.#trigrams, newTrigramsIn(before, text));
  }

  /** True if another program has overwritten the user's words when it changed the text to `next`. */
  areLost(text: string, next: string): boolean {
    if (this.#formerTextHashes.has(shortHashOf(next))) return true;
    const remaining = subtractTrigrams(this.#trigrams, newTrigramsIn(text, next));
    return totalCountOf(remaining) * 3 < totalCountOf(this.#trigrams);
  }
}

/** Returns a short hash. Two different texts hardly ever have the same one. */
function shortHashOf(text: string): string {
  let hash = text.length;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  return `${text.length} ${hash}`;
}

/** Returns the trigrams that occur more often in the text than in the other text. */
function newTrigramsIn(text: string, other: string): TrigramCounts {
  const [start, end] = commonEnds(text, other);
  const counts = new Map<string, number>();
  const countTrigrams = (part: string, by: number) => {
    // Punctuation and spaces between two words count as a single space.
    const letters = ` ${part} `.replace(/[\p{P}\s]+/gu, ' ');
    for (let at = 3; at <= letters.length; at++) {
      const trigram = letters.slice(at - 3, at);
      counts.set(trigram, (counts.get(trigram) ?? 0) + by);
    }
  };
  countTrigrams(text.slice(start, text.length - end), 1);
  countTrigrams(other.slice(start, other.length - end), -1);
  return new Map([...counts].filter(([, more]) => more > 0));
}

/**
 * Returns how many characters at the start and at the end needn't be compared, because they are the same in both texts.
 * This makes a small change in a long text fast.
 */
function commonEnds(text: string, other: string): readonly [start: number, end: number] {
  const start = countEqual(text, other);
  const end = countEqual(text.slice(start), other.slice(start), true);
  return [Math.max(0, start - CONTEXT_LENGTH), Math.max(0, end - CONTEXT_LENGTH)];
}

function subtractTrigrams(trigrams: TrigramCounts, missing: TrigramCounts): TrigramCounts {
  const remaining = [...trigrams].map(
    ([trigram, count]) => [trigram, count - (missing.get(trigram) ?? 0)] as const,
  );
  return new Map(remaining.filter(([, count]) => count > 0));
}

const totalCountOf = (trigrams: TrigramCounts): number =>
  [...trigrams.values()].reduce((sum, count) => sum + count, 0);
