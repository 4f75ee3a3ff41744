// An input method puts a word together from letters. It falls apart when its text changes meanwhile, or its field goes.
import { pause } from '../pause.ts';

/** Nobody looks so long for a word. Its end isn't always told either. */
const LONGEST_MS = 15_000;

/** In which a word is being put together. */
let field: Node | null = null;
addEventListener('compositionstart', ({ target }) => {
  field = target as Node;
});
addEventListener('compositionend', () => {
  field = null;
});

/** At once where no word is being put together in the element. */
export function afterWord(
  element: Element | null,
  work: () => void,
  until = performance.now() + LONGEST_MS,
): void {
  const msLeft = until - performance.now();
  if (field === null || !element?.contains(field) || msLeft <= 0) {
    work();
    return;
  }
  const ended = new Promise((resolve) => addEventListener('compositionend', resolve, { once: true }));
  // The input method moves the cursor after that.
  const isCursorSet = Promise.race([ended, pause(msLeft)]).then(() => pause(0));
  void isCursorSet.then(() => afterWord(element, work, until));
}
