// The field in which questions are written. What is written there belongs to the draft.
import { createRef } from 'preact';
import { focusWhenDrawn } from '../frame/focus.ts';
import { forgetWriting } from '../frame/undo.ts';
import { showConversation } from '../tabs.ts';

export const questionBox = createRef<HTMLTextAreaElement>();

export function turnToQuestion(): void {
  showConversation();
  focusWhenDrawn(questionBox);
}

/**
 * Without waiting for the page to be drawn: somebody may write faster than that, and would write into a text that is no
 * longer the draft's.
 */
export function showInField(text: string, isReadOnly: boolean): void {
  const box = questionBox.current;
  if (!box) return;
  if (box.value !== text) write(box, text);
  box.readOnly = isReadOnly;
}

/** Where more stands there than before, the cursor stays between the same words, and these stay in view. */
function write(box: HTMLTextAreaElement, text: string): void {
  const { value, selectionStart, selectionEnd } = box;
  const toEnd = box.scrollHeight - box.scrollTop;
  const placeOf = (at: number) => (text.endsWith(value.slice(at)) ? at + text.length - value.length : at);
  box.value = text;
  // Ctrl+Z would put into it what belonged to the text before.
  forgetWriting(box);
  box.setSelectionRange(placeOf(selectionStart), placeOf(selectionEnd));
  box.scrollTop = box.scrollHeight - toEnd;
}
