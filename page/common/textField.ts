// Shows a new text in a new text field. In the old field, Ctrl+Z would insert parts of the old text into the new one.
// The cursor stays at the same words.
import type { RefObject } from 'preact';
import { drawNow } from './drawing.ts';
import { movedCursor } from './movedCursor.ts';

export function replaceField(fieldRef: RefObject<HTMLElement | null>, showNext: () => void): void {
  const old = fieldRef.current;
  const hasFocus = document.activeElement === old;
  const before = old instanceof HTMLTextAreaElement && {
    text: old.value,
    cursors: [old.selectionStart, old.selectionEnd] as const,
    direction: old.selectionDirection,
    scrollTop: old.scrollTop,
  };
  showNext();
  // Draw the page at once: what the user types from now on belongs to the new text.
  drawNow();
  const field = fieldRef.current;
  if (!before || field === old || !(field instanceof HTMLTextAreaElement)) return;
  const [start, end] = before.cursors.map((cursor) => movedCursor(field.value, before.text, cursor));
  field.setSelectionRange(start!, end!, before.direction);
  if (hasFocus) field.focus({ preventScroll: true });
  // Scroll by as many lines as were added above the cursor, so that it stays in view.
  const linesBefore = (text: string, cursor: number) => text.slice(0, cursor).split('\n').length;
  const addedLines = linesBefore(field.value, start!) - linesBefore(before.text, before.cursors[0]);
  field.scrollTop = before.scrollTop + addedLines * Number.parseFloat(getComputedStyle(field).lineHeight);
}
