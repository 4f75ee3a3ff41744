// Shows a new text in a new text field. In the old field, Ctrl+Z would insert parts of the old text into the new one.
// The cursor stays at the same words, and the text doesn't move under the user's eyes.
import type { RefObject } from 'preact';
import { drawNow } from './drawing.ts';
import { movedCursor } from './movedCursor.ts';

export function replaceField(fieldRef: RefObject<HTMLElement | null>, showNext: () => void): void {
  const old = fieldRef.current;
  const hasFocus = document.activeElement === old;
  const oldState = old instanceof HTMLTextAreaElement && {
    text: old.value,
    cursors: [old.selectionStart, old.selectionEnd] as const,
    direction: old.selectionDirection,
    steady: findSteadyPlace(old),
  };
  showNext();
  // Draw the page at once: what the user types from now on belongs to the new text.
  drawNow();
  const field = fieldRef.current;
  if (!oldState || field === old || !(field instanceof HTMLTextAreaElement)) return;
  const { text, cursors, direction, steady } = oldState;
  // Usually, all three places are the same, so the texts are compared only once.
  const places = new Set([...cursors, steady.place]);
  const newPlaces = new Map(
    Array.from(places, (place) => [place, movedCursor(field.value, text, place)] as const),
  );
  const [start, end] = cursors.map((cursor) => newPlaces.get(cursor)!);
  field.setSelectionRange(start!, end!, direction);
  if (hasFocus) field.focus({ preventScroll: true });
  field.scrollTop = measureTop(field, newPlaces.get(steady.place)!) - steady.height;
}

/**
 * Returns the place in the text that must stay at its height in the field: the cursor if it is in view, and otherwise
 * the first visible line.
 */
function findSteadyPlace(field: HTMLTextAreaElement): { place: number; height: number } {
  const heightOf = (place: number) => measureTop(field, place) - field.scrollTop;
  const cursor = { place: field.selectionStart, height: heightOf(field.selectionStart) };
  if (cursor.height >= 0 && cursor.height < field.clientHeight) return cursor;
  const { left, top, width } = field.getBoundingClientRect();
  const place = document.caretPositionFromPoint(left + width / 2, top + 1)?.offset ?? 0;
  return { place, height: heightOf(place) };
}

/** Returns how far below the beginning of the text a character is. Measures this in a copy of the field. */
function measureTop(field: HTMLTextAreaElement, place: number): number {
  const copy = document.createElement('div');
  const { font, padding } = getComputedStyle(field);
  const width = `${field.clientWidth}px`;
  Object.assign(copy.style, { position: 'absolute', visibility: 'hidden', width, font, padding });
  Object.assign(copy.style, { whiteSpace: 'pre-wrap', overflowWrap: 'break-word' });
  const character = document.createElement('span');
  // Without a character, the last line would have no height.
  character.textContent = field.value.charAt(place) || '.';
  copy.append(field.value.slice(0, place), character, field.value.slice(place + 1));
  field.after(copy);
  const top = character.getBoundingClientRect().top - copy.getBoundingClientRect().top;
  copy.remove();
  return top;
}
