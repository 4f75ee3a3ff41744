// Shows a new text in a new text field. In the old field, Ctrl+Z would insert parts of the old text into the new one.
// The cursor stays at the same words.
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
    scrollTop: old.scrollTop,
  };
  showNext();
  // Draw the page at once: what the user types from now on belongs to the new text.
  drawNow();
  const field = fieldRef.current;
  if (!oldState || field === old || !(field instanceof HTMLTextAreaElement)) return;
  const [start, end] = oldState.cursors.map((cursor) => movedCursor(field.value, oldState.text, cursor));
  field.setSelectionRange(start!, end!, oldState.direction);
  if (hasFocus) field.focus({ preventScroll: true });
  // Scroll by as many lines as were added above the cursor, so that it stays in view.
  const countLinesBefore = (text: string, cursor: number) => text.slice(0, cursor).split('\n').length;
  const addedLines =
    countLinesBefore(field.value, start!) - countLinesBefore(oldState.text, oldState.cursors[0]);
  field.scrollTop = oldState.scrollTop + addedLines * Number.parseFloat(getComputedStyle(field).lineHeight);
}
