// Whoever closes a document comes back to its place in the list, or else to the search.
import { createRef, type RefObject } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';

/** A level of the folder tree is read anew first. */
const LISTED_WITHIN_MS = 500;

export const searchBox = createRef<HTMLInputElement>();
let awaited = '';

export function comeBackTo(fileId: string): void {
  awaited = fileId;
  requestAnimationFrame(() => {
    if (awaited) receive(searchBox);
  });
  setTimeout(() => {
    awaited = '';
  }, LISTED_WITHIN_MS);
}

/** Whoever has turned to something else meanwhile, such as the next question, stays there. */
function receive({ current }: RefObject<HTMLElement | null>): void {
  if (document.activeElement === document.body) current?.focus();
}

/** For the file's button in a list. */
export function useReturningReader(fileId: string | undefined): RefObject<HTMLButtonElement | null> {
  const button = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    if (!fileId || awaited !== fileId) return;
    awaited = '';
    receive(button);
  }, [fileId]);
  return button;
}
