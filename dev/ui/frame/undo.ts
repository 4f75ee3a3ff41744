// The browser has one history for all fields of the page. Here Ctrl+Z belongs to the field in which it is pressed.

/** In which something can be undone. Undoing comes to the first one first. */
let editedFields: readonly Element[] = [];

/** The browser forgets what was written in a field as it moves it, be it to the same place. All else of it stays. */
export function clearUndoHistory(field: Element | null): void {
  field?.parentElement?.moveBefore(field, field.nextSibling);
}

addEventListener('input', ({ target }) => {
  if (target !== editedFields[0])
    editedFields = [target as Element, ...editedFields.filter(({ isConnected }) => isConnected)];
});

addEventListener('beforeinput', (event) => {
  const { inputType } = event;
  const undoneField = event.target as Element;
  const field = document.activeElement as Element;
  if (inputType === 'historyUndo') editedFields = editedFields.slice(editedFields.indexOf(undoneField));
  if (!inputType.startsWith('history') || undoneField === field) return;
  // What was written elsewhere since bars the way back here. For the text of a file all of it makes way, and for a question
  // what was looked for.
  const editedSince = editedFields.slice(0, Math.max(0, editedFields.indexOf(field)));
  const canLoseHistory = (other: Element) =>
    field.matches('.document textarea') || !other.matches('textarea');
  if (editedSince.length > 0 && editedSince.every(canLoseHistory)) editedSince.forEach(clearUndoHistory);
  else event.preventDefault();
});
