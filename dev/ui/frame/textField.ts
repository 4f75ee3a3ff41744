// Shows a new text in a new text field. In the old field, Ctrl+Z would insert parts of the old text into the new one.
// The cursor stays at the same words.
import type { RefObject } from 'preact';
import { drawNow } from './drawing.ts';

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
  field.scrollTop = before.scrollTop;
}

/** Returns the cursor's position in the new text. Its distance from an unchanged beginning or end stays the same. */
function movedCursor(text: string, old: string, cursor: number): number {
  if (text.startsWith(old.slice(0, cursor))) return cursor;
  if (text.endsWith(old.slice(cursor))) return cursor + text.length - old.length;
  // Both sides have changed: the cursor stays in its line. Of several equal lines, the nearest is taken.
  const start = old.lastIndexOf('\n', cursor - 1) + 1;
  const [line] = old.slice(start).split('\n', 1);
  const next = `\n${text}\n`.indexOf(`\n${line}\n`, start);
  const last = `\n${text}\n`.lastIndexOf(`\n${line}\n`, start);
  const found = next < 0 || (last >= 0 && start - last < next - start) ? last : next;
  return found < 0 ? cursor : found + cursor - start;
}
