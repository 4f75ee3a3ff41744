// Stores notes about the running turn, each with its time. The host may learn that a turn has ended only after the next
// turn has begun. So notes until the end of the turn belong to it, and later notes belong to the next turn.
import { dropOldest } from '../../common/dropOldest.ts';

/** At most this many keys, for example session ids, have notes. If there are more, the oldest key is removed. */
const MAX_KEYS = 512;

export function createTurnNotes<Note>(now: () => number) {
  const notesByKey = new Map<string, { readonly note: Note; readonly at: number }[]>();

  function notesOf(key: string, endedAt = Number.POSITIVE_INFINITY): Note[] {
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
    /** Returns the notes until `endedAt`, the oldest first. Without `endedAt`, returns all notes. */
    of: notesOf,
    /** Removes the notes until `endedAt` and returns them. Without `endedAt`, removes all notes. */
    clear(key: string, endedAt = Number.POSITIVE_INFINITY): Note[] {
      const ended = notesOf(key, endedAt);
      const laterNotes = notesByKey.get(key)?.filter(({ at }) => at > endedAt) ?? [];
      if (laterNotes.length > 0) notesByKey.set(key, laterNotes);
      else notesByKey.delete(key);
      return ended;
    },
  };
}
