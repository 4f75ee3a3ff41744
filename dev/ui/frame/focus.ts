import type { RefObject } from 'preact';

/** For an element that appears, or can be used, only once the last change of the state is drawn. */
export function focusWhenDrawn(element: RefObject<HTMLElement | null>): void {
  // Drawing waits for the same moment, and was asked for before.
  requestAnimationFrame(() => element.current?.focus());
}
