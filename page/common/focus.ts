import type { RefObject } from 'preact';

/**
 * Focuses an element after the page has been drawn: the element may not exist before that. If the user has moved from
 * the element `focusBefore` to another text field, the focus stays there.
 */
export function focusWhenDrawn(
  element: RefObject<HTMLElement | null>,
  focusBefore = document.activeElement,
): void {
  // The page is drawn in the same frame, before this function runs.
  requestAnimationFrame(() => {
    const { activeElement } = document;
    if (activeElement === focusBefore || !activeElement?.matches('input, textarea')) element.current?.focus();
  });
}
