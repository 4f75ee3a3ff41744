// The field in which questions are written. What is written there belongs to the draft.
import { createRef } from 'preact';
import { focusWhenDrawn } from '../frame/focus.ts';
import { clearUndoHistory } from '../frame/undo.ts';
import { showConversation } from '../tabs.ts';

export const questionBox = createRef<HTMLTextAreaElement>();

export function focusQuestionBox(): void {
  showConversation();
  focusWhenDrawn(questionBox);
}

/**
 * Without waiting for the page to be drawn: somebody may write faster than that, and would write into a text that is no
 * longer the draft's.
 */
export function showInQuestionBox(text: string, isReadOnly: boolean): void {
  const box = questionBox.current;
  if (!box) return;
  if (box.value !== text) replaceText(box, text);
  box.readOnly = isReadOnly;
}

/** Where more stands there than before, the cursor stays between the same words, and these stay in view. */
function replaceText(box: HTMLTextAreaElement, text: string): void {
  const { value, selectionStart, selectionEnd } = box;
  const distanceToEnd = box.scrollHeight - box.scrollTop;
  const movedCursor = (cursor: number) =>
    text.endsWith(value.slice(cursor)) ? cursor + text.length - value.length : cursor;
  box.value = text;
  // Ctrl+Z would put into it what belonged to the text before.
  clearUndoHistory(box);
  box.setSelectionRange(movedCursor(selectionStart), movedCursor(selectionEnd));
  box.scrollTop = box.scrollHeight - distanceToEnd;
}
