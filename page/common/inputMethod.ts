// Chinese words are composed from letters with an input method. If the text or the field changes during this, the word
// is broken. So such changes wait until the word is finished.
import { pause } from './pause.ts';

/** How long to wait for the end of a word, at most. The browser doesn't always report the end. */
const COMPOSITION_LIMIT_MS = 15_000;

/** The field in which the user is composing a word. */
let composingField: Node | null = null;
addEventListener('compositionstart', ({ target }) => {
  composingField = target as Node;
});
addEventListener('compositionend', () => {
  composingField = null;
});

/** Runs the work when no word is being composed in the element: at once, or after the current word. */
export function runAfterComposition(
  element: Element | null,
  work: () => void,
  until = performance.now() + COMPOSITION_LIMIT_MS,
): void {
  const msLeft = until - performance.now();
  if (composingField === null || !element?.contains(composingField) || msLeft <= 0) {
    work();
    return;
  }
  const ended = new Promise((resolve) => addEventListener('compositionend', resolve, { once: true }));
  // The input method moves the cursor right after the event, so wait for that, too.
  const cursorMoved = Promise.race([ended, pause(msLeft)]).then(() => pause(0));
  void cursorMoved.then(() => runAfterComposition(element, work, until));
}
