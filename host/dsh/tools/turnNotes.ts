// What has come in a turn, and when. The news of a turn's end may arrive long after the next turn has begun: what came
// until it ended is its own, and what came later belongs to the next one.
import { dropOldest } from '../../common/dropOldest.ts';

/** Many more than can be followed at a time: the oldest are of sessions to which nobody has returned. */
const MAX_KEYS = 512;

export function createTurnNotes<Note>(now: () => number) {
  const notesByKey = new Map<string, { readonly note: Note; readonly at: number }[]>();

  function of(key: string, endedAt = Number.POSITIVE_INFINITY): Note[] {
    const notes = notesByKey.get(key) ?? [];
    return notes.filter(({ at }) => at <= endedAt).map(({ note }) => note);
  }

  return {
    add(key: string, note: Note, at = now()): void {
      const notes = notesByKey.get(key) ?? [];
      notes.push({ note, at });
      notesByKey.set(key, notes);
      dropOldest(notesByKey, MAX_KEYS);
    },
    /** In their order; without `endedAt`, all that there are. */
    of,
    /** Gives what it removes. */
    clear(key: string, endedAt = Number.POSITIVE_INFINITY): Note[] {
      const ended = of(key, endedAt);
      const later = notesByKey.get(key)?.filter(({ at }) => at > endedAt) ?? [];
      if (later.length > 0) notesByKey.set(key, later);
      else notesByKey.delete(key);
      return ended;
    },
  };
}
