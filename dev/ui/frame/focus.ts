import type { RefObject } from 'preact';

/**
 * For an element that appears, or can be used, only once the last change of the state is drawn. Whoever has turned to
 * another text `since` then goes on writing there.
 */
export function focusWhenDrawn(element: RefObject<HTMLElement | null>, since = document.activeElement): void {
  // Drawing waits for the same moment, and was asked for before.
  requestAnimationFrame(() => {
    const { activeElement } = document;
    if (activeElement === since || !activeElement?.matches('input, textarea')) element.current?.focus();
  });
}
