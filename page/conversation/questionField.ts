// The question box: the text field in which the user writes questions. Its text is stored in the draft.
import { createRef } from 'preact';
import { focusWhenDrawn } from '../common/focus.ts';
import { clearUndoHistory } from '../common/undo.ts';
import { uncoverConversation } from '../tabs.ts';

export const questionBox = createRef<HTMLTextAreaElement>();

export function focusQuestionBox(): void {
  uncoverConversation();
  focusWhenDrawn(questionBox);
}

/** Changes the text at once, before the page is drawn again: a fast user would type into the old text. */
export function showInQuestionBox(text: string, isReadOnly: boolean): void {
  const box = questionBox.current;
  if (!box) return;
  if (box.value !== text) replaceText(box, text);
  box.readOnly = isReadOnly;
}

/** Replaces the text. The cursor stays between the same words, and these stay in view. */
function replaceText(box: HTMLTextAreaElement, text: string): void {
  const { value, selectionStart, selectionEnd } = box;
  const distanceToEnd = box.scrollHeight - box.scrollTop;
  const movedCursor = (cursor: number) =>
    text.endsWith(value.slice(cursor)) ? cursor + text.length - value.length : cursor;
  box.value = text;
  // Without this, Ctrl+Z would bring back parts of the previous text.
  clearUndoHistory(box);
  box.setSelectionRange(movedCursor(selectionStart), movedCursor(selectionEnd));
  box.scrollTop = box.scrollHeight - distanceToEnd;
}
