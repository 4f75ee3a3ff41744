// An input method puts a word together from letters. It falls apart when its text changes meanwhile, or its field goes.
import { pause } from '../pause.ts';

/** Nobody looks so long for a word. Its end isn't always told either. */
const COMPOSITION_LIMIT_MS = 15_000;

/** In which a word is being put together. */
let composingField: Node | null = null;
addEventListener('compositionstart', ({ target }) => {
  composingField = target as Node;
});
addEventListener('compositionend', () => {
  composingField = null;
});

/** At once where no word is being put together in the element. */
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
  // The input method moves the cursor after that.
  const cursorSet = Promise.race([ended, pause(msLeft)]).then(() => pause(0));
  void cursorSet.then(() => runAfterComposition(element, work, until));
}
