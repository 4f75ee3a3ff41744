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
  const reached = event.target as Element;
  const field = document.activeElement as Element;
  if (inputType === 'historyUndo') written = written.slice(written.indexOf(reached));
  if (!inputType.startsWith('history') || reached === field) return;
  // What was written elsewhere since bars the way back here. For the text of a file all of it makes way, and for a question
  // what was looked for.
  const since = written.slice(0, Math.max(0, written.indexOf(field)));
  const makesWay = (other: Element) => field.matches('.document textarea') || !other.matches('textarea');
  if (since.length > 0 && since.every(makesWay)) since.forEach(forgetWriting);
  else event.preventDefault();
});
