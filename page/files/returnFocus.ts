// When a document closes, the focus returns to its file in the list. If the list doesn't show the file at once, the
// search field gets the focus instead.
import { createRef, type RefObject } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';

/** After this time, a file that appears in the list no longer gets the focus. */
const LISTED_WITHIN_MS = 500;

export const searchBox = createRef<HTMLInputElement>();
let awaitedFileId = '';

export function returnFocusTo(fileId: string): void {
  awaitedFileId = fileId;
  requestAnimationFrame(() => {
    if (awaitedFileId) focusIfNothingElse(searchBox);
  });
  setTimeout(() => {
    awaitedFileId = '';
  }, LISTED_WITHIN_MS);
}

/** Focuses the element, unless something else has the focus, such as the question box. */
function focusIfNothingElse({ current }: RefObject<HTMLElement | null>): void {
  if (document.activeElement === document.body) current?.focus();
}

/** Returns a ref for the file's button in a list. The button gets the focus if it is drawn when the file closes. */
export function useReturnFocus(fileId: string | undefined): RefObject<HTMLButtonElement | null> {
  const button = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    if (!fileId || awaitedFileId !== fileId) return;
    awaitedFileId = '';
    focusIfNothingElse(button);
  }, [fileId]);
  return button;
}
