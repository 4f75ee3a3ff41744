// Whoever closes a document comes back to its place in the list, or else to the search.
import { createRef, type RefObject } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';

/** A level of the folder tree is read anew first. */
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

/** Whoever has turned to something else meanwhile, such as the next question, stays there. */
function focusIfNothingElse({ current }: RefObject<HTMLElement | null>): void {
  if (document.activeElement === document.body) current?.focus();
}

/** For the file's button in a list. */
export function useReturnFocus(fileId: string | undefined): RefObject<HTMLButtonElement | null> {
  const button = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    if (!fileId || awaitedFileId !== fileId) return;
    awaitedFileId = '';
    focusIfNothingElse(button);
  }, [fileId]);
  return button;
}
