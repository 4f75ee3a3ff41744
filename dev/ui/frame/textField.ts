// A text that takes the place of another one gets a field of its own: in the old one, Ctrl+Z would write into it what
// belonged to the other. Whoever was reading or writing goes on at the same words.
import type { RefObject } from 'preact';
import { drawNow } from './drawing.ts';

/** Of the words around the cursor that are looked for. */
const MOST_LETTERS = 32;

export function replaceField(stage: RefObject<HTMLElement | null>, showNext: () => void): void {
  const old = stage.current;
  const hasFocus = document.activeElement === old;
  const before = old instanceof HTMLTextAreaElement && {
    text: old.value,
    cursors: [old.selectionStart, old.selectionEnd] as const,
    direction: old.selectionDirection,
    scrollTop: old.scrollTop,
  };
  showNext();
  // Whatever is written from now on belongs to the next text.
  drawNow();
  const field = stage.current;
  if (!before || field === old || !(field instanceof HTMLTextAreaElement)) return;
  const [start, end] = before.cursors.map((cursor) => placeIn(field.value, before.text, cursor));
  field.setSelectionRange(start!, end!, before.direction);
  if (hasFocus) field.focus({ preventScroll: true });
  field.scrollTop = before.scrollTop;
}

/** Between the same words, or beside them, wherever lines have come or gone. */
function placeIn(text: string, old: string, cursor: number): number {
  // At the very beginning the words behind the cursor tell.
  if (text.startsWith(old.slice(0, cursor || MOST_LETTERS))) return cursor;
  const moved = text.length - old.length;
  for (let letters = MOST_LETTERS; letters >= 1; letters /= 2)
    for (const [from, to] of [
      [Math.max(0, cursor - letters), cursor + letters],
      [Math.max(0, cursor - letters), cursor],
      [cursor, cursor + letters],
    ] as const) {
      const words = old.slice(from, to);
      const found = words.length < letters ? -1 : findNear(text, words, from + moved);
      if (found >= 0) return found + cursor - from;
    }
  return cursor;
}

function findNear(text: string, words: string, place: number): number {
  const next = text.indexOf(words, place);
  const last = text.lastIndexOf(words, place);
  return next < 0 || (last >= 0 && place - last < next - place) ? last : next;
}
