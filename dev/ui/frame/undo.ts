// The browser has one history for all fields of the page. Here Ctrl+Z belongs to the field in which it is pressed.

/** In which something can be undone. Undoing comes to the first one first. */
let written: readonly Element[] = [];

/** The browser forgets what was written in a field as it moves it, be it to the same place. All else of it stays. */
export function forgetWriting(field: Element | null): void {
  field?.parentElement?.moveBefore(field, field.nextSibling);
}

addEventListener('input', ({ target }) => {
  if (target !== written[0])
    written = [target as Element, ...written.filter(({ isConnected }) => isConnected)];
});

addEventListener('beforeinput', (event) => {
  const { inputType } = event;
  const field = event.target as Element;
  const { activeElement } = document;
  if (inputType === 'historyUndo') written = written.slice(written.indexOf(field));
  if (!inputType.startsWith('history') || field === activeElement) return;
  // The text of a file matters most. The others make way for it, but only while something in it can be undone.
  if (activeElement?.matches('.document textarea') && written.includes(activeElement)) {
    for (const other of written) if (other !== activeElement) forgetWriting(other);
    return;
  }
  event.preventDefault();
  // A word that was looked for must not bar the way back in a question: the next Ctrl+Z gets past it.
  if (field.matches('input')) forgetWriting(field);
});
